// The taking side of parts (part.h): tables that lie on a shared tier become a family's own to
// read, and are forgotten again. A manifest comes from outside, so nothing of it is trusted before
// it is compared with the files.

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "base/clock.h"
#include "base/result.h"
#include "base/side_by_side.h"
#include "base/text.h"
#include "peladb/db.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/part.h"
#include "peladb/part_locks.h"
#include "peladb/table/object_name.h"
#include "peladb/table/table_reader.h"
#include "peladb/tier/local_tier.h"

namespace peladb {

namespace {

constexpr size_t COMPARISONS_AT_ONCE = 16;  // most of one is waiting for the tier

// No database gets that far by itself, and half of all sequences are left for what comes later.
constexpr uint64_t ATTACHED_SEQUENCE_MAX = UINT64_MAX / 2;

// Tables that join or leave one family.
struct FamilyTables {
  ColumnFamilyRef family;
  TableList tables;
};

template <typename... Arguments>
std::unexpected<DbError> refusal(fmt::format_string<Arguments...> format,
                                 Arguments&&... arguments) {
  return std::unexpected(
      DbError::invalid_args(fmt::format(format, std::forward<Arguments>(arguments)...)));
}

Status check_tier_is_shared(const DbCore& db, std::string_view name) {
  const Tier* const tier = db.shared->tiers->find(name);
  if (tier != nullptr && tier->shared) return {};
  return refusal(
      "attach_part_by_ref: tier {} is not declared shared (TierDef::shared) on this database",
      name);
}

Status check_manifest(const ColumnFamily& family, const PartManifest& manifest) {
  if (manifest.tables.empty()) return refusal("empty part manifest");
  for (const PartTable& table : manifest.tables) {
    if (!table.object) {
      return refusal(
          "attach_part_by_ref: table id {} carries no object name — the part was not published "
          "onto a shared tier",
          table.id);
    }
    if (!is_object_name_of(family.name(), *table.object)) {
      return refusal("attach_part_by_ref: {} is no object name of column family {}",
                     korvel::base::quoted(*table.object), family.name());
    }
    if (table.max_seq > ATTACHED_SEQUENCE_MAX) {
      return refusal("attach_part_by_ref: object {} has sequence {}, the highest allowed is {}",
                     *table.object, table.max_seq, ATTACHED_SEQUENCE_MAX);
    }
  }
  return {};
}

// Handles for the tables of a part, which belong to no level yet. Nothing is read.
Result<FamilyTables> tables_of_part(DbCore& db, const ColumnFamilyRef& family,
                                    const PartManifest& manifest, std::string_view tier) {
  KORVEL_TRY_VOID(check_manifest(*family, manifest));
  KORVEL_TRY(scheme, family->partition_scheme());
  FamilyTables part{family, {}};
  for (const PartTable& table : manifest.tables) {
    part.tables.push_back(
        family->make_table({.created_at = static_cast<uint64_t>(korvel::base::wall_clock_ns()),
                            .smallest = table.smallest,
                            .largest = table.largest,
                            .partition = scheme.partition_name(table.smallest),
                            .tier = std::string(tier),
                            .object = table.object,
                            .id = db.take_table_id(),
                            .entries = table.entries,
                            .max_seq = table.max_seq,
                            .klog_bytes = table.klog_bytes,
                            .vlog_bytes = table.vlog_bytes}));
    part.tables.back()->remember_digest(table.digest);
  }
  return part;
}

Status compare_with_files(const Table& table) {
  const TableMeta& meta = table.meta();
  const std::string value_log_file = value_log_path(table.klog_path());
  // A file that is still open from an earlier attempt may have been deleted since.
  for (const std::string& path : {table.klog_path(), value_log_file}) table.storage().evict(path);
  KORVEL_TRY(reader, table.reader());  // which stays open: the first reads come soon
  if (reader->entry_count() != meta.entries || reader->max_sequence() != meta.max_seq ||
      reader->first_key() != meta.smallest || reader->last_key() != meta.largest) {
    return refusal(
        "attach_part_by_ref: object {} disagrees with the part manifest (entries {} vs {}, max_seq "
        "{} vs {}) — wrong or stale manifest",
        *meta.object, reader->entry_count(), meta.entries, reader->max_sequence(), meta.max_seq);
  }
  if (meta.vlog_bytes == 0) return {};
  // A reader would miss its value log only at the first long value.
  KORVEL_TRY(value_log, table.storage().open(value_log_file));
  KORVEL_TRY(length, value_log->len());
  if (length >= meta.vlog_bytes) return {};
  return refusal("attach_part_by_ref: the value log of object {} has {} bytes, not {}",
                 *meta.object, length, meta.vlog_bytes);
}

// Reads the tier, so not while a key range is held: compactions would wait for it.
Status compare_with_files(std::span<const FamilyTables> parts) {
  TableList tables;
  for (const FamilyTables& part : parts) {
    tables.insert(tables.end(), part.tables.begin(), part.tables.end());
  }
  return korvel::base::run_side_by_side("pela-attach", tables.size(), COMPARISONS_AT_ONCE,
                                        [&](size_t i) { return compare_with_files(*tables[i]); });
}

// Changes every family, for one MANIFEST to record. The caller holds the key ranges.
Status change_together(DbCore& db, std::span<const FamilyTables> changes,
                       void (ColumnFamily::*change)(const TableList&)) {
  {
    const auto together = db.hold_manifest();
    for (const FamilyTables& each : changes) std::invoke(change, *each.family, each.tables);
  }
  KORVEL_TRY_VOID(db.persist_manifest());
  for (const FamilyTables& each : changes) db.update_compaction(each.family);
  return {};
}

// For tables that were compared with their files. The caller holds the key ranges.
Status attach(DbCore& db, std::span<const FamilyTables> parts) {
  uint64_t max_seq = 0;
  for (const FamilyTables& part : parts) {
    for (const TableRef& table : part.tables) max_seq = std::max(max_seq, table->meta().max_seq);
  }
  // Whatever is written from here on is newer than the tables.
  db.sequences.advance(max_seq);
  db.open_number.record_commit(max_seq);
  return change_together(db, parts, &ColumnFamily::attach_tables);
}

std::vector<KeyRangeGuard> lock_partition(std::span<const ColumnFamilyRef> families,
                                          const PartitionRange& partition) {
  std::vector<ColumnFamilyRef> ordered(families.begin(), families.end());
  std::ranges::sort(ordered, {}, &ColumnFamily::name);
  std::vector<KeyRangeGuard> ranges;
  for (const ColumnFamilyRef& family : ordered) {
    ranges.push_back(lock_ahead_of_compaction(*family, {partition.start, partition.end}));
  }
  return ranges;
}

// The sequences of what is there would be compared with those of another database.
Result<bool> any_holds_entry_in(std::span<const ColumnFamilyRef> families,
                                const PartitionRange& partition) {
  for (const ColumnFamilyRef& family : families) {
    KORVEL_TRY(holds_entry, family->holds_entry_in(partition.start, partition.end));
    if (holds_entry) return true;
  }
  return false;
}

bool lies_within(const TableMeta& meta, const PartitionRange& partition,
                 const ColumnFamily& family) {
  const KeyOrder order(*family.comparator());
  return !order.less(meta.smallest, partition.start) && order.less(meta.largest, partition.end);
}

Result<FamilyTables> tables_of_partition(DbCore& db, std::span<const ColumnFamilyRef> families,
                                         const PartitionRange& partition,
                                         const PartManifest& manifest, std::string_view tier) {
  const auto family = std::ranges::find(families, manifest.column_family, &ColumnFamily::name);
  if (family == families.end()) {
    return refusal("mount_partition: column family {} is not among those to mount into",
                   korvel::base::quoted(manifest.column_family));
  }
  KORVEL_TRY(part, tables_of_part(db, *family, manifest, tier));
  for (const TableRef& table : part.tables) {
    if (lies_within(table->meta(), partition, **family)) continue;
    return refusal("mount_partition: object {} holds keys outside partition {}",
                   *table->meta().object, partition.name);
  }
  return part;
}

}  // namespace

Status Db::attach_part_by_ref(const ColumnFamilyRef& family, const PartManifest& manifest,
                              std::string_view tier) {
  KORVEL_TRY(open, core_->begin_change());
  KORVEL_TRY_VOID(check_tier_is_shared(*core_, tier));
  KORVEL_TRY(part, tables_of_part(*core_, family, manifest, tier));
  KORVEL_TRY_VOID(compare_with_files({&part, 1}));
  const KeyRangeGuard everything = lock_ahead_of_compaction(*family, {});
  return attach(*core_, {&part, 1});
}

Result<bool> Db::mount_partition(std::span<const ColumnFamilyRef> families,
                                 const PartitionRange& partition,
                                 std::span<const PartManifest> manifests, std::string_view tier) {
  KORVEL_TRY(open, core_->begin_change());
  KORVEL_TRY_VOID(check_tier_is_shared(*core_, tier));
  std::vector<FamilyTables> parts;
  for (const PartManifest& manifest : manifests) {
    KORVEL_TRY(part, tables_of_partition(*core_, families, partition, manifest, tier));
    parts.push_back(std::move(part));
  }
  KORVEL_TRY(is_taken, any_holds_entry_in(families, partition));
  if (is_taken) return false;
  KORVEL_TRY_VOID(compare_with_files(parts));
  const auto ranges = lock_partition(families, partition);
  KORVEL_TRY(was_taken, any_holds_entry_in(families, partition));  // by another mount meanwhile
  if (was_taken) return false;
  KORVEL_TRY_VOID(attach(*core_, parts));
  return true;
}

Result<uint64_t> Db::unmount_partition(std::span<const ColumnFamilyRef> families,
                                       const PartitionRange& partition) {
  KORVEL_TRY(open, core_->begin_change());
  const auto ranges = lock_partition(families, partition);
  std::vector<FamilyTables> mounted;
  for (const ColumnFamilyRef& family : families) {
    TableList tables = family->tables_where([&](const TableMeta& meta) {
      return meta.object && lies_within(meta, partition, *family);
    });
    if (!tables.empty()) mounted.push_back({family, std::move(tables)});
  }
  if (mounted.empty()) return 0;
  KORVEL_TRY_VOID(change_together(*core_, mounted, &ColumnFamily::remove_tables));
  uint64_t count = 0;
  for (const FamilyTables& each : mounted) {
    for (const TableRef& table : each.tables) table->mark_obsolete();
    count += each.tables.size();
  }
  return count;
}

}  // namespace peladb
