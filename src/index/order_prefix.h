// For sorting many terms: comparing numbers settles most comparisons without a look at the texts.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "base/bytes.h"

namespace korvel::index {

// The first bytes of a term as a number that orders like them.
inline uint64_t order_prefix(std::string_view term) {
  char bytes[8] = {};
  std::copy_n(term.data(), std::min(term.size(), sizeof(bytes)), bytes);
  return base::load_be64(bytes);
}

}  // namespace korvel::index
