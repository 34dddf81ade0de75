#include "server/bucket/holder_cache.h"

#include <utility>

#include "base/log.h"
#include "base/result.h"

namespace korvel::server {
namespace {

constexpr const char* READER_NAME = "korvel-holders";
constexpr std::chrono::milliseconds CLOCK_CHECK_INTERVAL{50};

}  // namespace

HolderCache::~HolderCache() {
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  wake_.notify_all();
  readers_.clear();
}

Result<std::optional<HolderCache::Writer>> HolderCache::writer(const std::string& name) {
  std::unique_lock lock(mutex_);
  Entry& entry = entries_[name];
  if (is_fresh(entry)) return entry.writer;
  if (!entry.reading_since) {
    entry.reading_since = clock_.monotonic();
    to_read_.push_back(name);
    wake_.notify_one();
  }
  add_reader_if_wanted();
  const std::chrono::nanoseconds since = *entry.reading_since;
  while (entry.reading_since == since && clock_.monotonic() - since < PATIENCE)
    read_.wait_for(lock, CLOCK_CHECK_INTERVAL);
  if (is_fresh(entry) || entry.writer) return entry.writer;
  return internal_failure("the lease of " + name + " can't be read now");
}

Result<std::optional<std::string>> HolderCache::writer_holder(const std::string& name) {
  KORVEL_TRY(found, writer(name));
  if (!found) return std::nullopt;
  return std::move(found->address);
}

void HolderCache::forget_holder(const std::string& name) {
  const std::lock_guard lock(mutex_);
  const auto entry = entries_.find(name);
  if (entry == entries_.end()) return;
  entry->second.writer.reset();
  entry->second.read_at.reset();
}

bool HolderCache::is_fresh(const Entry& entry) const {
  return entry.read_at && clock_.monotonic() - *entry.read_at < age_max_;
}

void HolderCache::add_reader_if_wanted() {
  if (to_read_.size() <= idle_readers_ || readers_.size() >= READERS_MAX) return;
  auto reader = base::Thread::start(READER_NAME, [this] { read_leases(); });
  if (!reader) return base::log_warn("server", "spawning {}: {}", READER_NAME, reader.error());
  readers_.push_back(*std::move(reader));
}

void HolderCache::read_leases() {
  std::unique_lock lock(mutex_);
  while (true) {
    ++idle_readers_;
    wake_.wait(lock, [&] { return stopping_ || !to_read_.empty(); });
    --idle_readers_;
    if (stopping_) return;
    const std::string name = std::move(to_read_.front());
    to_read_.pop_front();

    lock.unlock();
    Result<std::optional<LeaseRecord>> lease = internal_failure("not read");
    base::run_reported(READER_NAME, [&] { lease = leases_.read(name); });
    lock.lock();

    Entry& entry = entries_[name];
    entry.reading_since.reset();
    if (lease) {
      entry.read_at = clock_.monotonic();
      entry.writer.reset();
      if (*lease && (*lease)->names_writer())
        entry.writer = {(*lease)->holder, (*lease)->expires_at_ms < clock_.wall_ms()};
    }
    read_.notify_all();
  }
}

}  // namespace korvel::server
