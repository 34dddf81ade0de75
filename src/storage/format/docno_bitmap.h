// Sets of docnos in the portable form of Roaring bitmaps, the values of f_bit.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include <roaring/roaring.hh>

#include "storage/format/storage_error.h"

namespace korvel::storage {

// Appends the bitmap of `docnos`, which ascend strictly. Writes array and bitmap containers only.
void put_docno_bitmap(std::string& out, std::span<const uint32_t> docnos);

// Also reads run containers.
Result<Roaring> decode_docno_bitmap(std::string_view value);

}  // namespace korvel::storage
