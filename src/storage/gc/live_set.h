// What local garbage collection must not touch: the slots and channel generations that this node's
// manifests name.
//
// Threads: one at a time.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <string_view>
#include <vector>

#include "base/digest.h"
#include "storage/database/quarantine.h"
#include "storage/database/segment_markers.h"
#include "storage/database/storage_db.h"

namespace korvel::storage::gc {

// The region that a manifest's key names, in either version.
Result<uint64_t> parse_region_key(std::string_view key);

class LiveSet {
 public:
  // Empty but for `also_live` until refresh().
  LiveSet(const StorageDb& db, std::span<const SegmentRef> also_live)
      : db_(db), also_live_(also_live.begin(), also_live.end()) {}

  // Reads the manifests again; decodes them only when one has changed.
  Status refresh();

  bool contains(const LocalQuarantineCandidate& candidate) const;

 private:
  // By slot, the generations that are named.
  using Listed = std::map<SegmentRef, std::set<base::ContentDigest>>;
  using Manifests = std::vector<writer::MetaRecord>;

  static Result<Listed> decode(const Manifests& current, const Manifests& legacy);
  Status add_active_channels(Listed& listed) const;

  const StorageDb& db_;
  const std::set<SegmentRef> also_live_;
  Manifests current_;
  Manifests legacy_;
  Listed listed_;
};

}  // namespace korvel::storage::gc
