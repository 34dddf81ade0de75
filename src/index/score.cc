/*
 * Scores a whole document by BM25 and puts scored hits in order. The frequencies of the terms are
 * read from the unit, then go with the idfs and a length norm into one sum. The idfs come from the
 * pinned statistics, and a term missing there fails the score instead of counting as zero. Sorting
 * is apart from scoring and works in place on hits that already carry their score.
 */
#include "index/score.h"

#include <algorithm>
#include <utility>

#include "base/logarithm.h"
#include "base/result.h"
#include "base/total_order.h"

namespace korvel::index {

std::expected<double, IndexError> PinnedStats::idf(std::string_view term) const {
  const auto df = dfs.find(term);
  if (df == dfs.end()) {
    return std::unexpected(IndexError(IndexError::Kind::UnresolvedStatistic, std::string(term)));
  }
  const auto n = static_cast<double>(doc_count);
  const auto f = static_cast<double>(df->second);
  // The 1 inside the logarithm keeps the result above 0 even for a term in all documents: 10 of 10
  // gives ln(0.5 / 10.5 + 1), about 0.047.
  return base::natural_log((n - f + 0.5) / (f + 0.5) + 1);
}

void sort_scored(std::vector<ScoredHit>& hits) {
  // Hits without passages get -1, which puts them before section 0 when score and identity are
  // equal.
  const auto section = [](const ScoredHit& hit) {
    return hit.passages.empty() ? int64_t{-1} : int64_t{hit.passages.front().section};
  };
  std::stable_sort(hits.begin(), hits.end(), [&](const ScoredHit& a, const ScoredHit& b) {
    const int64_t score_a = base::total_order_key(a.score);
    const int64_t score_b = base::total_order_key(b.score);
    if (score_a != score_b) return score_a > score_b;
    if (a.identity != b.identity) return a.identity < b.identity;
    return section(a) < section(b);
  });
}

std::expected<std::vector<double>, IndexError> score::resolve_idfs(
    std::span<const std::string> terms, const PinnedStats& stats) {
  std::vector<double> idfs;
  idfs.reserve(terms.size());
  for (const std::string& term : terms) {
    KORVEL_TRY(idf, stats.idf(term));
    idfs.push_back(idf);
  }
  return idfs;
}

std::expected<double, IndexError> score::bm25(const UnitReader& unit, uint32_t docno,
                                              std::span<const std::string> terms,
                                              const PinnedStats& stats, const Bm25Params& params) {
  std::vector<uint32_t> tfs;
  tfs.reserve(terms.size());
  for (const std::string& term : terms) {
    KORVEL_TRY(tf, unit.freq(term, docno));
    tfs.push_back(tf);
  }
  return bm25_with_tfs(unit, docno, terms, tfs, stats, params);
}

std::expected<double, IndexError> score::bm25_with_tfs(const UnitReader& unit, uint32_t docno,
                                                       std::span<const std::string> terms,
                                                       std::span<const uint32_t> tfs,
                                                       const PinnedStats& stats,
                                                       const Bm25Params& params) {
  // Terms and frequencies are paired by index, so whatever one list has beyond the other is
  // ignored.
  const size_t count = std::min(terms.size(), tfs.size());
  KORVEL_TRY(idfs, resolve_idfs(terms.first(count), stats));
  const double norm = length_norm(unit.doc_len(docno), average_length(stats.avg_doc_len), params);
  return bm25_sum(tfs.first(count), idfs, norm, params);
}

}  // namespace korvel::index
