// The structure instances of one document as s_struct stores them.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "index/structure_index.h"
#include "storage/format/decode_limits.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

void put_structures(std::string& out, std::span<const index::StructureSpan> spans);
// How long that value would be.
uint64_t structure_bytes(const index::StructureList& spans);

Result<std::vector<index::StructureSpan>> decode_structures(std::string_view value,
                                                            const DecodeLimits& limits = {});

// Cuts the value down to that of the same list without the sentences at its end, which can be
// nearly all of it. A damaged value stays as it is.
void cut_last_sentences(std::string& value);

// For callers that never look at labels: leaves them empty. Reuses the memory of `out`, whose
// contents are unspecified after an error.
Status decode_structures_unlabelled(std::string_view value, std::vector<index::StructureSpan>& out);

}  // namespace korvel::storage
