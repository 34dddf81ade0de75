/*
 * Picks the smallest form that can hold a segment's identities: a first identity alone, that plus
 * 32-bit offsets, or the full list.
 */
#include "storage/read/packed_identities.h"

#include <algorithm>
#include <limits>

namespace korvel::storage {

PackedIdentities::PackedIdentities(std::span<const index::DocVersionId> identities) {
  if (identities.empty()) return;
  const auto [first, last] = std::ranges::minmax(identities);
  // The largest offset has to fit in 32 bits, and one region id has to serve for all documents.
  if (first.region_id != last.region_id ||
      last.log_position - first.log_position > std::numeric_limits<uint32_t>::max()) {
    whole_.assign(identities.begin(), identities.end());
    return;
  }
  first_ = first;
  const auto offset_of = [&](const index::DocVersionId& identity) {
    return static_cast<uint32_t>(identity.log_position - first.log_position);
  };
  uint32_t docno = 0;
  // Positions 5, 6, 7 have offsets 0, 1, 2, equal to their docnos, so nothing more is stored.
  if (std::ranges::all_of(identities, [&](const auto& id) { return offset_of(id) == docno++; })) {
    return;
  }
  offsets_.reserve(identities.size());
  for (const index::DocVersionId& identity : identities) offsets_.push_back(offset_of(identity));
}

}  // namespace korvel::storage
