/*
 * Moves a partition's tables onto a tier and describes them in a manifest. The plain move takes
 * the tables that bear the partition's name as they are, while publish_partition() first flushes
 * and compacts, so that the entries of the key range lie in such tables. Both hold a key range
 * lock from the choice of the tables until the move is done. Copies are written first, then the
 * family is switched over and the MANIFEST persisted, and only then are the old tables marked
 * obsolete.
 */
#include "peladb/part_publication.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include <fmt/format.h>

#include "base/result.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/compaction_job.h"
#include "peladb/db.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/part.h"
#include "peladb/part_locks.h"
#include "peladb/table/object_name.h"
#include "peladb/table/table_files.h"
#include "peladb/tier/local_tier.h"

namespace peladb {

namespace {

Result<const Tier*> find_tier(const DbCore& db, std::string_view name) {
  const Tier* const tier = db.shared->tiers->find(name);
  if (tier != nullptr) return tier;
  return std::unexpected(DbError::invalid_args(fmt::format("unknown tier {}", name)));
}

Status check_not_closing(const DbCore& db) {
  if (db.shared->closing.load()) return std::unexpected(DbError::busy("database is closing"));
  return {};
}

bool has_file(TierStorage& storage, const std::string& path) {
  const auto file = storage.open(path);
  // len() returns a Result, so this asks whether the length can be read, not whether it is above
  // zero: an empty file counts as present.
  const bool exists = file && (*file)->len();
  storage.evict(path);
  return exists;
}

// The handle that a table will have on `tier`.
TableRef table_on_tier(DbCore& db, const ColumnFamily& family, TableMeta meta, const Tier& tier) {
  meta.tier = tier.name;
  meta.object.reset();
  if (tier.shared) {
    // The nonce and the id keep names apart where several databases write to one tier: family
    // d_doc, nonce 0xab and id 7 give cf-d_doc/00000000000000ab-7.
    meta.object = format_object_name(family.name(), *db.shared->instance_nonce, meta.id);
  } else if (has_file(*tier.storage, family.table_path(meta))) {
    // It has been there before, and the last reader of that time will delete the files.
    meta.id = db.take_table_id();
  }
  return family.make_table(std::move(meta));
}

using Copies = std::map<TableRef, TableRef>;  // by the table that was copied

// After an error `copies` holds all that were begun.
Status copy_tables(DbCore& db, const ColumnFamily& family, const TableList& tables,
                   const Tier& tier, Copies& copies) {
  for (const TableRef& table : tables) {
    const TableMeta& meta = table->meta();
    if (meta.tier == tier.name || db.shared->tiers->resolve(meta.tier).shared) continue;
    // Asked before each copy, so a database that is closing waits for the copy under way but not
    // for the rest.
    KORVEL_TRY_VOID(check_not_closing(db));
    const TableRef& copy = copies[table] = table_on_tier(db, family, meta, tier);
    KORVEL_TRY_VOID(copy_table_to_tier(*table, *copy));
  }
  return {};
}

// The caller holds the key range of the tables.
Status move_tables(DbCore& db, ColumnFamily& family, const TableList& tables, const Tier& tier) {
  Copies copies;
  if (Status copied = copy_tables(db, family, tables, tier, copies); !copied) {
    // Every further attempt would leave more of them.
    for (const auto& [table, copy] : copies) copy->mark_obsolete();
    return copied;
  }
  if (copies.empty()) return {};
  // Readers switch to the copies here. If the MANIFEST then cannot be persisted, neither side is
  // marked obsolete, because the one on disk may still name the old tables.
  family.replace_tables(copies);
  KORVEL_TRY_VOID(db.persist_manifest());
  for (const auto& [table, copy] : copies) table->mark_obsolete();
  return {};
}

// The handles keep the files from being deleted while they are read.
Result<PartManifest> describe_part(const ColumnFamily& family, std::string_view partition) {
  TableList tables = family.partition_tables(partition);
  if (tables.empty()) return std::unexpected(DbError::not_found());
  // A fixed order, so that two manifests of the same tables list them alike; the id decides
  // between equal first keys.
  std::ranges::sort(tables, {}, [](const TableRef& table) {
    return std::tie(table->meta().smallest, table->meta().id);
  });
  PartManifest manifest{.column_family = family.name(),
                        .partition = std::string(partition),
                        .tier = tables.front()->meta().tier.value_or(""),
                        .tables = {}};
  for (const TableRef& table : tables) {
    const TableMeta& meta = table->meta();
    KORVEL_TRY(digest, table_content_digest(*table));
    // One table elsewhere empties the field for good: cas, cas, cold gives "cas" and then "", and
    // a later cas differs from "" again. Each table still carries its own tier.
    if (meta.tier != manifest.tier) manifest.tier.clear();
    manifest.tables.push_back({.smallest = meta.smallest,
                               .largest = meta.largest,
                               .tier = meta.tier,
                               .object = meta.object,
                               .id = meta.id,
                               .max_seq = meta.max_seq,
                               .entries = meta.entries,
                               .klog_bytes = meta.klog_bytes,
                               .vlog_bytes = meta.vlog_bytes,
                               .digest = digest});
  }
  manifest.digest = part_manifest_digest(manifest.tables);
  return manifest;
}

// The inputs of a job that brings all of a partition's entries into the level `target`. A table
// that cannot be read counts as one: the job then tells why.
TableList partition_inputs(const ColumnFamily& family, const PartitionRange& partition,
                           uint32_t target) {
  const auto has_entry = [&](const TableRef& table) {
    return table->holds_entry_in(partition.start, partition.end, Table::End::Excluded)
        .value_or(true);
  };
  TableList inputs;
  for (uint32_t level = 0; level < target; ++level) {
    std::ranges::copy_if(family.own_tables(level), std::back_inserter(inputs), has_entry);
  }
  // The target's tables are added here only to measure the span; collect_overlapping() puts them
  // into the inputs, so that none is listed twice. Neighbours can join as well: for partition b, a
  // level 0 table from a1 to c1 stretches the span to a1..c1, and target tables of a and c that
  // overlap it become inputs.
  TableList spanned = inputs;
  std::ranges::copy_if(family.own_tables(target), std::back_inserter(spanned), has_entry);
  if (spanned.empty()) return spanned;
  const auto [low, high] = table_key_span(spanned, *family.comparator());
  family.collect_overlapping(target, low, high, inputs);
  return inputs;
}

// Leaves all of the partition's entries in tables that bear its name, and their range locked.
Result<KeyRangeGuard> compact_partition(DbCore& db, ColumnFamily& family,
                                        const PartitionRange& partition) {
  uint32_t target = 0;
  TableList inputs;
  // The callback runs more than once and overwrites target and inputs each time, so the job below
  // gets what the last call found with the range held.
  LockedTables locked = lock_publication_range(family, [&] {
    target = std::max<uint32_t>(family.bottom_level(), 1);
    inputs = partition_inputs(family, partition, target);
    TableList tables = family.partition_tables(partition.name);  // foreign ones too
    tables.insert(tables.end(), inputs.begin(), inputs.end());
    return tables;
  });
  CompactionJob job = CompactionJob::explicit_job(family, target, std::move(inputs));
  job.treat_target_as_bottom();
  KORVEL_TRY_VOID(job.run(db));
  return std::move(locked.range);
}

}  // namespace

// Neither flushes nor compacts: entries in memory or in tables of another name stay where they
// are, and not_found means that no table bears the name.
Status publish_part(DbCore& db, ColumnFamily& family, std::string_view partition,
                    std::string_view tier) {
  KORVEL_TRY(open, db.begin_change());
  KORVEL_TRY(target, find_tier(db, tier));
  const LockedTables locked =
      lock_publication_range(family, [&] { return family.partition_tables(partition); });
  if (locked.tables.empty()) return std::unexpected(DbError::not_found());
  return move_tables(db, family, locked.tables, *target);
}

Status Db::publish_part(const ColumnFamilyRef& family, std::string_view partition,
                        std::string_view tier) {
  return peladb::publish_part(*core_, *family, partition, tier);
}

Result<PartManifest> Db::export_part(const ColumnFamilyRef& family, std::string_view partition) {
  // Only the latch is checked. begin_change() would turn away a read-only database, which may
  // export all the same.
  KORVEL_TRY_VOID(core_->shared->latch->check());
  return describe_part(*family, partition);
}

Result<PartManifest> Db::publish_partition(const ColumnFamilyRef& family,
                                           const PartitionRange& partition, std::string_view tier) {
  KORVEL_TRY(open, core_->begin_change());
  KORVEL_TRY(target, find_tier(*core_, tier));
  // Compaction sees tables only, so entries in memory have to be written out first.
  KORVEL_TRY_VOID(flush_column_family(family));
  KORVEL_TRY_VOID(check_not_closing(*core_));  // or the flush may have been turned away
  KORVEL_TRY(holds_entry, family->holds_entry_in(partition.start, partition.end));
  if (!holds_entry) return std::unexpected(DbError::not_found());
  KORVEL_TRY(range, compact_partition(*core_, *family, partition));
  core_->update_compaction(family);
  // `range` is held until the return, so no compaction replaces these tables between the move and
  // their description.
  KORVEL_TRY_VOID(move_tables(*core_, *family, family->partition_tables(partition.name), *target));
  return describe_part(*family, partition.name);
}

}  // namespace peladb
