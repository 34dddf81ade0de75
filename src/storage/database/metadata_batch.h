// What a checkpoint changes in a region's metadata, committed as one: after a crash either all of
// it is there or nothing. The only way by which region manifests are written.
//
// Threads: any. Dedup writes to the namespaces that a batch names wait for it.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "storage/database/region_manifest.h"
#include "storage/database/storage_db.h"
#include "storage/format/dedup_state.h"

namespace korvel::storage {

// By namespace.
using DedupChanges = std::map<std::string, DedupChange, std::less<>>;

struct MetaBatch {
  DedupChanges dedup{};
  // By namespace; 0 removes the record.
  std::map<std::string, uint64_t> ttl_ms{};
  // Lose their dedup state, schema and time to live, also what this batch puts there. The
  // analyzer's record stays. Their deletion is recorded (namespace_records.h).
  std::vector<std::string> dropped_namespaces{};
  // The new manifest of a region. Its checkpoint must lie after the stored one's, and its dedup
  // root be what the batch leaves behind.
  std::optional<std::pair<uint64_t, RegionManifest>> manifest{};
  // Stores the manifest with that root, whichever it names. Others can't get in between then.
  bool fill_in_dedup_root = false;
};

// After an error nothing is stored. DedupRootMismatch means that others wrote since the manifest's
// root was computed: build the batch afresh and try again.
Status commit_meta_batch(StorageDb& db, const MetaBatch& batch);

namespace region_manifest {

// The dedup root that a manifest with these namespaces must bind when `changes` are committed with
// it.
Result<base::ContentDigest> dedup_root_digest(StorageDb& db, const RegionManifest& manifest,
                                              const DedupChanges& changes = {});

}  // namespace region_manifest

}  // namespace korvel::storage
