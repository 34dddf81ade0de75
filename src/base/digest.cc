/*
 * Accepts raw bytes as a digest only at the exact length, checked before the copy, and renders
 * both text forms from the same view().
 */
#include "base/digest.h"

#include "base/hex.h"
#include "base/text.h"

namespace korvel::base {

std::optional<ContentDigest> ContentDigest::from_bytes(std::string_view raw) {
  if (raw.size() != SIZE) return std::nullopt;
  ContentDigest digest;
  std::memcpy(digest.bytes.data(), raw.data(), SIZE);
  return digest;
}

std::string ContentDigest::to_hex() const { return hex_string(view()); }

std::string ContentDigest::debug_text() const { return "ContentDigest(" + byte_list(view()) + ")"; }

}  // namespace korvel::base
