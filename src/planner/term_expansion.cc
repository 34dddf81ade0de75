/*
 * Visits the terms of a unit that match a regex and limits the processor time spent on it. The
 * walk stops at the end of the pattern's range, when the visitor returns false, or when a check
 * finds the request over or too much time lost.
 */
#include "planner/term_expansion.h"

#include <algorithm>
#include <ctime>
#include <string>
#include <utility>

#include "base/result.h"

namespace korvel::planner {

namespace {

constexpr int64_t TERMS_BETWEEN_CHECKS = 1000;

// An ordinary pattern takes a tenth of it, reading the term included.
constexpr std::chrono::nanoseconds FAIR_TIME_A_TERM{5000};

// Of the calling thread: a busy machine or a slow disk is not the pattern's fault.
std::chrono::nanoseconds processor_time() {
  timespec now{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
}

}  // namespace

std::expected<void, LowerError> TermExpander::visit_matching_terms(
    const index::UnitReader& unit, const dsl::Regex& pattern,
    base::FunctionRef<bool(std::string_view)> visit) {
  const auto compiled = patterns_.compile(pattern.source, pattern.case_insensitive);
  if (!compiled) return std::unexpected(LowerError::BadRegex{pattern.source, compiled.error()});
  const auto& [regex, range] = *compiled;

  int64_t seen = 0;
  int64_t checked_seen = 0;
  std::chrono::nanoseconds checked_at = processor_time();
  const auto check = [&]() -> std::expected<void, LowerError> {
    if (budget().is_over()) return std::unexpected(LowerError::RequestOver{});
    const std::chrono::nanoseconds now = processor_time();
    // Time beyond the fair share: 1000 terms in 8 ms lose 3 ms. A stretch faster than that counts
    // as 0 and earns no credit.
    const std::chrono::nanoseconds lost =
        now - std::exchange(checked_at, now) -
        (seen - std::exchange(checked_seen, seen)) * FAIR_TIME_A_TERM;
    const int64_t more_ns = std::max<int64_t>(lost.count(), 0);
    // fetch_add returns the total before the addition, so the new share is added once more for the
    // comparison.
    if (lost_ns_.fetch_add(more_ns) + more_ns <= time_max_.count()) return {};
    return std::unexpected(LowerError::SlowRegex{pattern.source});
  };
  std::expected<void, LowerError> status;
  KORVEL_TRY_VOID(unit.visit_terms(range ? range->first : "", [&](std::string_view term) {
    if (range && term > range->second) return false;
    // Returning false only ends the walk; the reason is kept in `status`.
    if (++seen % TERMS_BETWEEN_CHECKS == 0 && !(status = check())) return false;
    return !re2::RE2::PartialMatch({term.data(), term.size()}, *regex) || visit(term);
  }));
  // The last stretch, shorter than a full interval, is still to be charged.
  return status ? check() : status;
}

}  // namespace korvel::planner
