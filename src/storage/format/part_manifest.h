// The bytes in which a namespace's root carries the description of a published part from the node
// that sealed it to those that mount it. Integers are little-endian and 64 bits wide.
//
// Functions without state; any thread may call them.
#pragma once

#include <string>
#include <string_view>

#include "peladb/part.h"
#include "storage/format/storage_error.h"

namespace korvel::storage::part_manifest {

// Checks no limit. The partition's name is not stored.
std::string encode(const peladb::PartManifest& manifest);

// The digests are carried, not checked.
Result<peladb::PartManifest> decode(std::string_view bytes);

}  // namespace korvel::storage::part_manifest
