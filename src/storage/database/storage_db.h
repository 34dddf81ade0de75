// The storage layer's handle on the engine: twelve column families in the node's data directory,
// the caches of segment readers, and what concerns the database as a whole. Everything that reads
// or writes a lane or a metadata record goes through the families of a StorageDb.
//
// Threads: any number at once. The node opens one at start-up and shares it until it stops.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "peladb/db.h"
#include "storage/database/lane_cache.h"
#include "storage/database/segment_base_cache.h"
#include "storage/database/shared_tier.h"
#include "storage/database/slot_table.h"
#include "storage/format/segment_ref.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

class DedupStates;

// The families that hold segments. Their keys begin with the segment's prefix (segment_keys.h) and
// their tables are cut into one partition for each namespace and cluster key.
inline constexpr std::array<std::string_view, 10> DATA_CFS = {
    "d_doc", "t_post", "t_pos", "t_stat", "s_struct",
    "v_vec", "v_code", "t_imp", "f_bit",  "s_pass"};

struct ColumnFamilies {
  peladb::ColumnFamilyRef d_doc;     // stored documents
  peladb::ColumnFamilyRef t_post;    // dictionary and posting frames
  peladb::ColumnFamilyRef t_pos;     // positions
  peladb::ColumnFamilyRef t_stat;    // segment summary, document frequencies
  peladb::ColumnFamilyRef s_struct;  // structure instances of each document
  peladb::ColumnFamilyRef v_vec;     // vectors
  peladb::ColumnFamilyRef v_code;    // vector codes, centroid models, leaf directories
  peladb::ColumnFamilyRef t_imp;     // impact postings
  peladb::ColumnFamilyRef f_bit;     // bitmaps of field values
  peladb::ColumnFamilyRef s_pass;    // what a segment's readers load first
  peladb::ColumnFamilyRef m_meta;    // metadata records; every commit is synced
  peladb::ColumnFamilyRef w_tail;    // journal of documents that are in no segment yet; synced too
};

struct StorageDbOptions {
  std::string directory;
  // The settings of those names; without a value the engine's default holds. The last two affect
  // only families that are created by this open.
  std::optional<uint64_t> max_open_readers{};
  std::optional<uint64_t> max_open_reader_bytes{};
  std::optional<uint64_t> block_cache_mb{};
  std::optional<std::string> compression{};
  std::optional<uint64_t> data_block_kib{};
  // A database that has tables there does not open without it.
  std::optional<SharedTierSetting> shared_tier{};
};

struct DiskUsage {
  uint64_t table_bytes = 0;          // without those on the shared tier
  uint64_t compaction_debt_max = 0;  // of the family that has most
};

class StorageDb {
 public:
  static Result<std::shared_ptr<StorageDb>> open(const StorageDbOptions& options);
  ~StorageDb();
  StorageDb(const StorageDb&) = delete;
  StorageDb& operator=(const StorageDb&) = delete;

  peladb::Db& engine() const { return *engine_; }
  const ColumnFamilies& cf() const { return families_; }
  // One of DATA_CFS by its exact name; nullptr for every other.
  peladb::ColumnFamilyRef data_cf(std::string_view name) const;

  // The newest value of one key, the calling thread's own commits included; none when it is absent.
  Result<std::optional<std::string>> read(const peladb::ColumnFamilyRef& family,
                                          std::string_view key) const;
  // The same into a buffer that the caller reuses; false when the key is absent.
  Result<bool> read(const peladb::ColumnFamilyRef& family, std::string_view key,
                    std::string& value) const;
  // A commit of one key.
  Status write(const peladb::ColumnFamilyRef& family, std::string_view key, std::string_view value);
  Status remove(const peladb::ColumnFamilyRef& family, std::string_view key);

  // Waits until every thread sees what the calling thread has committed. A commit stays hidden from
  // others while an earlier one, of anybody, is still on its way to the disk.
  void await_visible_commits() const;

  // Readers pin slots, so it is there for who only reads the database.
  SlotTable& slots() const { return slots_; }

  SegmentBaseCache& base_cache() { return base_cache_; }
  LaneCache& lane_cache() { return lane_cache_; }
  // For whoever has removed a segment, installed one where another may have been, or changed a
  // marker that is cached. Readers opened afterwards see what the calling thread has committed.
  void evict_segment(const SegmentRef& segment);

  // Rewrites the tail's journal without the documents that a seal has moved into a segment.
  Status compact_tail();
  Status flush_and_compact_data();

  DiskUsage disk_usage() const;

  // The shared tier, one partition of all data families at a time; manifests are in peladb/part.h.
  // The caller keeps writers out of the partition.

  // Moves all that the partition holds onto the tier. One manifest for each family that holds
  // anything, in the order of DATA_CFS.
  Result<std::vector<peladb::PartManifest>> publish_partition(std::string_view namespace_name,
                                                              uint64_t cluster_key,
                                                              std::string_view tier);
  // Makes what a node has published readable: all of it or, after an error or a crash, none. False,
  // and nothing changes, when a family holds an entry of the partition, if only a deletion.
  Result<bool> mount_partition(std::string_view namespace_name, uint64_t cluster_key,
                               std::span<const peladb::PartManifest> manifests,
                               std::string_view tier);
  // Forgets the partition's tables on the shared tier, all or none, and deletes nothing there. Its
  // other entries stay, and so does what is cached of its segments: see evict_segment().
  Status unmount_partition(std::string_view namespace_name, uint64_t cluster_key);
  // In the order of their keys.
  Result<std::vector<MountedPartition>> mounted_partitions() const;

  // What mutation_dedup.h keeps in memory.
  DedupStates& dedup_states() { return *dedup_states_; }
  // Held by commit_meta_batch(): one checkpoint at a time. Taken before the locks of dedup states.
  std::mutex& checkpoint_mutex() { return checkpoint_mutex_; }
  // The last checkpoint of each region that commit_meta_batch() has stored, guarded by that mutex.
  // What is missing must be read.
  struct Checkpoint {
    uint64_t generation;
    uint64_t applied_index;
  };
  std::map<uint64_t, Checkpoint>& checkpoints() { return checkpoints_; }
  // What drop_damaged_tables() keeps: its lock, and how many it has dropped.
  std::mutex& repair_mutex() { return repair_mutex_; }
  std::atomic<uint64_t>& dropped_tables() { return dropped_tables_; }

 private:
  StorageDb(std::shared_ptr<peladb::Db> engine, ColumnFamilies families);

  Status flush_and_compact(const peladb::ColumnFamilyRef& family);

  const std::shared_ptr<peladb::Db> engine_;
  const ColumnFamilies families_;
  mutable SlotTable slots_;
  LaneCache lane_cache_;
  SegmentBaseCache base_cache_;  // its bases point into the lane cache
  const std::unique_ptr<DedupStates> dedup_states_;
  std::mutex checkpoint_mutex_;
  std::map<uint64_t, Checkpoint> checkpoints_;
  std::mutex repair_mutex_;
  std::atomic<uint64_t> dropped_tables_ = 0;
};

}  // namespace korvel::storage
