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

std::optional<ContentDigest> ContentDigest::from_hex(std::string_view text) {
  if (text.size() != 2 * SIZE) return std::nullopt;
  const auto raw = parse_hex(text);
  return raw ? from_bytes(*raw) : std::nullopt;
}

std::string ContentDigest::to_hex() const { return hex_string(view()); }

std::string ContentDigest::debug_text() const { return "ContentDigest(" + byte_list(view()) + ")"; }

}  // namespace korvel::base
