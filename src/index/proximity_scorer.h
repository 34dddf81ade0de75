// Scores the sections of documents by the proximity variant of BM25, in which an occurrence counts
// for more when other query terms stand close to it. What depends on the query only is looked up
// once, and a document costs no allocation: whoever scores many keeps one scorer.
//
// Threads: a scorer belongs to one thread.
#pragma once

#include <bit>
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "index/score.h"

namespace korvel::index {

// Some terms of a query, a bit each: that brings them into order more cheaply than sorting.
class TermMarks {
 public:
  void resize(size_t terms) { words_.resize((terms + 63) / 64); }
  void add(size_t term) { words_[term / 64] |= uint64_t{1} << (term % 64); }

  // Calls `visit` with every member in ascending order. There are none afterwards.
  template <typename Visit>
  void drain(Visit visit) {
    for (size_t word = 0; word < words_.size(); ++word) {
      for (uint64_t bits = std::exchange(words_[word], 0); bits != 0; bits &= bits - 1) {
        visit(static_cast<uint32_t>(word * 64) + static_cast<uint32_t>(std::countr_zero(bits)));
      }
    }
  }

 private:
  std::vector<uint64_t> words_;
};

class ProximityScorer {
 public:
  // Fails when a term has no statistics.
  static std::expected<ProximityScorer, IndexError> create(std::span<const std::string> terms,
                                                           const PinnedStats& stats,
                                                           const PffParams& params);

  // The document's sections in which a term occurs, best first; valid until the next call.
  // `positions` are the document's, one list a term in the order of the terms. Of a repeated term
  // only the first list counts.
  std::expected<std::span<const ScoredSection>, IndexError> score(const UnitReader& unit,
                                                                  uint32_t docno,
                                                                  score::TermPositions positions);

  // The same for a document whose sections all cover its `length` tokens, without a read of its
  // structures: the score of any of them. Neither sentences nor headings may earn a credit.
  double score_undivided(uint32_t length, score::TermPositions positions);

  // What the length of a section is measured by.
  double average_length() const { return average_length_; }
  // Where at most one of a section's terms is not common, all count by their plain frequency.
  bool is_common(size_t term) const { return terms_[term].common; }

 private:
  using Positions = std::span<const uint32_t>;

  // A query may repeat a term thousands of times. What is the same for all copies is kept with the
  // first one, by which occurrences name the term.
  struct Term {
    double idf;
    bool common;              // counts by its plain frequency and is nobody's partner
    uint32_t copies = 1;      // counted by the first
    Positions in_document{};  // of the first
    double frequency = 0;     // of the first; in the section being scored, else 0
    double credit = 0;        // of its occurrences there
  };
  // What is looked at for every copy close to an occurrence. Apart from the rest, so that thousands
  // of copies stay in the processor's cache.
  struct Copy {
    uint32_t first;     // of the same term; mostly itself
    uint32_t next = 0;  // 0: it is the last one
    double addend = 0;  // to the credit of the occurrence at hand
  };
  struct Occurrence {
    uint32_t position;
    uint32_t term;
  };
  // Another term close to an occurrence.
  struct Neighbour {
    uint32_t term;
    uint32_t distance;
    bool shares_sentence;
  };
  // A copy, and which of sums_ leaves it out.
  struct LeftOut {
    uint32_t copy;
    size_t sum;
  };

  ProximityScorer(const PffParams& params, double average_length)
      : params_(params), average_length_(average_length) {}

  void append_copy(uint32_t last, uint32_t copy);
  template <typename Visit>
  void for_each_copy(uint32_t first, Visit visit) const {
    do {
      visit(first);
      first = copies_[first].next;
    } while (first != 0);
  }

  void collect_occurrences(score::TermPositions positions);
  std::optional<double> score_section(uint32_t index);
  double score_occurrences(std::span<const Occurrence> occurrences, uint32_t length);
  void collect_headings(uint32_t index);
  bool occurs_in_headings(const Term& term) const;
  double adjusted_frequency(size_t index) const;
  void add_credits(std::span<const Occurrence> occurrences);
  void add_credit(uint32_t term);
  double credit_of(const Neighbour& neighbour) const;
  void collect_sentence_terms(std::span<const Occurrence> occurrences,
                              const std::optional<PositionRange>& sentence);
  std::optional<PositionRange> sentence_of(uint32_t position) const;

  PffParams params_;
  double average_length_;
  std::vector<Term> terms_;
  std::vector<Copy> copies_;  // one a term

  // Of the current document and section:
  std::vector<StructureSpan> span_buffer_;
  std::span<const StructureSpan> spans_;
  std::vector<PositionRange> sentences_;  // only when sharing one earns a credit
  std::vector<Occurrence> occurrences_;   // of all terms, by position
  TermMarks marks_;
  std::vector<uint32_t> present_;  // the terms that occur in the section, ascending
  size_t partner_count_ = 0;       // how many of these are not common
  std::vector<PositionRange> headings_;
  std::vector<uint32_t> sentence_terms_;  // of the current sentence, without common ones
  std::vector<Neighbour> neighbours_;
  std::vector<LeftOut> left_out_;
  std::vector<double> sums_;
  std::vector<ScoredSection> sections_;
};

}  // namespace korvel::index
