// How a merge numbers the documents of its output, and how many it takes.
#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "index/document_order.h"
#include "storage/format/decode_limits.h"

namespace korvel::storage {

// A larger segment could be written, but never loaded.
inline constexpr uint64_t MERGED_DOCS_MAX = DecodeLimits().max_elements;

// Ascending by identity. Documents of equal identity all stay, in the order of the inputs.
struct IdentityOrder {};

// Documents that share terms get nearby docnos.
struct BpOrder {
  index::BpParams params;
};

struct SuppliedOrder {
  // Entry i is the document that gets docno i, by its rank in identity order.
  std::vector<uint32_t> permutation;
};

using MergeOrder = std::variant<IdentityOrder, BpOrder, SuppliedOrder>;

}  // namespace korvel::storage
