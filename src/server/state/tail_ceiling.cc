#include "server/state/tail_ceiling.h"

#include <algorithm>
#include <cstdio>
#include <limits>
#include <thread>

#include <fmt/core.h>

#include "base/log.h"
#include "base/result.h"
#include "base/saturating.h"

namespace korvel::server {
namespace {

using std::chrono::milliseconds;
using std::chrono::nanoseconds;

constexpr double THROTTLE_MS_MAX = 200;
constexpr milliseconds RECHECK_INTERVAL{250};

uint64_t saturated(double value) {
  if (value >= 0x1p64) return std::numeric_limits<uint64_t>::max();
  return value > 0 ? static_cast<uint64_t>(value) : 0;
}

}  // namespace

uint64_t tail_ceiling(const EngineOptions& options, std::optional<double> seal_rate) {
  if (options.max_tail_docs != 0) return options.max_tail_docs;
  const double window_seconds = std::chrono::duration<double>(options.tail_drain_window).count();
  if (window_seconds <= 0) return 0;
  if (!seal_rate) return base::saturating_multiply(4, options.seal_threshold);
  return std::max(saturated(window_seconds * *seal_rate),
                  base::saturating_multiply(2, options.seal_threshold));
}

milliseconds throttle_delay(uint64_t tail_docs, uint64_t ceiling) {
  const uint64_t half = ceiling / 2;
  if (tail_docs <= half || tail_docs >= ceiling) return {};
  const double share = static_cast<double>(tail_docs - half) / static_cast<double>(ceiling - half);
  return milliseconds(static_cast<int64_t>(share * THROTTLE_MS_MAX));
}

Status TailCeiling::admit(const std::string& name) {
  const uint64_t ceiling = tail_ceiling(options_, seals_.seal_rate());
  if (ceiling == 0) return {};
  KORVEL_TRY(tail_docs, tail_doc_count(name));
  std::this_thread::sleep_for(throttle_delay(tail_docs, ceiling));

  const auto deadline = std::chrono::steady_clock::now() + options_.seal_wait;
  for (;;) {
    KORVEL_TRY_ASSIGN(tail_docs, tail_doc_count(name));
    if (tail_docs < ceiling) break;
    seals_.enqueue_seal(name);
    const nanoseconds remaining = deadline - std::chrono::steady_clock::now();
    if (remaining <= nanoseconds::zero()) return shed(name, tail_docs, ceiling);
    seals_.turns().await_any_end(std::min<nanoseconds>(remaining, RECHECK_INTERVAL));
  }
  if (set_shedding(name, false)) {
    fmt::print(stderr, "shedding: {} recovered, tail {} under ceiling {}\n", name, tail_docs,
               ceiling);
  }
  return {};
}

Result<uint64_t> TailCeiling::tail_doc_count(const std::string& name) const {
  KORVEL_TRY(view, views_.find(name));
  return view ? view->tail.size() : 0;
}

Status TailCeiling::shed(const std::string& name, uint64_t tail_docs, uint64_t ceiling) {
  metrics_.writes_shed_total.add();
  if (set_shedding(name, true)) {
    fmt::print(stderr, "shedding: {} tail {} at ceiling {}; sealing is behind the write rate\n",
               name, tail_docs, ceiling);
    base::log_event(base::LogLevel::Warn, "server",
                    "shedding writes: the unsealed tail is at its ceiling",
                    {{"namespace", name}, {"tail", tail_docs}, {"ceiling", ceiling}});
  }
  return std::unexpected(ServerError::Overloaded{
      .resource = "tail_backlog",
      .retry_after_ms = static_cast<uint64_t>(options_.seal_wait.count()),
      .settings = fmt::format(
          "{} documents are waiting to be sealed (ceiling {}); sealing is behind the write rate — "
          "tune with write.max_tail_docs, write.seal_threshold, write.seal_workers and "
          "write.seal_concurrency",
          tail_docs, ceiling)});
}

bool TailCeiling::set_shedding(const std::string& name, bool shedding) {
  const std::lock_guard lock(mutex_);
  return shedding ? shedding_.insert(name).second : shedding_.erase(name) > 0;
}

}  // namespace korvel::server
