// The ceilings that every decoder of stored values checks a count or length against before it
// allocates. Stored bytes also come from peers and from the bucket, so nothing in them is trusted.
#pragma once

#include <cstdint>

namespace korvel::storage {

struct DecodeLimits {
  uint64_t max_manifest_bytes = 64ULL << 20;
  uint64_t max_namespaces = 65'536;
  uint64_t max_segments_per_namespace = 1ULL << 20;
  uint64_t max_object_bytes = 8ULL << 30;   // a segment bundle
  uint64_t max_elements = 1ULL << 24;       // entries of one lane value
  uint64_t max_value_bytes = 256ULL << 20;  // one value of a bundle
  uint64_t max_vector_dimension = 16'384;
  uint64_t max_string_bytes = 65'536;       // a namespace name in a manifest
  uint64_t max_filter_bytes = 32ULL << 20;  // a segment's primary-key or term filter
};

}  // namespace korvel::storage
