// The records in m_meta that say how much of a segment this node holds: the descriptor, written
// last, which makes its base complete; the marker of a segment whose text stays in the bucket; and
// the region manifests that list it.
//
// Functions without state; any thread may call them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "storage/database/storage_db.h"
#include "storage/format/base_descriptor.h"
#include "storage/format/segment_record.h"
#include "storage/format/segment_ref.h"
#include "storage/format/text_index.h"

namespace korvel::storage::writer {

// None: the slot is empty, or its segment was not written completely.
Result<std::optional<BaseDescriptor>> read_base_descriptor(const StorageDb& db,
                                                           const SegmentRef& segment);
// To be called when everything else of the segment is durable.
Status write_base_descriptor(StorageDb& db, const SegmentRef& segment,
                             const BaseDescriptor& descriptor);

// The marker is part of the segment's cached base: both make every reader that is opened afterwards
// look at it again.
Status write_text_elided_marker(StorageDb& db, const SegmentRef& segment);
Status remove_text_elided_marker(StorageDb& db, const SegmentRef& segment);
Result<bool> read_text_elided_marker(const StorageDb& db, const SegmentRef& segment);
// What the marker's value says.
bool is_text_elided(std::string_view marker);

// Where the texts of a text-elided segment lie in its text object; it stands in s_pass. An
// installation writes it with the lanes: this is for a segment that is there already.
Status write_text_object_index(StorageDb& db, const SlotLock& slot, const TextIndex& index);

// Whether a manifest of this node, of the present or of the older form, lists a segment that the
// filter takes. A manifest that can't be read is an error, for it might. The older form gives
// records with nothing but the slot.
using ListedFilter = base::FunctionRef<bool(const SegmentRecord&)>;
Result<bool> any_listed(const StorageDb& db, ListedFilter is_wanted);
Result<bool> slot_in_region_manifests(const StorageDb& db, const SegmentRef& segment);

struct MetaRecord {
  std::string key;
  std::string value;

  bool operator==(const MetaRecord&) const = default;
};
// All records in m_meta whose keys begin with `prefix`, in key order.
Result<std::vector<MetaRecord>> scan_meta_prefix(const StorageDb& db, std::string_view prefix);

}  // namespace korvel::storage::writer

namespace korvel::storage::textobj {

Result<std::optional<TextIndex>> read_text_object_index(const StorageDb& db,
                                                        const SegmentRef& segment,
                                                        const DecodeLimits& limits = {});

}  // namespace korvel::storage::textobj
