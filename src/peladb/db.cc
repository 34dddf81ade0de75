/*
 * Implements the public handle as a thin layer over the shared core: most calls pass on to the
 * core or to a family, and single reads and writes go without a transaction object. A write
 * reserves a sequence, goes to the log and memtable through the core, and is then published for
 * readers. The listings walk over the tables that a filter picks. Removing a table is the one
 * change here that takes several steps, and their order decides what a crash leaves.
 */
#include "peladb/db.h"

#include <algorithm>
#include <utility>

#include "base/result.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/part.h"
#include "peladb/part_locks.h"
#include "peladb/table/block_cache.h"

namespace peladb {

namespace {

// A commit of one write, without the ceremony of a transaction.
Status write_one(DbCore& db, ColumnFamily& family, WriteRecord record) {
  KORVEL_TRY_VOID(check_commit_size(record.key.size() + record.value.size(), 1));
  // Waits before a sequence is reserved: a reserved one that isn't published yet holds back the
  // visibility of all later commits, so nothing slow but the write itself should come after it.
  KORVEL_TRY_VOID(family.wait_for_room());
  ReservedSequences sequences(db.sequences, 1);
  record.sequence = sequences.first();
  const FamilyWrites writes{&family, {&record, 1}};
  KORVEL_TRY_VOID(db.write({&writes, 1}));
  // Published only after the write has succeeded, so that no reader gets a sequence whose record
  // isn't there. The number is then noted for await_visible_commits().
  sequences.publish();
  db.open_number.record_commit(record.sequence);
  return {};
}

}  // namespace

Result<std::shared_ptr<Db>> Db::open(Options options) {
  KORVEL_TRY(core, DbCore::open(std::move(options)));
  // The constructor is private, which rules out std::make_shared.
  return std::shared_ptr<Db>(new Db(std::move(core)));
}

Db::Db(std::shared_ptr<DbCore> core) : core_(std::move(core)) {
  for (CoreRef& reference : transaction_cores_) {
    // The deleter frees nothing; it only holds a copy of `core_`. That gives every stripe a
    // reference count of its own, while the core lives until the last of these counts and `core_`
    // itself are gone.
    reference.core = std::shared_ptr<DbCore>(core_.get(), [keep = core_](DbCore*) {});
  }
}

// Closes the core but need not free it: open transactions hold references through
// `transaction_cores_` and can outlive the handle.
Db::~Db() { core_->close(); }

Status Db::close() {
  core_->close();
  return {};
}

Result<std::vector<ColumnFamilyRef>> Db::create_column_families(
    std::vector<std::pair<std::string, ColumnFamilyConfig>> families) {
  return core_->create_families(std::move(families));
}

ColumnFamilyRef Db::cf_handle(std::string_view name) const { return core_->find_family(name); }

std::optional<ColumnFamilyConfig> Db::cf_config(std::string_view name) const {
  const ColumnFamilyRef family = core_->find_family(name);
  if (family == nullptr) return std::nullopt;
  return family->config();
}

Txn Db::begin_txn(IsolationLevel isolation) {
  return Txn(transaction_cores_[thread_stripe()].core, isolation);
}

Result<std::string> Db::get(const ColumnFamilyRef& family, std::string_view key) {
  std::string value;
  KORVEL_TRY_VOID(get(family, key, value));
  return value;
}

Status Db::get(const ColumnFamilyRef& family, std::string_view key, std::string& value) {
  // The state comes before the sequence. No snapshot is registered for this read, so with the
  // sequence first, a compaction in between could drop the very version it asks for. Holding the
  // reference keeps the state alive during the read.
  const CfStateRef state = family->state();
  return family->get(*state, key, core_->read_sequence(), value);
}

Status Db::put(const ColumnFamilyRef& family, std::string_view key, std::string_view value,
               Duration ttl) {
  return write_one(*core_, *family, {.key = key, .value = value, .expiry = expiry_after(ttl)});
}

Status Db::remove(const ColumnFamilyRef& family, std::string_view key) {
  // Deleting is a write like any other: the tombstone gets its own sequence and hides older
  // versions. The key isn't looked up first, so removing an absent one succeeds as well.
  return write_one(*core_, *family, {.key = key, .value = {}, .tombstone = true});
}

void Db::await_visible_commits() const { core_->sequences.await(core_->open_number.last_commit()); }

Status Db::flush_column_family(const ColumnFamilyRef& family) {
  return core_->flush_family(*family);
}

TableStats Db::table_stats() const {
  TableStats stats;
  for (const ColumnFamilyRef& family : core_->all_families()) {
    ++stats.column_families;
    for (const TableRef& table : family->tables_where([](const TableMeta&) { return true; })) {
      ++stats.tables;
      stats.table_bytes += table->meta().size_bytes();
      if (table->meta().object) stats.shared_table_bytes += table->meta().size_bytes();
    }
  }
  stats.block_cache_hits = core_->shared->block_cache->hits();
  stats.block_cache_misses = core_->shared->block_cache->misses();
  return stats;
}

ColumnFamilyStats Db::column_family_stats(const ColumnFamilyRef& family) const {
  return family->stats();
}

std::vector<TableInfo> Db::list_tables(const ColumnFamilyRef& family) const {
  std::vector<TableInfo> tables;
  // The summaries are a temporary of this loop, so their strings can be moved out.
  for (PartitionSummary& partition : family->partitions()) {
    tables.push_back(
        {std::move(partition.partition), std::move(partition.smallest), std::move(partition.tier)});
  }
  std::ranges::sort(tables, {}, &TableInfo::partition);
  return tables;
}

std::vector<TieredTable> Db::tiered_tables() const {
  const auto is_tiered = [](const TableMeta& meta) { return meta.tier.has_value(); };
  std::vector<TieredTable> tables;
  for (const ColumnFamilyRef& family : core_->all_families()) {
    for (const TableRef& table : family->tables_where(is_tiered)) {
      const TableMeta& meta = table->meta();
      // The filter has made sure that `tier` has a value.
      tables.push_back({family->name(), meta.smallest, *meta.tier, meta.object});
    }
  }
  return tables;
}

std::vector<DamagedTable> Db::damaged_tables(const ColumnFamilyRef& family) const {
  std::vector<DamagedTable> damaged;
  // A table with an `object` lies on a shared tier and is left out.
  const auto is_ours = [](const TableMeta& meta) { return !meta.object; };
  for (const TableRef& table : family->tables_where(is_ours)) {
    if (!table->is_damaged()) continue;
    damaged.push_back({table->id(), table->meta().smallest, table->meta().largest});
  }
  return damaged;
}

Status Db::drop_table(const ColumnFamilyRef& family, uint64_t id) {
  KORVEL_TRY(open, core_->begin_change());
  // Looks the table up through the lock helper, so that it is chosen under the lock, and `range`
  // keeps that lock until the return. An empty result means that the table went earlier, which
  // counts as success.
  const auto [range, tables] = lock_publication_range(*family, [&] {
    return family->tables_where([&](const auto& meta) { return meta.id == id; });
  });
  if (tables.empty()) return {};
  family->remove_tables(tables);
  KORVEL_TRY_VOID(core_->persist_manifest());
  core_->update_compaction(family);
  // Comes last, when the MANIFEST no longer names the tables: were their files to go sooner, a
  // crash could leave a MANIFEST that lists missing ones. If persisting fails, the function has
  // returned before this line.
  for (const TableRef& table : tables) table->mark_obsolete();
  return {};
}

}  // namespace peladb
