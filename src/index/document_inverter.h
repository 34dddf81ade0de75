// Inverts a run of documents: takes their tokens one document after the other and gives back the
// postings of each term. Every token costs one look-up in a hash table and four bytes.
//
// Used by one thread; the segment builder runs several side by side.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "algebra/posting_list.h"
#include "index/analyzer.h"

namespace korvel::index {

class DocumentInverter {
 public:
  DocumentInverter();

  // Documents must come in ascending order.
  void add_document(uint32_t docno, const TokenList& tokens);

  // Ends the input and makes the postings available.
  void finish();

  // In order of first occurrence. Valid as long as the inverter.
  size_t term_count() const { return terms_.size(); }
  std::string_view term(size_t id) const {
    return {term_bytes_.data() + terms_[id].text_begin, terms_[id].text_length};
  }
  algebra::PostingList postings(size_t id) const;

 private:
  struct Slot {
    uint32_t hash;
    uint32_t id_plus_one;  // 0 marks a free slot
  };
  struct Term {
    uint32_t text_begin;
    uint32_t text_length;
    uint32_t posting_count = 0;
    uint32_t position_count = 0;
    uint32_t last_document = 0;  // counted from 1 in the order of add_document
    uint32_t postings_begin = 0;
    uint32_t positions_begin = 0;
  };
  struct Document {
    uint32_t docno;
    uint32_t token_count;
  };

  uint32_t intern(std::string_view term);
  void grow_table();

  std::vector<Slot> slots_;  // a power of two, at most half full
  uint64_t seed_;
  std::vector<Term> terms_;
  std::string term_bytes_;
  std::vector<Document> documents_;
  std::vector<uint32_t> token_terms_;  // term ids of all tokens of all documents

  std::vector<uint32_t> docnos_;
  std::vector<uint32_t> offsets_;
  std::vector<uint32_t> positions_;
};

}  // namespace korvel::index
