// The record in m_meta that names a segment's bundle. It is written last when a bundle is published
// or installed, and is the node's evidence that the bundle exists.
//
// Functions without state; any thread may call them.
#pragma once

#include <optional>

#include "base/digest.h"
#include "storage/format/segment_ref.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

class StorageDb;

namespace cas {

Result<std::optional<base::ContentDigest>> read_bundle_mapping(const StorageDb& db,
                                                               const SegmentRef& segment);
Status write_bundle_mapping(StorageDb& db, const SegmentRef& segment,
                            const base::ContentDigest& digest);

}  // namespace cas

}  // namespace korvel::storage
