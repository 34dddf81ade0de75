// Bundles don't carry s_pass. An installation derives it from the base lanes, with the bytes that
// the seal wrote from its index in memory.
//
// Threads: a function without state; it works on the fork-join pool.
#pragma once

#include <cstdint>

#include "storage/format/lane_entry.h"
#include "storage/format/storage_error.h"

namespace korvel::storage::cas {

// From s_struct, d_doc and t_post of a segment of that format version. Without the text index.
Result<LaneEntries> derive_pass_lane(const LaneEntries& structures, const LaneEntries& documents,
                                     const LaneEntries& postings, uint32_t format_version);

}  // namespace korvel::storage::cas
