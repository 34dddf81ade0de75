/*
 * Makes a write wait, or refuses it, when its namespace has too many unsealed documents. admit
 * gets a ceiling from tail_ceiling, which load_of lowers where documents are large, then sleeps
 * for throttle_delay. At the ceiling it asks for a seal and waits for seals to end, looking at the
 * tail anew each round, until there is room or shed turns the write away. shedding_ is the state
 * that writes share, under mutex_.
 */
#include "server/state/tail_ceiling.h"

#include <algorithm>
#include <cstdio>
#include <limits>
#include <thread>

#include <fmt/core.h>

#include "base/log.h"
#include "base/process_limits.h"
#include "base/result.h"
#include "base/saturating.h"

namespace korvel::server {
namespace {

using std::chrono::milliseconds;
using std::chrono::nanoseconds;

constexpr double THROTTLE_MS_MAX = 200;
constexpr milliseconds RECHECK_INTERVAL{250};
// What one tail may take of the memory that the process may use.
constexpr uint64_t MEMORY_SHARE = 32;

// Converting a double that doesn't fit is undefined, and 2 to the 64th is the first too large. NaN
// fails both comparisons and gives 0.
uint64_t saturated(double value) {
  if (value >= 0x1p64) return std::numeric_limits<uint64_t>::max();
  return value > 0 ? static_cast<uint64_t>(value) : 0;
}

}  // namespace

// With a threshold of 1000 and a window of 10 s, 500 documents a second give 5000, 100 a second
// give the floor of 2000, and an unknown rate gives 4000. A configured maximum overrides all this.
uint64_t tail_ceiling(const EngineOptions& options, std::optional<double> seal_rate) {
  if (options.max_tail_docs != 0) return options.max_tail_docs;
  const double window_seconds = std::chrono::duration<double>(options.tail_drain_window).count();
  if (window_seconds <= 0) return 0;
  if (!seal_rate) return base::saturating_multiply(4, options.seal_threshold);
  return std::max(saturated(window_seconds * *seal_rate),
                  base::saturating_multiply(2, options.seal_threshold));
}

// For a ceiling of 1000 the delay is 0 at 500, 100 ms at 750 and 199 ms at 999. At the ceiling it
// is 0 again, because there the loop in admit does the waiting.
milliseconds throttle_delay(uint64_t tail_docs, uint64_t ceiling) {
  const uint64_t half = ceiling / 2;
  if (tail_docs <= half || tail_docs >= ceiling) return {};
  const double share = static_cast<double>(tail_docs - half) / static_cast<double>(ceiling - half);
  return milliseconds(static_cast<int64_t>(share * THROTTLE_MS_MAX));
}

Status TailCeiling::admit(const std::string& name) {
  const uint64_t docs_max = tail_ceiling(options_, seals_.seal_rate());
  if (docs_max == 0) return {};
  KORVEL_TRY(load, load_of(name, docs_max));
  const milliseconds delay = throttle_delay(load.tail_docs, load.ceiling);
  // Documents and text may be far from what makes a seal due.
  if (delay > milliseconds::zero() && load.ceiling < docs_max) seals_.enqueue_seal(name);
  std::this_thread::sleep_for(delay);

  // Taken after the throttling sleep, which therefore uses up none of the patience.
  const auto started_at = std::chrono::steady_clock::now();
  for (;;) {
    KORVEL_TRY_ASSIGN(load, load_of(name, docs_max));
    if (load.tail_docs < load.ceiling) break;
    KORVEL_TRY_VOID(views_.check_seal_latch(name));
    seals_.enqueue_seal(name);
    // Where little memory makes the tail short, it is no sign that seals are behind.
    const milliseconds patience = (load.tail_docs < docs_max ? 4 : 1) * options_.seal_wait;
    // With a seal_wait of 50 ms the write waits up to 50 ms at the ceiling of documents and 200 ms
    // at a lower one due to memory. The start is fixed, so further rounds don't extend this.
    const nanoseconds remaining = started_at + patience - std::chrono::steady_clock::now();
    if (remaining <= nanoseconds::zero()) return shed(name, load);
    seals_.turns().await_any_end(std::min<nanoseconds>(remaining, RECHECK_INTERVAL));
  }
  if (set_shedding(name, false)) {
    fmt::print(stderr, "shedding: {} recovered, tail {} under ceiling {}\n", name, load.tail_docs,
               load.ceiling);
  }
  return {};
}

Result<TailCeiling::Load> TailCeiling::load_of(const std::string& name, uint64_t docs_max) const {
  static const uint64_t memory_max = base::usable_memory() / MEMORY_SHARE;
  KORVEL_TRY(view, views_.find(name));
  // Another writer's tail is not this node's to seal, and a write goes on to be refused for that.
  if (!view || view->tail.empty() || view->written_elsewhere) return Load{.ceiling = docs_max};
  const Tail& tail = view->tail;
  // The tail isn't empty here, so the division is defined, and the added 1 keeps the divisor below
  // from being 0. A share of 1 GiB and an average of 1 MiB give a ceiling of 1023.
  const uint64_t document_bytes = tail.memory_bytes() / tail.size() + 1;
  return Load{.tail_docs = tail.size(),
              .ceiling = std::min(docs_max, std::max<uint64_t>(memory_max / document_bytes, 1))};
}

Status TailCeiling::shed(const std::string& name, Load load) {
  const auto [tail_docs, ceiling] = load;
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
