// The embedded storage engine: ordered key spaces (column families) with transactions, snapshots, a
// write-ahead log and background compaction, in one directory.
//
//   KORVEL_TRY(db, peladb::Db::open(peladb::Options("/data/engine")));
//   KORVEL_TRY(families, db->create_column_families({{"docs", {}}}));
//   peladb::Txn txn = db->begin_txn(peladb::IsolationLevel::Snapshot);
//   KORVEL_TRY_VOID(txn.put(families[0], "key", "value"));
//   KORVEL_TRY_VOID(txn.commit());
//
// Its users also include ingestion.h, part.h, table/codec.h, and what lies in common/ and tier/.
//
// Threads: a Db and its column families may be used by any number of threads; a Txn, a DbIterator
// and an Ingestion by one at a time.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "peladb/common/cache_use.h"
#include "peladb/common/db_error.h"
#include "peladb/common/duration.h"
#include "peladb/common/options.h"
#include "peladb/common/striped.h"
#include "peladb/family/column_family_stats.h"
#include "peladb/family/db_iterator.h"

namespace peladb {

class ColumnFamily;
class Ingestion;
class StagedWrites;
struct DbCore;
struct PartManifest;
struct PartitionRange;
struct TieredTable;

using ColumnFamilyRef = std::shared_ptr<ColumnFamily>;

enum class IsolationLevel : uint8_t {
  ReadUncommitted = 0,  // as ReadCommitted
  ReadCommitted = 1,    // every read sees the newest committed state
  RepeatableRead = 2,   // all reads see the state at the beginning
  Snapshot = 3,         // and the commit fails when a written key was changed since
  Serializable = 4,     // and when a key read with get() was changed since
};

// Reads and writes that are committed together. Writes are staged in memory; the transaction's own
// reads see them at once, others after commit().
//
// Read only before it ends: afterwards compaction may drop the versions that its reads look for.
class Txn {
 public:
  Txn(Txn&&) noexcept;
  Txn& operator=(Txn&&) noexcept;
  // An open transaction is rolled back.
  ~Txn();

  // NotFound for an absent, deleted or expired key.
  Result<std::string> get(const ColumnFamilyRef& family, std::string_view key);
  // The same into a buffer that the caller reuses.
  Status get(const ColumnFamilyRef& family, std::string_view key, std::string& value);

  Status put(const ColumnFamilyRef& family, std::string_view key, std::string_view value,
             Duration ttl = {});
  // Stages a write as it is: a deletion has `tombstone` set and no value. `expiry` is wall-clock
  // nanoseconds since the Unix epoch, 0 = never.
  void stage_write(const ColumnFamilyRef& family, std::string_view key, std::string_view value,
                   int64_t expiry = 0, bool tombstone = false, bool spare = false);

  // A scan that is not positioned yet; it sees the writes staged so far. It may outlive the
  // transaction.
  DbIterator range(const ColumnFamilyRef& family, Bound lower, Bound upper,
                   CacheUse cache_use = CacheUse::Fill);

  // Conflict when the isolation level forbids it; nothing is written then.
  Status commit();
  // Succeeds also for a transaction that is finished already.
  Status rollback();

 private:
  friend class Db;
  struct ReadSet;

  Txn(std::shared_ptr<DbCore> db, IsolationLevel isolation);

  // Whether all reads see the state at the beginning.
  bool reads_snapshot() const { return isolation_ >= IsolationLevel::RepeatableRead; }
  // Whether the commit is checked for conflicts.
  bool is_checked() const { return isolation_ >= IsolationLevel::Snapshot; }
  Status find_conflicts();
  Status write();
  void release_snapshot();
  void release();

  std::shared_ptr<DbCore> db_;  // none once moved from
  IsolationLevel isolation_;
  bool finished_ = false;
  bool snapshot_registered_ = false;
  uint32_t snapshot_stripe_ = 0;
  uint64_t snapshot_seq_ = 0;
  std::unique_ptr<StagedWrites> writes_;  // none before the first write
  std::unique_ptr<ReadSet> reads_;        // only at Serializable
};

struct TableStats {
  uint64_t column_families = 0;
  uint64_t tables = 0;
  uint64_t table_bytes = 0;
  uint64_t shared_table_bytes = 0;  // those of `table_bytes` that lie on a shared tier
  uint64_t block_cache_hits = 0;
  uint64_t block_cache_misses = 0;
};

// The tables of one partition in a family.
struct TableInfo {
  std::string partition;
  std::string smallest;             // the first key
  std::optional<std::string> tier;  // none when they lie in the database directory or apart
};

// A table that gave a read other bytes than were written.
struct DamagedTable {
  uint64_t id;
  std::string smallest;  // the first key and the last
  std::string largest;
};

// A handle on an open database. The database closes when the last reference to the handle goes;
// transactions and iterators that are still there keep reading, but can't commit any more.
class Db {
 public:
  static Result<std::shared_ptr<Db>> open(Options options);
  ~Db();
  Db(const Db&) = delete;
  Db& operator=(const Db&) = delete;

  // Flushes everything, stops the workers and releases the directory. A second call does nothing.
  Status close();

  // Creates all of them or reports why not; the handles come back in the order given.
  Result<std::vector<ColumnFamilyRef>> create_column_families(
      std::vector<std::pair<std::string, ColumnFamilyConfig>> families);
  // nullptr when no family has that name.
  ColumnFamilyRef cf_handle(std::string_view name) const;
  std::optional<ColumnFamilyConfig> cf_config(std::string_view name) const;

  Txn begin_txn(IsolationLevel isolation);

  // One read, one write: each is a transaction at ReadCommitted.
  Result<std::string> get(const ColumnFamilyRef& family, std::string_view key);
  Status get(const ColumnFamilyRef& family, std::string_view key, std::string& value);
  Status put(const ColumnFamilyRef& family, std::string_view key, std::string_view value,
             Duration ttl = {});
  Status remove(const ColumnFamilyRef& family, std::string_view key);

  // Waits until every thread sees what the calling thread has committed. A commit stays hidden from
  // others while an earlier one, of anybody, is still on its way to the disk, however long that
  // takes; a snapshot waits for a second only.
  void await_visible_commits() const;

  // The entries of an ingestion must come sorted; see ingestion.h.
  Result<Ingestion> begin_ingestion(const ColumnFamilyRef& family);

  // Writes the family's memtable as a table and waits for every flush of the database that was due
  // before. Fails when the database has: what was not flushed stays in the logs.
  Status flush_column_family(const ColumnFamilyRef& family);
  // Merges every level of the family into the last one.
  Status compact_column_family(const ColumnFamilyRef& family);

  TableStats table_stats() const;
  ColumnFamilyStats column_family_stats(const ColumnFamilyRef& family) const;
  // One entry a partition, sorted by its name.
  std::vector<TableInfo> list_tables(const ColumnFamilyRef& family) const;
  // Every table that lies outside the database directory, family by family.
  std::vector<TieredTable> tiered_tables() const;

  // Those that reads have come across since the database was opened, but for those on shared tiers.
  // A read that failed for another reason may succeed later, and says nothing about its table.
  std::vector<DamagedTable> damaged_tables(const ColumnFamilyRef& family) const;
  // Takes a table out of the family, for a caller who can write anew all that lies between its
  // first and last key: entries are lost, and others that it deleted or replaced can come back.
  // Nothing happens when the table has gone already.
  Status drop_table(const ColumnFamilyRef& family, uint64_t id);

  // Parts (part.h). A partition without tables is NotFound.

  // Moves the partition's tables onto `tier`. Those on a shared tier stay where they are.
  Status publish_part(const ColumnFamilyRef& family, std::string_view partition,
                      std::string_view tier);
  Result<PartManifest> export_part(const ColumnFamilyRef& family, std::string_view partition);
  // Merges all that the family holds in the partition into tables of its own, publishes them and
  // exports them, with no compaction in between. Costs what the partition holds, not the family.
  Result<PartManifest> publish_partition(const ColumnFamilyRef& family,
                                         const PartitionRange& partition, std::string_view tier);

  // Makes the tables of a part readable where they lie on the shared tier `tier`, all or none.
  // Sequences decide between their entries and the family's own.
  Status attach_part_by_ref(const ColumnFamilyRef& family, const PartManifest& manifest,
                            std::string_view tier);
  // The same for the parts of one partition in several of `families`; a crash leaves all or none.
  // False, and nothing changes, when one of `families` holds an entry there, if only a deletion.
  // The caller keeps writers out of the partition.
  Result<bool> mount_partition(std::span<const ColumnFamilyRef> families,
                               const PartitionRange& partition,
                               std::span<const PartManifest> manifests, std::string_view tier);
  // Forgets the partition's tables on shared tiers, published or attached, and returns how many
  // they were; a crash leaves all or none. Their files stay.
  Result<uint64_t> unmount_partition(std::span<const ColumnFamilyRef> families,
                                     const PartitionRange& partition);

 private:
  // References to the core with a count of their own for each stripe of threads: every transaction
  // takes one, and one count for all would be fought over.
  struct alignas(STRIPE_ALIGNMENT) CoreRef {
    std::shared_ptr<DbCore> core;
  };

  explicit Db(std::shared_ptr<DbCore> core);

  const std::shared_ptr<DbCore> core_;
  std::array<CoreRef, STRIPES> transaction_cores_;
};

}  // namespace peladb
