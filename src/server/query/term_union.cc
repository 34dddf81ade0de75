#include "server/query/term_union.h"

#include <algorithm>
#include <array>
#include <bit>
#include <limits>
#include <utility>

namespace korvel::server::query {
namespace {

using index::NO_DOCUMENT;

// The rough bounds below rearrange the BM25 formula for speed, so they round differently from the
// scorer. This factor keeps them above every score.
constexpr double ROUGH_MARGIN = 1 + 0x1p-24;

// A term adds `weight(idf) * tf / (tf + base + per_token * length)` to the BM25 sum.
struct RoughBm25 {
  explicit RoughBm25(const ScoringTerms& terms)
      : base(terms.bm25.k1 * (1 - terms.bm25.b)),
        per_token(terms.bm25.k1 * terms.bm25.b / terms.average_length),
        ceiling((terms.bm25.k1 + 1) * ROUGH_MARGIN) {}

  double weight(double idf) const { return ceiling * idf; }

  double base;
  double per_token;
  double ceiling;
};

// Of one term: the longest length at which a frequency still reaches a threshold. Solved for the
// length the formula is a straight line in the frequency, so a posting costs no division.
class WinningLength {
 public:
  WinningLength(const RoughBm25& bm25, double idf, double threshold) {
    if (threshold <= 0 || bm25.per_token == 0) return;
    per_occurrence_ = (bm25.weight(idf) / threshold - 1) / bm25.per_token;
    offset_ = -bm25.base / bm25.per_token;
  }

  // The first posting from `from` on that may reach the threshold; the run's size when none does.
  size_t find(const index::PostingRun& run, size_t from, const uint32_t* lengths) const {
    for (size_t i = from; i < run.docnos.size(); ++i) {
      if (lengths[run.docnos[i]] <= run.frequencies[i] * per_occurrence_ + offset_) return i;
    }
    return run.docnos.size();
  }

 private:
  double per_occurrence_ = 0;
  double offset_ = std::numeric_limits<double>::infinity();
};

// `term` is the scorer's own walk: the ranker moves it, but only inside the block at hand.
IndexResult<uint64_t> rank_one_term(MatchRanker& ranker, HeldTerm& term) {
  const RoughBm25 bm25(ranker.terms());
  const uint32_t* lengths = ranker.terms().bound_lengths(ranker.unit().reader().lengths()).data();
  uint64_t count = 0;
  KORVEL_TRY_VOID(term.walk.seek(0));
  while (term.walk.doc() != NO_DOCUMENT) {
    const index::PostingRun run = term.walk.rest_of_block();
    count += run.docnos.size();
    for (size_t at = 0; at < run.docnos.size(); ++at) {
      at = WinningLength(bm25, term.idf, ranker.threshold()).find(run, at, lengths);
      if (at < run.docnos.size()) KORVEL_TRY_VOID(ranker.offer(run.docnos[at]));
    }
    KORVEL_TRY_VOID(term.walk.seek(run.docnos.back() + 1));
  }
  return count;
}

// The union of several terms is formed a stretch of docnos at a time, term by term. A stretch is
// short enough for a sum a document to stay in the processor's first cache.
constexpr uint32_t STRETCH_DOCS = 2048;

class StretchMembers {
 public:
  void add(uint32_t slot) { words_[slot / 64] |= uint64_t{1} << (slot % 64); }

  // Calls `visit` with every member in ascending order, and is empty afterwards.
  template <typename Visit>
  IndexStatus drain(Visit visit) {
    for (uint32_t word = 0; word < words_.size(); ++word) {
      for (uint64_t bits = std::exchange(words_[word], 0); bits != 0; bits &= bits - 1) {
        KORVEL_TRY_VOID(visit(word * 64 + static_cast<uint32_t>(std::countr_zero(bits))));
      }
    }
    return {};
  }

 private:
  std::array<uint64_t, STRETCH_DOCS / 64> words_{};
};

// Calls `on_posting(term, slot, docno, frequency)` for all postings of a stretch, then
// `on_document(slot, docno)` for its documents in order, and so on to the end of the unit. Fails
// when the request is over.
template <typename OnPosting, typename OnDocument>
IndexStatus walk_stretches(std::span<HeldTerm> terms, const base::RequestBudget& budget,
                           OnPosting on_posting, OnDocument on_document) {
  for (HeldTerm& term : terms) KORVEL_TRY_VOID(term.walk.seek(0));
  StretchMembers members;
  while (true) {
    KORVEL_TRY_VOID(check_goes_on(budget));
    uint32_t first = NO_DOCUMENT;
    for (const HeldTerm& term : terms) first = std::min(first, term.walk.doc());
    if (first == NO_DOCUMENT) return {};
    const uint32_t end = first + std::min(STRETCH_DOCS, NO_DOCUMENT - first);

    for (HeldTerm& term : terms) {
      while (term.walk.doc() < end) {
        const auto [docnos, frequencies] = term.walk.rest_of_block();
        for (size_t i = 0; i < docnos.size() && docnos[i] < end; ++i) {
          members.add(docnos[i] - first);
          on_posting(term, docnos[i] - first, docnos[i], frequencies[i]);
        }
        KORVEL_TRY_VOID(term.walk.seek(std::min(docnos.back() + 1, end)));
      }
    }
    KORVEL_TRY_VOID(members.drain([&](uint32_t slot) { return on_document(slot, first + slot); }));
  }
}

IndexResult<uint64_t> rank_several_terms(MatchRanker& ranker, std::span<HeldTerm> terms) {
  const RoughBm25 bm25(ranker.terms());
  const auto lengths = ranker.terms().bound_lengths(ranker.unit().reader().lengths());
  std::array<double, STRETCH_DOCS> sums;
  std::fill_n(sums.begin(), std::min(lengths.size(), sums.size()), 0);
  double threshold = ranker.threshold();
  uint64_t count = 0;
  KORVEL_TRY_VOID(walk_stretches(
      terms, *ranker.terms().budget,
      [&](const HeldTerm& term, uint32_t slot, uint32_t docno, double frequency) {
        const double norm = bm25.base + bm25.per_token * lengths[docno];
        sums[slot] += bm25.weight(term.idf) * frequency / (frequency + norm);
      },
      [&](uint32_t slot, uint32_t docno) -> IndexStatus {
        ++count;
        if (std::exchange(sums[slot], 0) < threshold) return {};
        KORVEL_TRY_VOID(ranker.offer(docno));
        threshold = ranker.threshold();
        return {};
      }));
  return count;
}

}  // namespace

IndexResult<std::vector<uint32_t>> union_docnos(const ScoringTerms& terms, const QueryUnit& unit) {
  KORVEL_TRY(held, terms.open(unit));
  std::vector<uint32_t> docnos;
  KORVEL_TRY_VOID(walk_stretches(
      held, *terms.budget, [](const HeldTerm&, uint32_t, uint32_t, uint32_t) {},
      [&](uint32_t, uint32_t docno) {
        docnos.push_back(docno);
        return IndexStatus();
      }));
  return docnos;
}

IndexResult<uint64_t> rank_union(MatchRanker& ranker) {
  if (ranker.terms().probes.size() == 1) {
    KORVEL_TRY(held, ranker.scorer().held_terms());
    return held.empty() ? 0 : rank_one_term(ranker, held.front());
  }
  // These walks run ahead of the documents that are scored, so the scorer needs others.
  KORVEL_TRY(held, ranker.terms().open(ranker.unit()));
  return held.empty() ? 0 : rank_several_terms(ranker, held);
}

}  // namespace korvel::server::query
