// Runs every unit of a query once and gathers what they answer. What a unit computes is the
// executor's business, and what a failed unit means the caller's.
//
// Threads: a dispatch starts none. It begins on the calling thread, and hands the remaining units
// to the fork-join pool when they look like enough work to pay for that.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/error_of.h"
#include "base/function_ref.h"
#include "coordinator/unit_digest.h"
#include "coordinator/unit_outcome.h"
#include "index/score.h"

namespace korvel::coordinator {

struct DispatchErrorKinds {
  struct TermNotPinned {
    std::string term;
  };
  struct UnitUnavailable {
    UnitDigest unit;
    std::string reason;
  };
  struct WorkerFailed {
    UnitDigest unit;
    std::string reason;
  };
  // Peers are told the kind by its place here.
  using Failure = std::variant<TermNotPinned, UnitUnavailable, WorkerFailed>;
};

class DispatchError : public base::ErrorOf<DispatchErrorKinds> {
 public:
  using ErrorOf::ErrorOf;
  std::string message() const;
};

// Calls `task` once for every unit, on the caller or on the pool as said above.
void for_each_unit(size_t unit_count, base::FunctionRef<void(size_t unit)> task);

using UnitResult = std::expected<UnitOutcome, DispatchError>;

// Runs the unit of that index; called from several threads at once. `floor` is a score that k hits
// of another unit have reached: what scores strictly below it need not be returned.
using UnitExecutor = base::FunctionRef<UnitResult(size_t unit, std::optional<double> floor)>;

struct UnitRun {
  UnitResult result;
  uint64_t elapsed_us = 0;
};

struct DispatchOptions {
  uint64_t k = 0;
  std::optional<double> first_floor{};
  bool timed = false;  // else `elapsed_us` stays 0: a small unit costs little more than its timing
};

// One run a unit, in unit order and unmerged: what a peer answers.
std::vector<UnitRun> execute_units(size_t unit_count, UnitExecutor executor,
                                   const DispatchOptions& options);

enum class UnitStatus : uint8_t { Searched = 0, SkippedBloom = 1, Failed = 2 };

// "searched", "skipped_bloom", "failed"
std::string_view to_string(UnitStatus status);

struct UnitReport {
  uint64_t elapsed_us = 0;
  uint64_t frames_read = 0;
  uint64_t frames_skipped = 0;
  UnitStatus status = UnitStatus::Searched;
};

struct DispatchOutcome {
  MergedHits merged;                                       // of the units that did not fail
  std::vector<std::pair<size_t, DispatchError>> failures;  // by unit index, ascending
  std::vector<UnitReport> reports;                         // one a unit
};

DispatchOutcome run_units(size_t unit_count, UnitExecutor executor, const DispatchOptions& options);

// Refuses the first of `terms` that the statistics don't cover. They are never completed on the
// spot: scores would then depend on the unit.
std::expected<void, DispatchError> check_pinned_terms(const index::PinnedStats& stats,
                                                      std::span<const std::string> terms);

}  // namespace korvel::coordinator
