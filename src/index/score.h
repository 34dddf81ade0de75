// Lexical scoring: BM25 over documents, and its proximity variant over the sections of a document,
// where an occurrence counts for more when other query terms stand close to it.
//
// Every unit of a query is scored with one set of statistics, resolved once and sent along with the
// work. Scores are bit-for-bit the same on every node, so the order of the arithmetic here is part
// of the contract.
//
// Threads: free functions without shared state.
#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "index/index_error.h"
#include "index/stored_document.h"
#include "index/structure_index.h"
#include "index/unit_reader.h"

namespace korvel::index {

struct PinnedStats {
  uint64_t doc_count = 0;
  double avg_doc_len = 0;
  double avg_passage_len = 0;
  std::map<std::string, uint64_t, std::less<>> dfs;  // every term of the query has an entry

  // A term without entry is UnresolvedStatistic: statistics are never looked up on the spot.
  std::expected<double, IndexError> idf(std::string_view term) const;
};

struct Bm25Params {
  double k1 = 1.2;
  double b = 0.75;

  friend bool operator==(const Bm25Params&, const Bm25Params&) = default;
};

struct PffParams {
  Bm25Params bm25;
  double ffbase = 0.4;       // share of the plain term frequency
  double w_immediate = 1.0;  // credit of the nearest partner by its distance
  double w_close = 0.6;
  double w_near = 0.2;
  double w_sentence = 0.0;  // extra credit of a partner in the same sentence
  double w_title = 0.0;     // credit of a partner in the section's headings
  double maxdf = 0.35;      // terms in a larger share of the documents are common
  uint32_t immediate = 2;
  uint32_t close = 8;
  uint32_t near = 40;

  friend bool operator==(const PffParams&, const PffParams&) = default;
};

// One scored section of a document: its index among the document's spans and its body.
struct ScoredSection {
  std::vector<std::string> heading_path;  // left empty by the scorer
  double score = 0;
  uint32_t section = 0;
  uint32_t first = 0;
  uint32_t last = 0;
};

// One matched document with its sections, best first; without any when the documents were scored
// whole.
struct ScoredHit {
  std::vector<ScoredSection> passages;
  DocVersionId identity;
  double score = 0;
  uint32_t docno = 0;
  uint32_t unit = 0;  // its place among the units of the run; set when their hits are merged
};

// Best first, in the one order that all units and nodes use: score descending (IEEE total order),
// then identity, then the best section; hits without sections stand before those with one.
void sort_scored(std::vector<ScoredHit>& hits);

namespace score {

// The parts of the BM25 sum. Whoever bounds or prunes scores calls these too, so that a bound and
// the score it bounds round alike.
inline double average_length(double average) { return average > 0 ? average : 1; }
inline double length_norm(double length, double average, const Bm25Params& params) {
  return ((length / average) * params.b + (1 - params.b)) * params.k1;
}
inline double saturation(double frequency, double norm, const Bm25Params& params) {
  return frequency > 0 ? (params.k1 + 1) * frequency / (frequency + norm) : 0;
}

// Sums the terms in their order; `norm` is the document's length_norm.
inline double bm25_sum(std::span<const uint32_t> tfs, std::span<const double> idfs, double norm,
                       const Bm25Params& params) {
  double sum = 0;
  for (size_t i = 0; i < tfs.size(); ++i) sum += saturation(tfs[i], norm, params) * idfs[i];
  return sum;
}

// The idf of every term in order, for callers that score many documents of one query.
std::expected<std::vector<double>, IndexError> resolve_idfs(std::span<const std::string> terms,
                                                            const PinnedStats& stats);

std::expected<double, IndexError> bm25(const UnitReader& unit, uint32_t docno,
                                       std::span<const std::string> terms, const PinnedStats& stats,
                                       const Bm25Params& params);

// With the term frequencies at hand; scores as many terms as there are frequencies.
std::expected<double, IndexError> bm25_with_tfs(const UnitReader& unit, uint32_t docno,
                                                std::span<const std::string> terms,
                                                std::span<const uint32_t> tfs,
                                                const PinnedStats& stats, const Bm25Params& params);

// The sections in which a query term occurs, best first. Who scores many documents of one query
// keeps a ProximityScorer instead.
std::expected<std::vector<ScoredSection>, IndexError> bm25pff(const UnitReader& unit,
                                                              uint32_t docno,
                                                              std::span<const std::string> terms,
                                                              const PinnedStats& stats,
                                                              const PffParams& params);

// With the document's positions of each term at hand, in term order.
using TermPositions = std::span<const std::span<const uint32_t>>;
std::expected<std::vector<ScoredSection>, IndexError> pff_sections(
    const UnitReader& unit, uint32_t docno, std::span<const std::string> terms,
    TermPositions positions, const PinnedStats& stats, const PffParams& params);

// Score of the best section, 0 when none scored.
std::expected<double, IndexError> pff_top_score(const UnitReader& unit, uint32_t docno,
                                                std::span<const std::string> terms,
                                                TermPositions positions, const PinnedStats& stats,
                                                const PffParams& params);

}  // namespace score

}  // namespace korvel::index
