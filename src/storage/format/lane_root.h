// The digests that make up a segment's identity: one over each base lane, and one over these roots.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "base/digest.h"
#include "base/hash.h"
#include "storage/format/base_descriptor.h"
#include "storage/format/lane_entry.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

base::ContentDigest lane_root(BaseLane lane, const LaneEntries& entries);

// Over all fields of the descriptor but its digest.
base::ContentDigest base_descriptor_digest(const BaseDescriptor& descriptor);

// The digest of a lane that is read back from the store, when its number of entries is known only
// at the end. It differs from the lane's root and is compared only with its like.
//
// Belongs to one thread at a time, like the classes below; all are large, see base::Blake3.
class LaneReadBack {
 public:
  void push(std::string_view key_suffix, std::string_view value);

  uint64_t entry_count() const { return entry_count_; }
  uint64_t value_bytes() const { return value_bytes_; }
  base::ContentDigest finish(BaseLane lane);

 private:
  base::Blake3 entries_;
  uint64_t entry_count_ = 0;
  uint64_t value_bytes_ = 0;
};

// What a read-back of these entries would give.
base::ContentDigest read_back_digest(BaseLane lane, const LaneEntries& entries);

// The root of a lane that passes by entry by entry. It begins with the number of entries, so that
// has to be foretold.
class LaneRootHasher {
 public:
  LaneRootHasher(BaseLane lane, uint64_t predicted_entries);

  void push(std::string_view key_suffix, std::string_view value);

  uint64_t entry_count() const { return entry_count_; }
  // MergeRefused when the number of entries is not the one foretold.
  Result<base::ContentDigest> finish();

 private:
  BaseLane lane_;
  uint64_t predicted_entries_;
  uint64_t entry_count_ = 0;
  base::Blake3 hash_;
};

// Both digests of a lane while it is written.
class StreamedLaneRoot {
 public:
  StreamedLaneRoot(BaseLane lane, uint64_t predicted_entries);

  void push(std::string_view key_suffix, std::string_view value);

  struct Digests {
    base::ContentDigest root;
    base::ContentDigest read_back;
  };
  // Refuses when the number of entries is not the one foretold. Ends the use of the object.
  Result<Digests> finish();

 private:
  BaseLane lane_;
  LaneRootHasher root_;
  LaneReadBack read_back_;
};

}  // namespace korvel::storage
