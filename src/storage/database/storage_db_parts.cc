// What StorageDb does on the shared tier: it publishes, mounts and forgets whole partitions.
#include <algorithm>
#include <cstdio>
#include <limits>
#include <map>
#include <utility>

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/result.h"
#include "base/side_by_side.h"
#include "peladb/part.h"
#include "storage/database/storage_db.h"
#include "storage/format/segment_keys.h"
#include "storage/format/segment_partitions.h"

namespace korvel::storage {
namespace {

using peladb::PartManifest;

// The range runs from the prefix of segment 0 to the end of the prefix of segment UINT64_MAX, so
// it takes in each segment id of this namespace and cluster key, both extremes included. The
// segment in the SegmentRef is only a way to form the two bounds.
peladb::PartitionRange partition_range(std::string_view namespace_name, uint64_t cluster_key) {
  SegmentRef segment{std::string(namespace_name), cluster_key, 0};
  std::string start = keys::segment_prefix(segment);
  segment.segment = std::numeric_limits<uint64_t>::max();
  return {.name = format_partition_name(namespace_name, cluster_key),
          .start = std::move(start),
          .end = keys::segment_prefix_end(segment)};
}

std::vector<peladb::ColumnFamilyRef> data_families(const StorageDb& db) {
  std::vector<peladb::ColumnFamilyRef> families;
  for (const std::string_view name : DATA_CFS) families.push_back(db.data_cf(name));
  return families;
}

// Prints its line before it checks, so a manifest that fails is logged too. A single table without
// an object name is enough to fail, because another node could not find that table.
Status report_published(const PartManifest& manifest) {
  uint64_t entries = 0;
  for (const peladb::PartTable& table : manifest.tables) entries += table.entries;
  fmt::print(stderr, "publish: {} {}: {} tables, {} entries\n", manifest.partition,
             manifest.column_family, manifest.tables.size(), entries);
  if (std::ranges::all_of(manifest.tables,
                          [](const auto& table) { return table.object.has_value(); }))
    return {};
  return std::unexpected(StorageError::CorruptSegment{
      .segment = manifest.partition,
      .lane = "parts",
      .invariant = "published table carries no object name — tier is not shared"});
}

}  // namespace

Result<std::vector<PartManifest>> StorageDb::publish_partition(std::string_view namespace_name,
                                                               uint64_t cluster_key,
                                                               std::string_view tier) {
  const peladb::PartitionRange partition = partition_range(namespace_name, cluster_key);
  // One element for each family, made before the tasks start: each task writes to its own index,
  // so they need no lock, and the result has the order of DATA_CFS whichever task ends first.
  std::vector<PartManifest> manifests(DATA_CFS.size());
  const auto publish = [&](size_t i) -> Status {
    auto manifest = engine_->publish_partition(data_cf(DATA_CFS[i]), partition, tier);
    // A family that holds nothing of the partition is no failure. Its manifest stays empty and is
    // erased below.
    if (!manifest && manifest.error().is_not_found()) return {};
    KORVEL_TRY_ASSIGN(manifests[i], std::move(manifest));
    return {};
  };
  KORVEL_TRY_VOID(
      base::run_side_by_side("korvel-publish", DATA_CFS.size(), DATA_CFS.size(), publish));
  // Must wait until all tasks are done, since it shifts the elements they write to by index. With
  // entries in d_doc and t_stat alone, elements 0 and 3 become 0 and 1.
  std::erase_if(manifests, [](const PartManifest& manifest) { return manifest.tables.empty(); });
  for (const PartManifest& manifest : manifests) KORVEL_TRY_VOID(report_published(manifest));
  return manifests;
}

Result<bool> StorageDb::mount_partition(std::string_view namespace_name, uint64_t cluster_key,
                                        std::span<const PartManifest> manifests,
                                        std::string_view tier) {
  // All names are checked before the engine is called, so a manifest for m_meta, say, is refused
  // while nothing has changed.
  for (const PartManifest& manifest : manifests) {
    if (data_cf(manifest.column_family) != nullptr) continue;
    return std::unexpected(
        StorageError::UnsupportedSetting{.setting = "part manifest cf",
                                         .value = manifest.column_family,
                                         .expected = "one of the data column families"});
  }
  // The engine gets all data families, also those without a manifest, because an entry of the
  // partition in any of them has to prevent the mount.
  KORVEL_TRY(mounted, engine_->mount_partition(data_families(*this),
                                               partition_range(namespace_name, cluster_key),
                                               manifests, tier));
  // Without this wait, another thread that is told of the mount could still look up a key and find
  // nothing.
  await_visible_commits();
  return mounted;
}

Status StorageDb::unmount_partition(std::string_view namespace_name, uint64_t cluster_key) {
  KORVEL_TRY_VOID(engine_->unmount_partition(data_families(*this),
                                             partition_range(namespace_name, cluster_key)));
  return {};
}

Result<std::vector<MountedPartition>> StorageDb::mounted_partitions() const {
  // Gathers the tables of all families under their partition. The map also gives the promised
  // order: by namespace, then by cluster key as a number.
  std::map<std::pair<std::string, uint64_t>, std::vector<std::string>> objects;
  for (peladb::TieredTable& table : engine_->tiered_tables()) {
    if (!table.object) continue;
    // One key tells the partition of the whole table, because tables are cut at partition borders.
    // The length of the encoded name, not of its text, leads to the cluster key behind it.
    KORVEL_TRY(name, keys::decode_ordval(table.smallest));
    base::ByteReader rest(std::string_view(table.smallest).substr(name.key_bytes));
    uint64_t cluster_key = 0;
    if (!rest.read_be64(cluster_key))
      return std::unexpected(StorageError::KeyDecode{"mounted table without a cluster key"});
    objects[{std::move(name.text), cluster_key}].push_back(std::move(*table.object));
  }
  std::vector<MountedPartition> partitions;
  for (auto& [partition, names] : objects) {
    // Makes the result independent of the order in which the engine lists its tables.
    std::ranges::sort(names);
    partitions.push_back({partition.first, partition.second, std::move(names)});
  }
  return partitions;
}

}  // namespace korvel::storage
