// One key space of a database: its configuration and key order, its memtables, its log and its
// levels of tables, in a directory of its own.
//
// A commit calls wait_for_room(), reserves its sequences, and then calls write_batch(), which
// appends to the log and then to the memtable. A full memtable is rotated by the log, goes to the
// flush queue and becomes a table of level 0. With the unified layout all families have one log,
// and commits are written by UnifiedWal.
//
// Threads: any, for every function without a remark. Reads take no lock that a writer holds for
// longer than a few instructions. The state's lock is taken after those of the log, and never held
// during I/O.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "peladb/common/cache_use.h"
#include "peladb/common/comparator.h"
#include "peladb/common/db_error.h"
#include "peladb/common/options.h"
#include "peladb/common/striped.h"
#include "peladb/common/write_record.h"
#include "peladb/family/column_family_state.h"
#include "peladb/family/column_family_stats.h"
#include "peladb/family/db_iterator.h"
#include "peladb/family/db_shared.h"

namespace peladb {

class InternalIterator;
class KeyRangeLock;
class LogFiles;
class RotatingLog;
class TableReader;
class TableWriter;
struct TableOpenRequest;

// The tables of one partition.
struct PartitionSummary {
  std::optional<uint64_t> newest;  // the latest creation time; none when a table lacks its own
  std::string partition;
  std::string smallest;
  std::optional<std::string> tier;  // none when the tables lie in the database directory or apart
};

// The result of a compaction: tables leave their levels, and others join the output level.
struct CompactionEdit {
  uint32_t output_level = 0;
  std::set<uint64_t> removed;  // table ids
  TableList added;
  TableList set_aside{};  // these join level 0, as its oldest
};

// How long a writer pauses while compaction owes more than `soft` bytes, so that it arrives at the
// full stop at `hard` slowly. 0 turns a limit off.
std::chrono::microseconds write_pause(uint64_t debt, uint64_t soft, uint64_t hard);

class ColumnFamily : public std::enable_shared_from_this<ColumnFamily> {
 public:
  struct Opened {
    std::shared_ptr<ColumnFamily> family;
    uint64_t max_seq;  // the highest sequence in its logs, 0 without records
  };

  // A family that the MANIFEST lists: takes its tables from there and replays the logs in `dir`.
  // Given a `unified_log` it has none of its own; the caller adds it to that one.
  static Result<Opened> open(std::shared_ptr<DbShared> shared, std::string name, std::string dir,
                             ColumnFamilyConfig config,
                             std::shared_ptr<const Comparator> comparator,
                             std::vector<TableMeta> tables,
                             std::shared_ptr<RotatingLog> unified_log = nullptr);
  // A new, empty family.
  static Result<std::shared_ptr<ColumnFamily>> create(
      std::shared_ptr<DbShared> shared, std::string name, std::string dir,
      ColumnFamilyConfig config, std::shared_ptr<const Comparator> comparator,
      std::shared_ptr<RotatingLog> unified_log = nullptr);
  ~ColumnFamily();

  // Closes the log; every later write fails. Reads go on for whoever holds a state.
  void close();

  const std::string& name() const { return name_; }
  const std::string& dir() const { return dir_; }
  const ColumnFamilyConfig& config() const { return config_; }
  const std::shared_ptr<const Comparator>& comparator() const { return comparator_; }
  const std::shared_ptr<DbShared>& shared() const { return shared_; }
  uint64_t name_hash() const { return name_hash_; }
  KeyRangeLock& range_lock() const { return *range_lock_; }
  ColumnFamilyStats stats() const;

  // Reads. A reader whose sequence is not registered as a snapshot takes the state first and its
  // sequence afterwards: a compaction may have dropped what an older sequence would need.

  CfStateRef state() const { return state_.load(); }

  // Replaces `value` by the newest version of `key` at or below `read_seq`. NotFound when there is
  // none, or when it is a deletion or has expired.
  Status get(const CfState& state, std::string_view key, uint64_t read_seq,
             std::string& value) const;

  // The sequence of the newest version of `key`, deletions included; 0 when there is none.
  Result<uint64_t> latest_seq(std::string_view key) const;

  // A scan that is not positioned yet. `own_writes`, the staged writes of a transaction, may be
  // nullptr; it must live as long as the iterator.
  DbIterator new_iterator(CfStateRef state, uint64_t read_seq,
                          std::unique_ptr<InternalIterator> own_writes, Bound lower, Bound upper,
                          CacheUse cache_use = CacheUse::Fill) const;

  // Writes.

  // Slows the caller down, or stops it for a while, when flushes or compactions have fallen behind.
  // Refuses it when the memtable has grown to several times its size, as no new log can be created.
  // Called before sequences are reserved: a stalled owner of sequences would hide all later
  // commits.
  Status wait_for_room();

  // Logs the records, then makes them readable. Waits only for a rotation under way. After a
  // failure none of them is readable. Only for a family with a log of its own.
  Status write_batch(std::span<const WriteRecord> records);

  // Hands the memtable to the flush queue, full or not, and with it those that share its log,
  // unless the family holds nothing in memory. An error when no new log can be created.
  Status rotate_memtable();

  // For the log and its writers, while no rotation but the caller's own can run.

  MemTable& active_memtable() { return *active_; }
  // An empty memtable takes over; the old one is read on until it is flushed.
  std::shared_ptr<const ImmutableMemtable> freeze_memtable();

  // Flushing and level 0.

  // The table is durable and belongs to no level yet.
  Result<TableRef> write_table(const MemTable& memtable, uint64_t table_id) const;
  // The table takes the place of its memtable, as the newest of level 0. Compaction leaves it alone
  // until release_flushed() says that its logs are dealt with.
  void install_flushed(const std::shared_ptr<const ImmutableMemtable>& memtable, TableRef table);
  void release_flushed() { logged_table_.store(0); }

  // A writer for table `table_id` of this family, for entries that will go to `level`.
  Result<std::unique_ptr<TableWriter>> new_table_writer(uint64_t table_id,
                                                        uint64_t expected_entries,
                                                        uint32_t level = 0) const;
  // Ends the writer; the table is durable and belongs to no level yet.
  Result<TableRef> finish_table(TableWriter& writer, uint64_t table_id) const;
  // The same with what else is known about the table; the writer's part of `meta` is filled in.
  Result<TableRef> finish_table(TableWriter& writer, TableMeta meta) const;
  // Deletes what an abandoned writer or a table that never was installed left behind.
  void remove_table_files(uint64_t table_id) const;
  // Puts each table in front of level 0 in turn, all in one step for readers.
  void install_level0(const TableList& tables);
  size_t level0_count() const { return state()->level(0).size(); }

  // Tables.

  // The handle of a table that exists, wherever its tier is.
  TableRef make_table(TableMeta meta) const;
  std::string table_path(const TableMeta& meta) const;
  // In the family's own directory, where every table is written.
  std::string local_table_path(uint64_t table_id) const;
  // Every table, level 0 first, each level in its order.
  std::vector<TableMeta> table_metas() const;
  using TableFilter = korvel::base::FunctionRef<bool(const TableMeta&)>;
  // In the same order.
  TableList tables_where(TableFilter is_wanted) const;
  void sort_by_smallest(TableList& tables) const;
  // InvalidArgs when the family's derived scheme is not registered.
  Result<PartitionScheme> partition_scheme() const;

  // Levels, as compaction sees them. Tables that another database published are left out: they are
  // never rewritten and never deleted. So is a flushed table until its logs are gone: were a
  // deletion merged away before that, a replay could bring back what it deleted. Levels that don't
  // exist are empty.

  TableList own_tables(uint32_t level) const;
  bool is_foreign(const TableMeta& meta) const;
  uint64_t level_bytes(uint32_t level) const;
  // What a level from 1 on may hold before compaction moves some of it deeper.
  uint64_t level_target(uint32_t level) const;
  // Appends the tables of `level` that overlap [low, high], foreign ones too.
  void collect_overlapping(uint32_t level, std::string_view low, std::string_view high,
                           TableList& out) const;
  // Whether a log is left of which all is in tables. The next open replays it, so deletions have to
  // stay as long as it does. To be asked after own_tables().
  bool has_flushed_logs() const;
  void apply_compaction(const CompactionEdit& edit);
  // Takes the oldest tables out of level 0 while it holds more than `max_bytes`, and those older
  // than `max_age`; 0 means no limit. Returns them.
  TableList fifo_drop(uint64_t max_bytes, Duration max_age);
  // Recomputes what compaction owes, which write flow control looks at.
  void update_compaction_debt();

  uint32_t bottom_level() const;

  // Partitions. Tables get a partition's name at the bottom and keep it wherever they end up: a
  // compaction can open a deeper level at any time.

  std::vector<PartitionSummary> partitions() const;
  TableList partition_tables(std::string_view partition) const;
  // Whether a memtable or a table has an entry from `start` up to `end`, excluded; deletions count.
  Result<bool> holds_entry_in(std::string_view start, std::string_view end) const;

  // The caller of these three holds the key range of the tables. Readers see one step.

  // Each table joins the bottom level, or level 0 where it would overlap another.
  void attach_tables(const TableList& tables);
  // The second table of each pair takes the place of the first, which has the same entries.
  void replace_tables(const std::map<TableRef, TableRef>& replacements);
  void remove_tables(const TableList& tables);

  // What compaction keeps from one run to the next.
  struct CompactionProgress {
    std::mutex running;  // held by manual and first-in-first-out runs
    std::mutex cursors_mutex;
    std::map<uint32_t, std::string> cursors;  // by level: the largest key last picked there
    std::atomic<uint64_t> completed{0};
  };
  CompactionProgress& compaction() const { return compaction_; }

 private:
  ColumnFamily(std::shared_ptr<DbShared> shared, std::string name, std::string dir,
               ColumnFamilyConfig config, std::shared_ptr<const Comparator> comparator,
               std::shared_ptr<RotatingLog> unified_log);

  Result<Levels> build_levels(std::vector<TableMeta> tables) const;
  LogFiles own_log_files() const;
  std::shared_ptr<RotatingLog> make_own_log();
  // Into the empty memtable; returns the highest sequence. Starts the log that goes on from there.
  Result<uint64_t> replay_own_log();

  // Publishes a copy of the state after `edit` changed it. Called with a lock held: `edit` must not
  // publish itself.
  void edit_state(korvel::base::FunctionRef<void(CfState&)> edit);
  // The same for one level, which exists.
  void edit_level(uint32_t level, korvel::base::FunctionRef<void(TableList&)> edit);
  TableOpenRequest open_request(const TableMeta& meta) const;

  Status wait_for_compaction();

  const std::shared_ptr<DbShared> shared_;
  const std::string name_;
  const std::string dir_;
  const ColumnFamilyConfig config_;
  const std::shared_ptr<const Comparator> comparator_;
  const std::shared_ptr<KeyRangeLock> range_lock_;
  const uint64_t name_hash_;
  const bool has_own_log_;
  const std::shared_ptr<RotatingLog> log_;
  std::shared_ptr<MemTable> active_;  // replaced only while the log keeps writers out

  std::mutex state_mutex_;  // one publication at a time
  StripedRef<CfState> state_;

  std::atomic<uint64_t> logged_table_{0};  // the last flushed table, while its logs are there
  std::mutex debt_mutex_;                  // held while the next is worked out
  std::atomic<uint64_t> pending_compaction_bytes_{0};
  mutable CompactionProgress compaction_;

  std::atomic<uint64_t> flush_count_{0};
  mutable StripedCounter get_count_;
  mutable StripedCounter bloom_negative_count_;
  mutable StripedCounter table_probe_count_;
};

}  // namespace peladb
