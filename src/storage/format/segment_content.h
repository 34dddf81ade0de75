// The digest over what a segment's documents say, whatever the index made of them. Segments of
// format version 1 are named by it.
#pragma once

#include "base/digest.h"
#include "index/index_segment.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

// Covers the analyzer version of the segment and its documents in docno order.
Result<base::ContentDigest> segment_content_digest(const index::IndexSegment& segment);

}  // namespace korvel::storage
