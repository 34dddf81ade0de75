// The Bloom filter of a segment, over the hashes of its terms or of its primary keys: ten bits a
// hash and seven probes, so that about one absent entry in a hundred looks present.
//
// Threads: immutable once built; any number may ask.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "base/digest.h"

namespace korvel::storage {

// Where an entry's bits lie: probe i looks at position first + i * step, scaled to the filter.
struct FilterHash {
  uint64_t first = 0;
  uint64_t step = 0;

  friend auto operator<=>(const FilterHash&, const FilterHash&) = default;
};

// Maps a hash evenly to 0 up to (excluding) `range`.
constexpr uint64_t scale_hash(uint64_t hash, uint64_t range) {
  return static_cast<uint64_t>((static_cast<unsigned __int128>(hash) * range) >> 64);
}

// BLAKE3 over the domain's and the entry's bytes, which the hashes of both filters are parts of.
base::ContentDigest filter_digest(std::string_view domain, std::string_view entry);

class HashFilter {
 public:
  static constexpr uint8_t PROBES = 7;
  static constexpr uint8_t PROBES_MAX = 32;  // accepted of stored filters

  // Answers no to everything.
  HashFilter() : HashFilter(std::string(8, '\0'), PROBES) {}
  // For `entries` distinct hashes to be inserted. Never larger than what readers accept.
  explicit HashFilter(uint64_t entries);
  // From stored parts, both checked by the caller: at least one byte and one probe.
  HashFilter(std::string bits, uint8_t probe_count)
      : bits_(std::move(bits)), probe_count_(probe_count) {}

  void insert(const FilterHash& hash);
  // False is certain.
  bool may_contain(const FilterHash& hash) const;

  const std::string& bits() const { return bits_; }
  uint8_t probe_count() const { return probe_count_; }

  bool operator==(const HashFilter&) const = default;

 private:
  std::string bits_;
  uint8_t probe_count_;
};

}  // namespace korvel::storage
