// The index of a large segment's vectors: a partition around trained centroids, each vector in the
// leaf of the nearest one with two compressed codes of its place there. Built when a segment is
// sealed, and put together again from its parts when a stored copy is verified; searches go through
// IvfProber (ivf_probe.h), which needs neither all leaves nor all vectors in memory.
//
// Threads: immutable once built; any number may read it.
#pragma once

#include <cstdint>
#include <expected>
#include <utility>
#include <vector>

#include "vector/ivf/ivf_leaf.h"
#include "vector/kmeans/centroid_model.h"
#include "vector/space/vector_error.h"
#include "vector/space/vector_record.h"

namespace korvel::vector {

// How many leaves the index of a segment gets; 0 for a segment that is searched without one.
uint64_t leaf_count_for(uint64_t vectors, uint64_t min_vectors);

class IvfIndex {
 public:
  // `nlist` is the most leaves it may have, at least 1.
  static std::expected<IvfIndex, VectorError> build(VectorSet records, VectorMetric metric,
                                                    uint64_t nlist, uint64_t seed,
                                                    const KmeansConfig& config = {});
  // Refuses parts that do not belong together.
  static std::expected<IvfIndex, VectorError> from_parts(CentroidModel model, VectorSet records,
                                                         std::vector<IvfLeaf> leaves);

  const CentroidModel& model() const { return model_; }
  const VectorSet& records() const { return records_; }  // ordered by key
  const std::vector<IvfLeaf>& leaves() const { return leaves_; }

 private:
  IvfIndex(CentroidModel model, VectorSet records, std::vector<IvfLeaf> leaves)
      : model_(std::move(model)), records_(std::move(records)), leaves_(std::move(leaves)) {}

  CentroidModel model_;
  VectorSet records_;
  std::vector<IvfLeaf> leaves_;
};

}  // namespace korvel::vector
