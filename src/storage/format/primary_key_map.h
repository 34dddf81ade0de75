// Finds the documents of a segment that carry a primary key, the value of their field "doc_id",
// with at most one read: a filter that the segment's base holds, and buckets of key hashes with
// their docnos in s_pass.
//
// Only hashes are compared, so callers check the key of the documents they get.
//
// Threads: immutable once built; any number may ask.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "storage/format/decode_limits.h"
#include "storage/format/hash_filter.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

struct PrimaryKeyEntry {
  uint64_t key_hash = 0;
  uint32_t docno = 0;

  friend auto operator<=>(const PrimaryKeyEntry&, const PrimaryKeyEntry&) = default;
};

uint64_t primary_key_hash(std::string_view key);

struct PrimaryKeyFilter {
  HashFilter filter;
  uint32_t key_count = 0;
  uint32_t bucket_count = 1;

  bool may_contain(uint64_t key_hash) const;
  // The bucket that lists the key's documents, if any does.
  uint32_t bucket_of(uint64_t key_hash) const {
    return static_cast<uint32_t>(scale_hash(key_hash, bucket_count));
  }

  bool operator==(const PrimaryKeyFilter&) const = default;
};

class PrimaryKeyMap {
 public:
  // Entries in any order; exact repetitions are dropped.
  static PrimaryKeyMap build(std::vector<PrimaryKeyEntry> entries);

  const PrimaryKeyFilter& filter() const { return filter_; }
  // Ascending; most buckets of a small segment are empty.
  std::span<const PrimaryKeyEntry> bucket(uint32_t bucket) const {
    return std::span(entries_).subspan(starts_[bucket], starts_[bucket + 1] - starts_[bucket]);
  }

 private:
  PrimaryKeyFilter filter_;
  std::vector<PrimaryKeyEntry> entries_;  // ascending, so those of a bucket lie together
  std::vector<size_t> starts_;            // of each bucket, and the end
};

// The documents that a bucket lists for the key, ascending.
std::vector<uint32_t> docnos_of_key(std::span<const PrimaryKeyEntry> bucket, uint64_t key_hash);

void put_primary_key_filter(std::string& out, const PrimaryKeyFilter& filter);
Result<PrimaryKeyFilter> decode_primary_key_filter(std::string_view value,
                                                   const DecodeLimits& limits = {});

void put_primary_key_bucket(std::string& out, std::span<const PrimaryKeyEntry> entries);
Result<std::vector<PrimaryKeyEntry>> decode_primary_key_bucket(std::string_view value,
                                                               const DecodeLimits& limits = {});

}  // namespace korvel::storage
