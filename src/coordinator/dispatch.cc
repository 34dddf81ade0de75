#include "coordinator/dispatch.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <chrono>

#include <fmt/format.h>

#include "base/fork_join.h"
#include "base/text.h"

namespace korvel::coordinator {
namespace {

using Stopwatch = std::chrono::steady_clock;

// Waking the pool's threads costs tens of microseconds, and when many callers keep the machine busy
// it gains nothing. So the pool gets the remaining units only once the caller has worked for a
// while, and expects to go on for much longer.
constexpr std::chrono::microseconds CALLER_WORKS_FIRST{100};
constexpr std::chrono::microseconds WORTH_THE_POOL{1000};
// The clock is read after 1, 2, 4, ... units, and from this many on at even intervals.
constexpr size_t UNITS_PER_LOOK = 32;

bool is_worth_the_pool(Stopwatch::duration spent, size_t done, size_t left) {
  return spent >= CALLER_WORKS_FIRST && spent / done * left >= WORTH_THE_POOL;
}

// The highest k-th score of any unit so far.
class ScoreFloor {
 public:
  explicit ScoreFloor(std::optional<double> first) {
    if (first) raise(*first);
  }

  std::optional<double> get() const {
    const double floor = floor_.load(std::memory_order_relaxed);
    return floor > NONE ? std::optional(floor) : std::nullopt;
  }

  // NaN raises nothing.
  void raise(double score) {
    double floor = floor_.load(std::memory_order_relaxed);
    while (score > floor && !floor_.compare_exchange_weak(floor, score)) {
    }
  }

 private:
  static constexpr double NONE = -std::numeric_limits<double>::infinity();

  std::atomic<double> floor_{NONE};
};

UnitReport report_of(const UnitRun& run) {
  if (!run.result) return {.elapsed_us = run.elapsed_us, .status = UnitStatus::Failed};
  return {.elapsed_us = run.elapsed_us,
          .frames_read = run.result->frames_read,
          .frames_skipped = run.result->frames_skipped,
          .status = run.result->skipped_bloom ? UnitStatus::SkippedBloom : UnitStatus::Searched};
}

}  // namespace

std::string DispatchError::message() const {
  if (const auto* missing = as<TermNotPinned>()) {
    return fmt::format(
        "term {} is not in the descriptor's pinned statistics (QX-013 refuses a local resolve)",
        base::quoted(missing->term));
  }
  if (const auto* absent = as<UnitUnavailable>()) {
    return fmt::format("unit {} unavailable: {}", absent->unit.debug_text(), absent->reason);
  }
  const auto& failed = std::get<WorkerFailed>(failure());
  return fmt::format("worker failed on {}: {}", failed.unit.debug_text(), failed.reason);
}

std::string_view to_string(UnitStatus status) {
  switch (status) {
    case UnitStatus::Searched:
      return "searched";
    case UnitStatus::SkippedBloom:
      return "skipped_bloom";
    case UnitStatus::Failed:
      return "failed";
  }
  return {};
}

void for_each_unit(size_t unit_count, base::FunctionRef<void(size_t unit)> task) {
  const auto start = Stopwatch::now();
  size_t done = 0;
  while (done < unit_count) {
    task(done++);
    const bool looks =
        done < UNITS_PER_LOOK ? std::has_single_bit(done) : done % UNITS_PER_LOOK == 0;
    if (looks && is_worth_the_pool(Stopwatch::now() - start, done, unit_count - done)) break;
  }
  if (done == unit_count) return;

  // Claimed one by one, so that units of any size keep all threads busy to the end.
  std::atomic<size_t> next = done;
  base::ForkJoinPool& pool = base::ForkJoinPool::shared();
  pool.parallel_for(std::min(pool.threads(), unit_count - done), [&](size_t) {
    for (size_t unit = next++; unit < unit_count; unit = next++) task(unit);
  });
}

std::vector<UnitRun> execute_units(size_t unit_count, UnitExecutor executor,
                                   const DispatchOptions& options) {
  std::vector<UnitRun> runs(unit_count);
  ScoreFloor floor(options.first_floor);
  for_each_unit(unit_count, [&](size_t unit) {
    UnitRun& run = runs[unit];
    const auto start = options.timed ? Stopwatch::now() : Stopwatch::time_point();
    run.result = executor(unit, floor.get());
    if (options.timed) {
      run.elapsed_us =
          static_cast<uint64_t>((Stopwatch::now() - start) / std::chrono::microseconds(1));
    }
    if (run.result && options.k > 0 && run.result->hits.size() >= options.k) {
      floor.raise(run.result->hits[options.k - 1].score);
    }
  });
  return runs;
}

DispatchOutcome run_units(size_t unit_count, UnitExecutor executor,
                          const DispatchOptions& options) {
  std::vector<UnitRun> runs = execute_units(unit_count, executor, options);
  DispatchOutcome outcome;
  outcome.reports.reserve(unit_count);
  for (uint32_t unit = 0; unit < unit_count; ++unit) {
    UnitResult& result = runs[unit].result;
    outcome.reports.push_back(report_of(runs[unit]));
    if (result) {
      outcome.merged.add(*std::move(result), unit);
    } else {
      outcome.failures.emplace_back(unit, std::move(result).error());
    }
  }
  outcome.merged.keep_best(options.k);
  return outcome;
}

std::expected<void, DispatchError> check_pinned_terms(const index::PinnedStats& stats,
                                                      std::span<const std::string> terms) {
  for (const std::string& term : terms) {
    if (!stats.dfs.contains(term)) return std::unexpected(DispatchError::TermNotPinned{term});
  }
  return {};
}

}  // namespace korvel::coordinator
