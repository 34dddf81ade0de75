/*
 * Builds the names of shared tables and checks names by parsing out their numbers, formatting them
 * again and comparing the result with the input.
 */
#include "peladb/table/object_name.h"

#include <charconv>

#include <fmt/format.h>

namespace peladb {

std::string format_object_name(std::string_view family, uint64_t nonce, uint64_t table_id) {
  return fmt::format("cf-{}/{:016x}-{}", family, nonce, table_id);
}

bool is_object_name_of(std::string_view family, std::string_view name) {
  const std::optional<uint64_t> nonce = nonce_of_object(name);
  if (!nonce) return false;
  uint64_t table_id = 0;
  std::from_chars(name.data() + name.rfind('-') + 1, name.data() + name.size(), table_id);
  // The comparison rejects what the parsing tolerates: a table number of 007 comes back as 7, and
  // uppercase hex digits come back as lowercase. A number that cannot be parsed leaves 0, which
  // does not match the text either.
  return name == format_object_name(family, *nonce, table_id);
}

std::optional<uint64_t> nonce_of_object(std::string_view name) {
  if (const size_t slash = name.rfind('/'); slash != name.npos) name.remove_prefix(slash + 1);
  if (name.starts_with('+')) name.remove_prefix(1);
  uint64_t nonce = 0;
  const char* const end = name.data() + name.size();
  const auto [next, error] = std::from_chars(name.data(), end, nonce, 16);
  // A nonce beyond 64 bits is an error too. The end is tested before `next` is read, since a name
  // may stop right after its digits.
  if (error != std::errc() || next == end || *next != '-') return std::nullopt;
  return nonce;
}

}  // namespace peladb
