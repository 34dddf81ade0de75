/*
 * Marks the record that each leaf entry names, and stops at the first entry that is out of range,
 * has another key than its record or names a record already marked. A count at the end finds out
 * whether some record was never named.
 */
#include "vector/ivf/leaf_claims.h"

namespace korvel::vector {
namespace {

std::unexpected<VectorError> corrupt(const char* reason) {
  return std::unexpected(VectorError::corrupt_index(reason));
}

}  // namespace

std::expected<void, VectorError> LeafClaims::claim(const IvfLeaf& leaf,
                                                   base::FunctionRef<VectorKey(size_t)> key_of) {
  for (const IvfLeafEntry& entry : leaf.entries) {
    if (entry.record_index >= claimed_.size())
      return corrupt("leaf entry points outside the record set");
    if (entry.key != key_of(entry.record_index))
      return corrupt("leaf entry identity disagrees with its record");
    if (claimed_[entry.record_index]) return corrupt("record is assigned to more than one leaf");
    claimed_[entry.record_index] = true;
    ++claims_;
  }
  return {};
}

std::expected<void, VectorError> LeafClaims::finish() const {
  // Each counted claim marked a different record, so equal numbers mean that none was left out.
  if (claims_ != claimed_.size()) return corrupt("record is not assigned to any leaf");
  return {};
}

}  // namespace korvel::vector
