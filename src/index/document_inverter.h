// Inverts a run of documents: takes their tokens one document after the other and gives back the
// postings of each term. Every token costs one look-up in a hash table and four bytes.
//
// Used by one thread; the segment builder runs several side by side.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "index/analyzer.h"
#include "index/large_array.h"
#include "index/postings_map.h"

namespace korvel::index {

class DocumentInverter {
 public:
  // `text_bytes` is about how much text will come.
  explicit DocumentInverter(size_t text_bytes);

  // Documents must come in ascending order.
  void add_document(uint32_t docno, const TokenList& tokens);

  PostingsMap finish() &&;

 private:
  struct Slot {
    uint32_t hash;
    uint32_t id_plus_one;  // 0 marks a free slot
  };
  struct Term {
    uint64_t prefix;  // the first bytes of the text, as TokenList has them
    uint32_t text_begin;
    uint32_t text_length;
    uint32_t posting_count = 0;
    uint32_t position_count = 0;
    uint32_t last_document = 0;  // counted from 1 in the order of add_document
  };
  struct Document {
    uint32_t docno;
    uint32_t token_count;
  };

  std::string_view text(const Term& term) const {
    return {term_bytes_.data() + term.text_begin, term.text_length};
  }
  uint32_t intern(std::string_view text, uint64_t prefix);
  void grow_table();

  uint64_t seed_;
  std::vector<Slot> slots_;  // a power of two, at most half full
  std::vector<Term> terms_;
  std::string term_bytes_;
  std::vector<Document> documents_;
  size_t posting_count_ = 0;
  LargeArray token_terms_;  // term ids of all tokens of all documents
};

}  // namespace korvel::index
