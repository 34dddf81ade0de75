// A segment ready to be stored: the entries of all its lanes and the descriptor that names them.
// Made when the unsealed documents of a namespace are sealed, and from the lanes of an installed
// bundle; consumed when it is written to the store.
//
// Threads: prepare_base works on the calling thread and the fork-join pool. The result is not
// changed any more.
#pragma once

#include <array>

#include "index/index_segment.h"
#include "storage/format/base_descriptor.h"
#include "storage/format/lane_entry.h"
#include "storage/format/storage_error.h"
#include "storage/lanes/field_bitmaps.h"

namespace korvel::storage {

struct PreparedBase {
  std::array<LaneEntries, BASE_LANES> lanes;  // by BaseLane
  LaneEntries pass_entries;                   // s_pass, which no root covers
  BaseDescriptor descriptor;

  const LaneEntries& lane(BaseLane lane) const { return lanes[static_cast<size_t>(lane)]; }
};

// The same segment gives the same bytes and digests everywhere. `field_bitmaps` hold the fields of
// all its documents.
Result<PreparedBase> prepare_base(const index::IndexSegment& segment,
                                  const FieldBitmaps& field_bitmaps);

}  // namespace korvel::storage
