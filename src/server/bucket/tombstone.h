// What a deleted namespace leaves in the bucket. It stays when the name is used again; a namespace
// is deleted while it has a tombstone and no root. Any thread may call.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "server/bucket/bucket.h"

namespace korvel::server {

struct Tombstone {
  uint64_t incarnation = 0;  // the writer epoch under which the namespace was deleted
  uint64_t deleted_at_ms = 0;

  std::string encode() const;
  // Bytes of any other form count as no tombstone.
  static std::optional<Tombstone> decode(std::string_view bytes);

  bool operator==(const Tombstone&) const = default;
};

Result<std::optional<Tombstone>> read_tombstone(const Bucket& bucket, const std::string& name);

// Never replaces the tombstone of a later epoch, however long the caller has been held up.
Status write_tombstone(const Bucket& bucket, const std::string& name, const Tombstone& tombstone);

}  // namespace korvel::server
