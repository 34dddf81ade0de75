/*
 * Stores a quarantine note as the time on one line and the object's key after it, under a key
 * derived from the candidate.
 */
#include "server/bucket/quarantine_record.h"

#include <fmt/core.h>

#include "base/hash.h"
#include "base/number_text.h"
#include "base/utf8.h"

namespace korvel::server {

std::string BucketQuarantineRecord::encode() const {
  return fmt::format("{}\n{}", first_seen_ms, candidate);
}

std::optional<BucketQuarantineRecord> BucketQuarantineRecord::decode(std::string_view bytes) {
  // Only the first newline divides, so a candidate that has newlines itself comes back whole.
  const size_t line_end = bytes.find('\n');
  if (line_end == std::string_view::npos) return std::nullopt;
  return BucketQuarantineRecord{base::parse_u64(bytes.substr(0, line_end)).value_or(0),
                                base::to_valid_utf8(bytes.substr(line_end + 1))};
}

std::string quarantine_record_key(const manifest::BucketRoot& root, std::string_view candidate) {
  // Hashing gives the same candidate the same record again, under a name of fixed length and
  // without slashes.
  return manifest::object_keys::quarantine_prefix(root) + base::blake3(candidate).to_hex();
}

}  // namespace korvel::server
