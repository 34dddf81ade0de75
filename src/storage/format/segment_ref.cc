/*
 * Writes a segment's identity as text, with both numbers in decimal.
 */
#include "storage/format/segment_ref.h"

#include <fmt/format.h>

namespace korvel::storage {

std::string SegmentRef::to_path_string() const {
  return fmt::format("{}/{}/{}", namespace_name, cluster_key, segment);
}

}  // namespace korvel::storage
