// The row of log files behind the active memtables of some families: of one, or with the unified
// layout of all. Writes go to the newest log and then into the memtables. When these are full
// together they are rotated: empty ones and a new log take over, and the old ones are frozen and go
// to the flush queue as one job. Their logs stay until that job is done.
//
// Threads: any, for every function without a remark. Locks are taken in the order rotation, gate,
// then a family's state or `frozen_mutex_`; none is held during I/O but the rotation's own, which
// only another rotation waits for.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "base/function_ref.h"
#include "peladb/common/db_error.h"
#include "peladb/common/options.h"
#include "peladb/common/write_record.h"
#include "peladb/log/log_files.h"
#include "peladb/log/write_gate.h"

namespace peladb {

class ColumnFamily;
class WalHandle;
struct DbShared;

class RotatingLog : public std::enable_shared_from_this<RotatingLog> {
 public:
  struct Settings {
    LogFiles files;
    SyncMode sync_mode;
    Duration sync_interval;
    uint64_t rotation_bytes;  // of the active memtables together
    uint64_t frozen_max;      // writers wait while this many rotations wait to be flushed
  };

  RotatingLog(std::shared_ptr<DbShared> shared, Settings settings);
  ~RotatingLog();

  // The family lives until the log is closed, or as long as the log.
  void add_family(ColumnFamily& family);

  // Opening, before any other thread knows the log.

  // Hands every logged record to `insert`, and returns the highest sequence, 0 without records.
  Result<uint64_t> replay(korvel::base::FunctionRef<void(const WriteRecord&)> insert);
  // Opens a log behind those that were replayed, unless the database is read-only.
  Status start();

  // Every later write fails. Closing twice is harmless.
  void close();

  // Writing.

  // Stops the caller while flushes have fallen behind. Refuses it when the memtables have grown to
  // several times their size, as no new log can be created.
  Status wait_for_room();
  // Stops the caller until `may_go_on` holds or the database closes; an error once it has failed.
  // Whoever makes `may_go_on` true calls wake_writers().
  Status stall_until(korvel::base::FunctionRef<bool()> may_go_on);
  void wake_writers();

  // Logs the records as one frame and, unless that fails, calls `insert` to put them into the
  // active memtables. Waits only for a rotation under way.
  Status write(std::span<const WriteRecord> records, korvel::base::FunctionRef<void()> insert);

  // Rotates full memtables; with `force` also those that are not full. Empty ones stay. When no new
  // log can be created everything stays as it is, and the next write tries again; only then the
  // result is an error. Running out of memory in the middle ends the process: writers wait outside.
  Status rotate(bool force) noexcept;

  // Flushing. The flush queue hands a log's jobs out one at a time, oldest first.

  // The memtables of a job have become tables: writers have room again.
  void retire_frozen();
  // Deletes the logs of the oldest job that still has them. One that can't be deleted is tried
  // again by the next call.
  void remove_oldest_logs();
  // Whether a log is left of which all is in tables.
  bool has_flushed_logs() const { return has_flushed_logs_.load(); }

 private:
  // Every log that may hold records of the memtables between two rotations.
  struct Logs {
    std::vector<std::string> paths;
    std::unique_ptr<WalHandle> newest;
  };

  Result<std::unique_ptr<WalHandle>> create_log(uint64_t number) const;
  // The caller of these two holds rotation_mutex_; for the first, a stay inside the gate does too.
  uint64_t active_bytes() const;
  Status replace_memtables() noexcept;

  const std::shared_ptr<DbShared> shared_;
  const Settings settings_;

  // The next three, and the families' active memtables, change only with rotation_mutex_ held and
  // the gate shut, so writers read them without a lock.
  std::vector<ColumnFamily*> families_;
  Logs active_;  // without a newest one in a read-only database and after close()
  uint64_t number_ = 0;

  std::atomic<uint64_t> frozen_count_{0};
  std::atomic<bool> is_rotation_overdue_{false};  // the last one found no new log

  WriteGate gate_;
  std::mutex rotation_mutex_;  // held for a whole rotation

  std::mutex stall_mutex_;  // only for waiting on room_changed_
  std::condition_variable room_changed_;

  std::mutex frozen_mutex_;
  std::deque<Logs> frozen_;                // guarded by frozen_mutex_; oldest first
  std::vector<std::string> flushed_logs_;  // not deleted yet; only for remove_oldest_logs()
  std::atomic<bool> has_flushed_logs_{false};
};

}  // namespace peladb
