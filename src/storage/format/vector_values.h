// The values of a vector generation: its summary and vectors in v_vec, and the model, directory and
// leaves of its index in v_code.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/digest.h"
#include "storage/format/decode_limits.h"
#include "storage/format/storage_error.h"
#include "vector/ivf/ivf_leaf.h"
#include "vector/kmeans/centroid_model.h"
#include "vector/space/vector_record.h"

namespace korvel::storage {

struct VectorSummary {
  uint32_t dimension = 0;
  vector::VectorMetric metric = vector::VectorMetric::Cosine;
  uint32_t record_count = 0;

  bool operator==(const VectorSummary&) const = default;
};

void put_vector_summary(std::string& out, const VectorSummary& summary);
Result<VectorSummary> decode_vector_summary(std::string_view value,
                                            const DecodeLimits& limits = {});

// One vector. The dimension is that of the summary.
void put_vector_record(std::string& out, const vector::VectorKey& key,
                       std::span<const float> values);
Result<vector::VectorRecord> decode_vector_record(std::string_view value, uint32_t dimension,
                                                  const DecodeLimits& limits = {});

void put_centroid_model(std::string& out, const vector::CentroidModel& model);
Result<vector::CentroidModel> decode_centroid_model(std::string_view value,
                                                    const DecodeLimits& limits = {});

// The leaves that hold vectors, ascending, each with the digest of its value.
struct LeafDirectory {
  uint32_t record_count = 0;  // vectors of the generation
  std::vector<std::pair<uint32_t, base::ContentDigest>> leaves;

  bool operator==(const LeafDirectory&) const = default;
};

void put_leaf_directory(std::string& out, const LeafDirectory& directory);
Result<LeafDirectory> decode_leaf_directory(std::string_view value,
                                            const DecodeLimits& limits = {});

// What each vector takes of its leaf's value.
uint64_t leaf_entry_bytes(uint32_t dimension);
void put_leaf_entries(std::string& out, const vector::IvfLeaf& leaf);
Result<vector::IvfLeaf> decode_leaf_entries(std::string_view value, uint32_t dimension,
                                            const DecodeLimits& limits = {});

}  // namespace korvel::storage
