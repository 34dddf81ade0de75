// A reference to one generation of an index channel: the impact postings or the vectors that a
// segment carries beside its base lanes. A generation is written once under its digest and never
// changes.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/digest.h"

namespace korvel::storage {

// The numbers stand in manifests and bundles.
enum class ChannelKind : uint8_t { Impact = 0, Vector = 1 };

// "Impact", "Vector"
constexpr std::string_view to_string(ChannelKind kind) {
  return kind == ChannelKind::Impact ? "Impact" : "Vector";
}

struct ChannelRef {
  base::ContentDigest digest;
  uint64_t count = 0;  // term entries of an impact generation, records of a vector generation
  uint64_t bytes = 0;  // all values of the generation together
  ChannelKind kind = ChannelKind::Impact;

  bool operator==(const ChannelRef&) const = default;
};

}  // namespace korvel::storage
