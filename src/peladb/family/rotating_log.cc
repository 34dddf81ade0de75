#include "peladb/family/rotating_log.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <utility>

#include "base/assert.h"
#include "base/result.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/family/column_family.h"
#include "peladb/family/db_shared.h"
#include "peladb/log/damaged_log.h"
#include "peladb/log/write_ahead_log.h"
#include "peladb/memtable/mem_table.h"

namespace peladb {

namespace {

using korvel::base::FunctionRef;

// How often a stalled writer looks whether the database is closing or has failed.
constexpr std::chrono::milliseconds STALL_CHECK_INTERVAL{10};

// How many times their size the memtables may reach while no new log can be created.
constexpr uint64_t OVERFULL_MAX = 4;

}  // namespace

RotatingLog::RotatingLog(std::shared_ptr<DbShared> shared, Settings settings)
    : shared_(std::move(shared)), settings_(std::move(settings)) {}

RotatingLog::~RotatingLog() = default;

void RotatingLog::add_family(ColumnFamily& family) {
  const std::lock_guard rotation(rotation_mutex_);
  const WriteGate::Shut shut(gate_);
  families_.push_back(&family);
}

Result<uint64_t> RotatingLog::replay(FunctionRef<void(const WriteRecord&)> insert) {
  KORVEL_TRY(found, settings_.files.list());
  if (!shared_->read_only) (void)settings_.files.remove_stripes_without_log(found);
  uint64_t max_seq = 0;
  for (const uint64_t number : found.numbers) {
    std::string path = settings_.files.path(number);
    std::vector<LogDamage> damages;
    KORVEL_TRY(highest, replay_wal(path, insert, &damages));
    for (const LogDamage& damage : damages) {
      KORVEL_TRY_VOID(report_log_damage(damage, shared_->read_only));
    }
    if (highest == 0 && !shared_->read_only) {
      // Without writes there would otherwise be one more empty log with every restart.
      (void)remove_wal_files(path);
      continue;
    }
    if (settings_.sync_mode != SyncMode::None && !shared_->read_only) {
      KORVEL_TRY_VOID(sync_wal_files(path));
    }
    max_seq = std::max(max_seq, highest);
    active_.paths.push_back(std::move(path));
  }
  number_ = found.next_number;
  return max_seq;
}

Status RotatingLog::start() {
  if (shared_->read_only) return {};
  KORVEL_TRY_ASSIGN(active_.newest, create_log(number_));
  active_.paths.push_back(settings_.files.path(number_));
  return {};
}

Result<std::unique_ptr<WalHandle>> RotatingLog::create_log(uint64_t number) const {
  return Wal::open(settings_.files.path(number), settings_.sync_mode, settings_.sync_interval,
                   shared_->latch, shared_->wal_sync_count);
}

void RotatingLog::close() {
  // They close as they go, after the locks. What a log that can't be synced has promised was kept
  // when it was promised.
  std::deque<Logs> closing;
  const std::lock_guard rotation(rotation_mutex_);
  const WriteGate::Shut shut(gate_);
  const std::lock_guard lock(frozen_mutex_);
  closing.swap(frozen_);
  closing.push_back(std::exchange(active_, {}));
}

Status RotatingLog::wait_for_room() {
  KORVEL_TRY_VOID(shared_->latch->check());
  // Too many open files, say: all that is written stays in memory until there are fewer.
  if (is_rotation_overdue_.load(std::memory_order_relaxed)) [[unlikely]] {
    const std::lock_guard rotation(rotation_mutex_);
    if (active_bytes() / OVERFULL_MAX >= settings_.rotation_bytes) {
      KORVEL_TRY_VOID(replace_memtables());
    }
  }
  const auto has_room = [&] {
    return frozen_count_.load(std::memory_order_relaxed) < settings_.frozen_max;
  };
  if (has_room()) [[likely]]
    return {};
  return stall_until(has_room);
}

Status RotatingLog::stall_until(FunctionRef<bool()> may_go_on) {
  std::unique_lock lock(stall_mutex_);
  while (!may_go_on() && !shared_->closing.load(std::memory_order_relaxed)) {
    KORVEL_TRY_VOID(shared_->latch->check());
    room_changed_.wait_for(lock, STALL_CHECK_INTERVAL);
  }
  return {};
}

void RotatingLog::wake_writers() {
  // Whoever has just looked at the old state is waiting once the mutex is free.
  { const std::lock_guard lock(stall_mutex_); }
  room_changed_.notify_all();
}

Status RotatingLog::write(std::span<const WriteRecord> records, FunctionRef<void()> insert) {
  KORVEL_TRY_VOID(shared_->latch->check());
  {
    const WriteGate::Entry entry(gate_);
    if (active_.newest == nullptr) [[unlikely]]
      return std::unexpected(DbError::read_only("wal unavailable"));
    KORVEL_TRY_VOID(active_.newest->wal()->append(records));
    insert();
    if (active_bytes() < settings_.rotation_bytes) [[likely]]
      return {};
  }
  // The records are where they belong, whether or not the next ones find a fresh memtable.
  (void)rotate(false);
  return {};
}

uint64_t RotatingLog::active_bytes() const {
  if (active_.newest == nullptr) return 0;  // the families may be gone
  uint64_t bytes = 0;
  for (ColumnFamily* const family : families_) bytes += family->active_memtable().approx_bytes();
  return bytes;
}

Status RotatingLog::rotate(bool force) noexcept {
  std::unique_lock rotation(rotation_mutex_, std::defer_lock);
  if (force) {
    rotation.lock();
  } else if (!rotation.try_lock()) {
    return {};
  }
  if (!force && active_bytes() < settings_.rotation_bytes) return {};
  return replace_memtables();
}

Status RotatingLog::replace_memtables() noexcept {
  if (active_bytes() == 0) return {};
  auto created = create_log(number_ + 1);
  is_rotation_overdue_.store(!created, std::memory_order_relaxed);
  KORVEL_TRY(log, std::move(created));
  Logs fresh{{settings_.files.path(number_ + 1)}, std::move(log)};

  const WriteGate::Shut shut(gate_);
  ++number_;
  {
    const std::lock_guard lock(frozen_mutex_);
    frozen_.push_back(std::exchange(active_, std::move(fresh)));
  }
  FlushJob job{shared_from_this(), {}};
  for (ColumnFamily* const family : families_) {
    if (family->active_memtable().empty()) continue;
    job.memtables.push_back({family->shared_from_this(), family->freeze_memtable()});
  }
  frozen_count_.fetch_add(1, std::memory_order_relaxed);
  // Before anybody can rotate or write again, so that whoever waits for the flushes waits for it.
  shared_->flush_queue.push(std::move(job));
  return {};
}

void RotatingLog::retire_frozen() {
  frozen_count_.fetch_sub(1, std::memory_order_relaxed);
  wake_writers();
}

void RotatingLog::remove_oldest_logs() {
  Logs oldest;
  {
    const std::lock_guard lock(frozen_mutex_);
    KORVEL_ASSERT(!frozen_.empty(), "a log is closed after its last flush");
    oldest = std::move(frozen_.front());
    frozen_.pop_front();
  }
  oldest.newest->discard();
  std::ranges::move(oldest.paths, std::back_inserter(flushed_logs_));
  std::erase_if(flushed_logs_,
                [](const std::string& path) { return remove_wal_files(path).has_value(); });
  has_flushed_logs_.store(!flushed_logs_.empty());
}

}  // namespace peladb
