// The inverted index of a segment in memory: terms in byte order, each with its postings,
// everything in a handful of flat arrays.
//
// Threads: immutable once built; any number may read. Views point into the map and live as long as
// it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "algebra/posting_list.h"
#include "algebra/window_stream.h"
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

  // The same postings after every document d became new_docnos[d], a permutation.
  PostingsMap renumbered(std::span<const uint32_t> new_docnos) const;

  // One window a position; reads the map, which must outlive the stream.
  std::unique_ptr<algebra::WindowStream> position_stream(std::string_view term) const;

 private:
  friend class PostingsMapBuilder;

  struct Term {
    uint64_t text_begin;       // in term_bytes_
    uint64_t postings_begin;   // in docnos_
    uint64_t positions_begin;  // in positions_
    uint32_t text_length;
    uint32_t posting_count;
  };

  std::vector<Term> terms_;
  std::string term_bytes_;
  std::vector<uint32_t> docnos_;
  std::vector<uint32_t>
      offsets_;  // one more a term than it has postings, relative to positions_begin
  std::vector<uint32_t> positions_;
};

// Collects postings term by term, document by document or mixed, and sorts them once at the end.
class PostingsMapBuilder {
 public:
  PostingsMapBuilder();
  ~PostingsMapBuilder();
  PostingsMapBuilder(PostingsMapBuilder&&) noexcept;
  PostingsMapBuilder& operator=(PostingsMapBuilder&&) noexcept;

  // The id under which postings of `term` are added: the same for the same term, in no special
  // order.
  uint32_t intern(std::string_view term);

  // Postings of one term may come in any order of documents; those of the same document stay in the
  // order added.
  void add(uint32_t term_id, uint32_t docno, std::span<const uint32_t> positions);

  PostingsMap finish() &&;

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace korvel::index
