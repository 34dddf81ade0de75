// The writer's side of the shared tier: after a seal or a merge it moves the tables of the time
// bucket there, and gets the list of them that the namespace's root hands to the other nodes.
//
// Threads: any, each with the write gate of its namespace.
#pragma once

#include <span>
#include <string_view>

#include "server/bucket/resolved_root.h"
#include "server/common/sealed_segment.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {
class StorageDb;
}

namespace korvel::server {

// The part lists of a namespace whose segments change from `before` to `after`. A time bucket that
// gains a segment is published, one that has none left loses its list, and the others keep theirs.
//
// Who mounts a part trusts it to hold whole segments, and falls back to their bundles. So a time
// bucket gets an empty list unless all of its segments have a bundle and are here with their texts.
storage::Result<PartBuckets> publish_part_buckets(storage::StorageDb& db,
                                                  std::string_view namespace_name,
                                                  std::span<const SealedSegment> before,
                                                  std::span<const SealedSegment> after,
                                                  const PartBuckets& lists_before);

}  // namespace korvel::server
