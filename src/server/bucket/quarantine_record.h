// The collector's note, kept in the bucket, that it has found an object unreachable, and when.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "manifest/object_keys.h"

namespace korvel::server {

struct BucketQuarantineRecord {
  uint64_t first_seen_ms = 0;  // by the wall clock
  std::string candidate;       // the object's key

  std::string encode() const;
  // None for a body of one line. A time that is no number reads as 0.
  static std::optional<BucketQuarantineRecord> decode(std::string_view bytes);

  bool operator==(const BucketQuarantineRecord&) const = default;
};

std::string quarantine_record_key(const manifest::BucketRoot& root, std::string_view candidate);

}  // namespace korvel::server
