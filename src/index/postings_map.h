// The inverted index of a segment in memory: terms in byte order, each with its postings,
// everything in a handful of flat arrays.
//
// Threads: immutable once built; any number may read. Views point into the map and live as long as
// it.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "algebra/posting_list.h"
#include "algebra/window_stream.h"
#include "index/large_array.h"
#include "index/postings_cursor.h"

namespace korvel::index {

class PostingsMap {
 public:
  // Terms by their ordinal, which follows the byte order of the terms from 0.
  size_t term_count() const { return terms_.size(); }
  std::string_view term(size_t ordinal) const {
    const Term& term = terms_[ordinal];
    return {term_bytes_.data() + term.text_begin, term.text_length};
  }
  algebra::PostingList postings(size_t ordinal) const;

  // Ordinal of the first term at or after `term`.
  size_t lower_bound(std::string_view term) const;

  // An unknown term has no postings.
  algebra::PostingList postings(std::string_view term) const;

  std::unique_ptr<PostingsCursor> cursor(std::string_view term) const;
  uint64_t doc_freq(std::string_view term) const { return postings(term).size(); }
  uint32_t freq(std::string_view term, uint32_t docno) const;
  std::span<const uint32_t> positions(std::string_view term, uint32_t docno) const;
  std::span<const uint32_t> docnos(std::string_view term) const { return postings(term).docnos; }

  // One window a position; reads the map, which must outlive the stream.
  std::unique_ptr<algebra::WindowStream> position_stream(std::string_view term) const;

  // Gives every document d the number new_docnos[d], a permutation; for merges, before anybody
  // reads.
  void renumber(std::span<const uint32_t> new_docnos);

  // One map over the documents of all parts, which hold different documents. Uses the fork-join
  // pool.
  static PostingsMap merge(std::vector<PostingsMap> parts);

 private:
  friend class PostingsMapBuilder;
  friend class DocumentInverter;
  class Merger;

  struct Term {
    uint64_t text_begin;       // in term_bytes_
    uint64_t postings_begin;   // in docnos_
    uint64_t positions_begin;  // in positions_
    uint32_t text_length;
    uint32_t posting_count;
  };

  void sort_all_postings();
  void sort_postings(size_t ordinal);

  std::vector<Term> terms_;
  std::string term_bytes_;
  LargeArray docnos_;
  LargeArray offsets_;  // one more a term than it has postings, from 0 in each term
  LargeArray positions_;
};

// Builds a map term by term, such as from a stored segment.
class PostingsMapBuilder {
 public:
  // Terms come in ascending byte order, each once. The documents of a term may come in any order;
  // postings of the same document keep theirs.
  void append(std::string_view term, const algebra::PostingList& postings);

  PostingsMap finish() &&;

 private:
  PostingsMap map_;
};

}  // namespace korvel::index
