/*
 * Answers who writes a namespace from lease readings that background threads make and queries
 * share. A query returns a recent writer at once; otherwise it joins or queues the name's latest
 * reading and waits, while a reader takes readings in order, asks the backend without the lock and
 * stores the outcome under it. One mutex guards entries, queue and readings. A query whose
 * patience ends falls back on the last writer found, or fails.
 */
#include "server/bucket/holder_cache.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/result.h"

namespace korvel::server {
namespace {

constexpr const char* READER_NAME = "korvel-holders";
// Patience runs out by clock_, which notifies nobody, so waiters look at it this often.
constexpr std::chrono::milliseconds CLOCK_CHECK_INTERVAL{50};

}  // namespace

HolderCache::~HolderCache() {
  {
    // Under the lock, so that no reader misses the flag between testing its condition and falling
    // asleep.
    const std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  begun_.notify_all();
  readers_.clear();
}

Result<std::optional<HolderCache::Writer>> HolderCache::writer(const std::string& name) {
  std::unique_lock lock(mutex_);
  Entry& entry = entries_[name];
  const std::shared_ptr<Reading> last = entry.last_successful;
  // That nobody writes is over with the next write, which a query must find at once.
  if (last && *last->found && clock_.monotonic() - last->begun_at < age_max_) return *last->found;

  // A reading that hangs stays the latest without having ended, so later queries join it and, its
  // patience spent, give up at once instead of sending another request.
  if (!entry.latest || entry.latest->ended) entry.latest = begin_reading(name);
  // A copy, as forget_holder() may erase the entry during the wait.
  const std::shared_ptr<Reading> latest = entry.latest;
  while (is_awaited(*latest)) ended_.wait_for(lock, CLOCK_CHECK_INTERVAL);
  if (latest->found) return *latest->found;
  if (last && *last->found) return *last->found;
  return internal_failure("the lease of " + name + " can't be read now");
}

Result<std::optional<std::string>> HolderCache::writer_holder(const std::string& name) {
  KORVEL_TRY(found, writer(name));
  if (!found) return std::nullopt;
  return std::move(found->address);
}

void HolderCache::forget_holder(const std::string& name) {
  const std::lock_guard lock(mutex_);
  entries_.erase(name);
}

std::shared_ptr<HolderCache::Reading> HolderCache::begin_reading(const std::string& name) {
  // Readings already queued have a claim on the idle readers: with one of each, 1 >= 1 starts
  // another thread.
  if (waiting_.size() >= idle_readers_ && readers_.size() < READERS_MAX) {
    auto reader = base::Thread::start(READER_NAME, [this] { read_leases(); });
    if (reader) {
      readers_.push_back(*std::move(reader));
    } else {
      base::log_warn("server", "spawning {}: {}", READER_NAME, reader.error());
    }
  }
  auto reading = std::make_shared<Reading>(name, clock_.monotonic());
  // Without any reader it fails at once.
  reading->ended = readers_.empty();
  if (!reading->ended) waiting_.push_back(reading);
  begun_.notify_one();
  return reading;
}

bool HolderCache::is_awaited(const Reading& reading) const {
  const std::chrono::nanoseconds now = clock_.monotonic();
  if (reading.ended) return false;
  if (reading.is_taken) return now - reading.begun_at < PATIENCE;
  // Each answer to another reading restarts the second that a queued one is given, up to 5 s after
  // it was asked for. One taken at 4.9 s is awaited until 5.9 s, since read_leases() resets
  // begun_at.
  return now - std::max(reading.begun_at, answered_at_) < PATIENCE &&
         now - reading.begun_at < QUEUE_PATIENCE;
}

void HolderCache::read_leases() {
  std::unique_lock lock(mutex_);
  while (true) {
    ++idle_readers_;
    begun_.wait(lock, [&] { return stopping_ || !waiting_.empty(); });
    --idle_readers_;
    if (stopping_) return;
    const std::shared_ptr<Reading> reading = std::move(waiting_.front());
    waiting_.pop_front();
    if (reading.use_count() == 1) continue;  // forgotten, and nobody waits for it any more
    reading->begun_at = clock_.monotonic();
    reading->is_taken = true;

    lock.unlock();
    Result<std::optional<LeaseRecord>> lease = internal_failure("not read");
    base::run_reported(READER_NAME, [&] { lease = leases_.read(reading->name); });
    lock.lock();
    if (lease) {
      answered_at_ = clock_.monotonic();
      reading->found.emplace();
      if (*lease && (*lease)->names_writer())
        *reading->found = Writer{(*lease)->holder, (*lease)->expires_at_ms};
      const auto entry = entries_.find(reading->name);
      // After forget_holder() the entry is gone or has a different latest reading, so what the
      // older one finds isn't kept.
      if (entry != entries_.end() && entry->second.latest == reading)
        entry->second.last_successful = reading;
    }
    reading->ended = true;
    ended_.notify_all();
  }
}

}  // namespace korvel::server
