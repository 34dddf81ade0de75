#include "vector/flat_index.h"

namespace korvel::vector {

std::expected<FlatVectorIndex, VectorError> FlatVectorIndex::create(VectorSet records,
                                                                    VectorMetric metric) {
  if (records.dimension() == 0) return std::unexpected(VectorError::zero_dimension());
  records.sort();
  return FlatVectorIndex(std::move(records), metric);
}

}  // namespace korvel::vector
