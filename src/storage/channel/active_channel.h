// The records in m_meta by which earlier nodes named the active generation of a segment's channel.
// Nothing writes them any more, but garbage collection spares the generations that they name.
//
// Functions without state; any thread may call them.
#pragma once

#include <optional>
#include <string_view>

#include "storage/database/storage_db.h"
#include "storage/format/channel_ref.h"

namespace korvel::storage::channels {

// `kind` is that of the record's key.
Result<ChannelRef> decode_active_channel_record(std::string_view value, ChannelKind kind);

Result<std::optional<ChannelRef>> read_active_channel(const StorageDb& db,
                                                      const SegmentRef& segment, ChannelKind kind);

}  // namespace korvel::storage::channels
