/*
 * Sums document counts, lengths and per-term document frequencies over a query's units, then turns
 * the sums into the averages that scoring needs. Collecting first adds up the readers' own counts,
 * then enters every term with a zero and lets the units add their frequencies to it through
 * for_each_unit. Summing is a step apart from averaging because totals of several parts can be
 * added up, whereas their averages cannot.
 */
#include "server/query/unit_statistics.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "base/result.h"
#include "coordinator/dispatch.h"
#include "server/query/term_probe.h"

namespace korvel::server::query {
namespace {

// Fills in the value of every key. Of several failures that of the first unit is reported.
IndexStatus sum_doc_freqs(std::span<const QueryUnit> units, decltype(UnitTotals::dfs)& dfs) {
  struct Sum {
    TermProbe term;
    std::atomic_ref<uint64_t> doc_freq;
  };
  std::vector<Sum> sums;
  sums.reserve(dfs.size());
  // Each atomic_ref refers to the value inside a map node, so `dfs` must lose no key, and its
  // values must not be touched in any other way, until the units are done.
  for (auto& [term, doc_freq] : dfs) sums.push_back({TermProbe(term), std::atomic_ref(doc_freq)});

  std::mutex failure_mutex;
  std::optional<std::pair<size_t, index::IndexError>> failure;
  coordinator::for_each_unit(units.size(), [&](size_t unit) {
    for (const Sum& sum : sums) {
      const auto doc_freq = sum.term.doc_freq(units[unit]);
      if (!doc_freq) {
        const std::lock_guard lock(failure_mutex);
        // The lowest unit index wins, whatever order the units finish in: if unit 5 fails before
        // unit 2, the error of unit 2 replaces it.
        if (!failure || unit < failure->first) failure.emplace(unit, doc_freq.error());
        return;
      }
      // Relaxed order is enough, as the sums are read only after for_each_unit has returned.
      // Skipping zeros spares writes to a shared counter.
      if (*doc_freq != 0) sum.doc_freq.fetch_add(*doc_freq, std::memory_order_relaxed);
    }
  });
  if (failure) return std::unexpected(std::move(failure->second));
  return {};
}

double average(uint64_t total, uint64_t count) {
  return count == 0 ? 0 : static_cast<double>(total) / static_cast<double>(count);
}

}  // namespace

Result<UnitTotals> collect_unit_stats(std::span<const QueryUnit> units,
                                      std::span<const std::string> terms) {
  UnitTotals totals;
  for (const QueryUnit& unit : units) {
    const index::IndexSegmentStats stats = unit.reader().stats();
    totals.doc_count += stats.doc_count;
    totals.total_len += stats.total_len;
    totals.passage_total += stats.sections.length_sum;
    totals.passage_count += stats.sections.count;
  }
  // A term passed twice gets one entry, so it is probed and counted once.
  for (const std::string& term : terms) totals.dfs.try_emplace(term, 0);
  if (!terms.empty()) KORVEL_TRY_VOID(sum_doc_freqs(units, totals.dfs));
  return totals;
}

index::PinnedStats pin_statistics(UnitTotals totals) {
  return {.doc_count = totals.doc_count,
          .avg_doc_len = average(totals.total_len, totals.doc_count),
          .avg_passage_len = average(totals.passage_total, totals.passage_count),
          .dfs = std::move(totals.dfs)};
}

Result<index::PinnedStats> resolve_unit_stats(std::span<const QueryUnit> units,
                                              std::span<const std::string> terms) {
  KORVEL_TRY(totals, collect_unit_stats(units, terms));
  return pin_statistics(std::move(totals));
}

}  // namespace korvel::server::query
