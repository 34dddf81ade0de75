/*
 * Finds where a key's namespace and cluster key end, and names the partition they belong to.
 * prefix_len() only scans for the boundary and has a length for any bytes, while partition_name()
 * decodes the same part and gives no name if that fails or the cluster key is incomplete.
 */
#include "storage/format/segment_partitions.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/hex.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage {
namespace {

bool is_plain(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '.' ||
         c == '_' || c == '-';
}

}  // namespace

std::string format_partition_name(std::string_view namespace_name, uint64_t cluster_key) {
  // "=" is not a plain character, so a name in hexadecimal can't equal that of a plain namespace.
  const bool plain = !namespace_name.empty() && std::ranges::all_of(namespace_name, is_plain);
  return plain ? fmt::format("{}-{:016x}", namespace_name, cluster_key)
               : fmt::format("={}-{:016x}", base::hex_string(namespace_name), cluster_key);
}

size_t KorvaPartitioner::prefix_len(std::string_view key) const {
  size_t at = key.find('\0');
  while (at != std::string_view::npos && at + 1 < key.size()) {
    const char next = key[at + 1];
    if (next == '\0') return std::min(key.size(), at + 2 + sizeof(uint64_t));
    // An escaped zero is stepped over with its 0xFF. In a 00 FF b 00 00 the scan goes from 1 to 4,
    // which gives 4 + 2 + 8 = 14.
    at = key.find('\0', at + (next == '\xFF' ? 2 : 1));
  }
  return key.size();
}

std::optional<std::string> KorvaPartitioner::partition_name(std::string_view key) const {
  const auto decoded = keys::decode_ordval(key);
  if (!decoded || key.size() - decoded->key_bytes < sizeof(uint64_t)) return std::nullopt;
  return format_partition_name(decoded->text, base::load_be64(key.data() + decoded->key_bytes));
}

}  // namespace korvel::storage
