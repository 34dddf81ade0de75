// The open database behind the public handles: its counters, its families, its MANIFEST and its
// workers. Transactions, ingestions and the compaction worker work on it directly.
//
// Threads: any, for every function without a remark. Locks are taken in the order commit_lock,
// manifest, install, families, a log's; the registry's and the queues' own locks are taken last and
// hold for a few instructions.
#pragma once

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <shared_mutex>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/file.h"
#include "base/thread.h"
#include "peladb/common/db_error.h"
#include "peladb/common/duration.h"
#include "peladb/common/options.h"
#include "peladb/family/db_shared.h"
#include "peladb/family/family_writes.h"
#include "peladb/sequences.h"
#include "peladb/snapshot_registry.h"
#include "peladb/thread_commits.h"

namespace peladb {

class ColumnFamily;
class RotatingLog;
class UnifiedWal;
struct DbManifest;
using ColumnFamilyRef = std::shared_ptr<ColumnFamily>;

struct DbCore : std::enable_shared_from_this<DbCore> {
  DbCore(Options options, std::shared_ptr<DbShared> shared, korvel::base::File lock_file);
  ~DbCore();

  // Opening and closing, in db_open.cc and db_workers.cc.

  static Result<std::shared_ptr<DbCore>> open(Options options);
  void start_workers();
  // Brings everything to rest; only the first call does anything.
  void close();

  // Families.

  Result<std::vector<ColumnFamilyRef>> create_families(
      std::vector<std::pair<std::string, ColumnFamilyConfig>> requested);
  ColumnFamilyRef find_family(std::string_view name) const;
  std::vector<ColumnFamilyRef> all_families() const;

  // Logs a commit and puts it into the memtables. The unified log takes it whole or not at all;
  // otherwise the families before one that fails keep their writes.
  Status write(std::span<const FamilyWrites> commit);

  // As Db::flush_column_family().
  Status flush_family(ColumnFamily& family);

  // Writes what the database consists of now. Callers that come while a write runs share the next
  // one. After a failure the latch is tripped and every later call fails: what the disk holds is
  // unknown, so nothing may be deleted on the strength of a later success.
  Status persist_manifest();

  // While the lock is held no MANIFEST is made up: what is installed under it in several families
  // is in the next one together.
  std::shared_lock<std::shared_mutex> hold_manifest() { return std::shared_lock(install_mutex_); }

  // For work on the directory by a caller's own thread: close() waits until the lock goes. Once the
  // database closes the lock comes back empty, and nothing may be touched: another process can soon
  // own the directory. Not to be taken twice by one thread.
  std::shared_lock<std::shared_mutex> stay_open();

  // stay_open() for a change of the database; refused when it is read-only, has failed or is
  // closed.
  Result<std::shared_lock<std::shared_mutex>> begin_change();

  // Brings what compaction owes up to date and asks for one when the family needs it. After every
  // change of its tables: writers may already be waiting for it.
  void update_compaction(const ColumnFamilyRef& family);

  uint64_t take_table_id() { return next_table_id.fetch_add(1, std::memory_order_relaxed); }

  // Where a read looks that registers no snapshot. Take the family's state first: a compaction may
  // drop what an older sequence would need.
  uint64_t read_sequence() const {
    return std::max(sequences.visible(), open_number.last_commit());
  }

  const Options options;
  const std::shared_ptr<DbShared> shared;
  const OpenNumber open_number;

  Sequences sequences;
  SnapshotRegistry snapshots{sequences};
  // Held by commits that are checked for conflicts until they are written, syncs included: the next
  // check has to find what they wrote.
  std::mutex commit_lock;
  std::atomic<uint64_t> next_table_id{1};

 private:
  // The open proper, in the layout that the options ask for.
  static Result<std::shared_ptr<DbCore>> recover(Options options);
  // Leaves a database with the unified layout, or an empty one, as it is.
  static Status migrate_to_unified(Options options);
  // Nobody may write from the call on.
  Status record_unified_layout();

  // nullptr when each family has its own.
  std::shared_ptr<RotatingLog> unified_log() const;
  // The caller holds families_mutex_, or is still alone.
  void add_family(const ColumnFamilyRef& family);
  // Every family that the MANIFEST lists, and where the counters go on.
  Status open_families(const DbManifest& manifest);
  Status write_manifest() noexcept;
  // An exception in either ends the process: what waits for the job could never be answered.
  void run_flush_worker() noexcept;
  void run_compaction_worker() noexcept;
  // `logged_failure` is the family's last one; empty after a success.
  void compact(const ColumnFamilyRef& family, std::string& logged_failure);
  bool flush(const FlushJob& job);

  const std::unique_ptr<UnifiedWal> unified_;  // none when each family has its own log
  std::atomic<WalLayout> recorded_layout_;     // what the next MANIFEST says

  mutable std::shared_mutex families_mutex_;
  // Guarded by families_mutex_. A family that no MANIFEST lists yet is not handed out: a crash
  // would lose it together with what was committed to it.
  std::map<std::string, ColumnFamilyRef, std::less<>> families_;
  std::set<std::string, std::less<>> unlisted_families_;

  // Guarded by manifest_mutex_: calls are numbered, and a write covers all made before it began.
  std::mutex manifest_mutex_;
  std::condition_variable manifest_written_;
  uint64_t manifest_requests_ = 0;
  uint64_t manifest_covered_ = 0;
  bool manifest_writing_ = false;
  std::optional<DbError> manifest_error_;

  std::shared_mutex install_mutex_;  // exclusive while write_manifest() lists the tables

  std::shared_mutex open_mutex_;  // what stay_open() hands out

  std::mutex workers_mutex_;
  std::vector<korvel::base::Thread> workers_;  // guarded by workers_mutex_
  korvel::base::File lock_file_;               // holds the directory while it is open
};

WalLayout requested_layout(const Options& options);

// TooLarge for a commit that a log frame and the memtable can't take: both count in 32 bits.
Status check_commit_size(uint64_t bytes, uint64_t writes);

// When a value with this time to live expires: wall-clock nanoseconds since the Unix epoch, 0 for a
// zero span, which means never.
int64_t expiry_after(Duration ttl);

}  // namespace peladb
