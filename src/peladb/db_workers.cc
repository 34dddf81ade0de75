// The threads that turn memtables into tables and merge tables, and the orderly end of both.

#include <algorithm>
#include <chrono>
#include <map>
#include <string>
#include <utility>

#include <fmt/format.h>

#include "base/assert.h"
#include "base/clock.h"
#include "base/log.h"
#include "base/result.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/compaction.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/family/rotating_log.h"
#include "peladb/tier_moves.h"

namespace peladb {

using korvel::base::Thread;

void DbCore::start_workers() {
  // The threads keep the database alive until close() has joined them.
  const std::shared_ptr<DbCore> self = shared_from_this();
  std::lock_guard lock(workers_mutex_);
  for (uint64_t i = 0; i < std::max<uint64_t>(options.flush_threads, 1); ++i) {
    auto worker = Thread::start("pela-flush", [self] { self->run_flush_worker(); });
    KORVEL_ASSERT(worker, "spawn flush worker");
    workers_.push_back(std::move(*worker));
  }
  auto worker = Thread::start("pela-compact", [self] { self->run_compaction_worker(); });
  KORVEL_ASSERT(worker, "spawn compaction worker");
  workers_.push_back(std::move(*worker));
}

void DbCore::run_flush_worker() noexcept {
  while (const auto job = shared->flush_queue.take()) {
    shared->flush_queue.finish(*job, flush(*job));
  }
}

bool DbCore::flush(const FlushJob& job) {
  const auto tables = job.write_tables([this] { return take_table_id(); });
  if (!tables) {
    shared->latch->poison(fmt::format("{} flush failed: {}", unified_ ? "unified" : "background",
                                      tables.error().to_string()));
    return false;
  }
  {
    // A MANIFEST with only some of them would keep half of a commit whose log a power cut takes.
    const auto together = hold_manifest();
    job.install(*tables);
  }
  // Until a MANIFEST names the tables, the log is the only durable copy.
  if (persist_manifest()) job.remove_logs();
  for (const FrozenMemtable& frozen : job.memtables) update_compaction(frozen.family);
  return true;
}

void DbCore::update_compaction(const ColumnFamilyRef& family) {
  family->update_compaction_debt();
  const ColumnFamilyConfig& config = family->config();
  if (shared->closing.load()) return;
  // Deeper levels can owe enough to stop writers while level 0 is nearly empty.
  if (config.compaction_style != CompactionStyle::Leveled ||
      family->level0_count() >= config.l0_compaction_trigger ||
      family->stats().pending_compaction_bytes != 0) {
    shared->compaction_queue.request(family);
  }
}

void DbCore::run_compaction_worker() noexcept {
  using Clock = CompactionQueue::Clock;
  // A longer one would overflow the clock.
  const auto interval =
      std::min<Clock::duration>(options.tier_move_interval.to_chrono(), std::chrono::years(100));
  const auto moves_tiers = [&] { return interval.count() != 0 && !shared->closing.load(); };
  Clock::time_point next_pass = Clock::now() + interval;
  std::map<std::string, std::string> logged_failures;  // by family
  while (true) {
    const bool has_deadline = moves_tiers();
    if (const ColumnFamilyRef family =
            shared->compaction_queue.take(has_deadline ? next_pass : Clock::time_point::max())) {
      compact(family, logged_failures[family->name()]);
    } else if (!has_deadline) {
      return;
    }
    if (moves_tiers() && Clock::now() >= next_pass) {
      next_pass = Clock::now() + interval;
      tier_move_pass(*this, korvel::base::wall_clock_ns());
    }
  }
}

void DbCore::compact(const ColumnFamilyRef& family, std::string& logged_failure) {
  const auto outcome = compaction::run_pending_compactions(*this, family);
  // Nobody else learns of it, until writers stop because compaction owes too much. It is tried
  // again and again, so a failure that stays the same is logged once.
  std::string failure = outcome ? std::string() : outcome.error().to_string();
  if (!failure.empty() && failure != logged_failure) {
    korvel::base::log_error("peladb", "compaction of {} failed: {}", family->name(), failure);
  }
  logged_failure = std::move(failure);
  const bool retry = !outcome || *outcome == compaction::Outcome::Blocked;
  shared->compaction_queue.finish(family, retry && !shared->latch->poisoned());
}

Result<std::shared_lock<std::shared_mutex>> DbCore::begin_change() {
  if (options.read_only) return std::unexpected(DbError::read_only("database is read-only"));
  KORVEL_TRY_VOID(shared->latch->check());
  auto open = stay_open();
  if (!open) return std::unexpected(DbError::read_only("database is closed"));
  return open;
}

std::shared_lock<std::shared_mutex> DbCore::stay_open() {
  // Nobody new from the moment the end begins: with ever more coming close() could wait for ever.
  if (shared->closing.load()) return {};
  std::shared_lock lock(open_mutex_);
  if (shared->closing.load()) lock.unlock();
  return lock;
}

void DbCore::close() {
  if (shared->closing.exchange(true)) return;
  if (!options.read_only) {
    for (const ColumnFamilyRef& family : all_families()) {
      (void)family->rotate_memtable();  // what stays in a memtable is in its log
    }
  }
  // No worker may write a table or a MANIFEST after the last one, and no log may be closed while a
  // flush needs it: hence this order. The flush workers end when everything queued until now is
  // flushed. What others go on writing stays in its logs: nothing holds them back any more, and
  // flushing it too might never end.
  shared->flush_queue.stop();
  shared->compaction_queue.stop(options.compact_after_stop);
  std::vector<Thread> workers;
  {
    std::lock_guard lock(workers_mutex_);
    workers.swap(workers_);
  }
  for (Thread& worker : workers) worker.join();
  { const std::lock_guard others_are_done(open_mutex_); }
  (void)persist_manifest();  // a failure is in the latch, and the logs are still there
  // Listed now that none can be added: one that stayed open would write after the lock is gone.
  for (const ColumnFamilyRef& family : all_families()) family->close();
  if (const auto log = unified_log()) log->close();  // there may be no family
  lock_file_ = korvel::base::File();
}

}  // namespace peladb
