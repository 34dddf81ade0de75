// The objects of a namespace's write-ahead log in the bucket. Each is immutable, is named by its
// writer's epoch and its number in that epoch, and carries whole write calls as tail records.
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "server/bucket/bucket.h"
#include "server/lease/lease_backend.h"

namespace korvel::server {

struct WalObject {
  static constexpr size_t BATCHES_MAX = 65'536;

  uint64_t epoch = 0;
  uint64_t seq = 0;
  std::vector<std::string_view> batches;  // point into the bytes that were decoded
};

std::string encode_wal_object(uint64_t epoch, uint64_t seq, std::span<const std::string> batches);
Result<WalObject> decode_wal_object(std::string_view bytes);

struct WalKey {
  std::string key;
  uint64_t epoch;
  uint64_t seq;
};

// In order of epoch and number. Objects with a name of another form are none of the log's. `step`
// goes into the message of a failure.
Result<std::vector<WalKey>> list_wal(const Bucket& bucket, const std::string& name,
                                     std::string_view step);

// For whoever takes over from `lease`: returns one more than the highest number among the objects
// of its epoch, 0 if it has none. What the lease's own fence shuts out is removed, for the next
// lease remembers only the fence that this function returns.
Result<uint64_t> close_wal(const Bucket& bucket, const std::string& name, const LeaseRecord& lease);

// Removes the objects of all epochs up to `epoch`, whatever they hold.
Status remove_wal_through(const Bucket& bucket, const std::string& name, uint64_t epoch);

// Whether the object is one that the fence shuts out.
inline bool came_late(const WalKey& key, const Fence& fence) {
  return key.epoch == fence.epoch && key.seq >= fence.seq;
}

}  // namespace korvel::server
