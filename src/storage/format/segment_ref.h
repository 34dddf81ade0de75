// The identity of one stored segment. Every key of the segment starts with it, and caches,
// manifests and messages name the segment by it.
#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace korvel::storage {

struct SegmentRef {
  std::string namespace_name;
  uint64_t cluster_key = 0;
  uint64_t segment = 0;  // the slot: the leading bytes of the digest that names the content

  // "docs/31/7"
  std::string to_path_string() const;

  // By namespace bytes, then cluster key, then slot: the order of the segments' keys.
  friend std::strong_ordering operator<=>(const SegmentRef& a, const SegmentRef& b) {
    if (const int order = std::string_view(a.namespace_name).compare(b.namespace_name);
        order != 0) {
      return order <=> 0;
    }
    if (const auto order = a.cluster_key <=> b.cluster_key; order != 0) return order;
    return a.segment <=> b.segment;
  }
  friend bool operator==(const SegmentRef&, const SegmentRef&) = default;
};

}  // namespace korvel::storage

template <>
struct std::hash<korvel::storage::SegmentRef> {
  size_t operator()(const korvel::storage::SegmentRef& ref) const noexcept {
    // Slots are parts of digests, but the two numbers of small test data are not: mix them.
    uint64_t mixed = (ref.segment ^ (ref.cluster_key * 0x9E3779B97F4A7C15)) * 0xBF58476D1CE4E5B9;
    mixed ^= mixed >> 32;
    return std::hash<std::string>{}(ref.namespace_name) ^ mixed;
  }
};
