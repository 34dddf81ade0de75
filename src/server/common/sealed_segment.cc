#include "server/common/sealed_segment.h"

#include <fmt/core.h>

#include "base/text.h"

namespace korvel::server {

std::string debug_text(const storage::SegmentRef& segment) {
  return fmt::format("SegmentRef {{ namespace: {}, cluster_key: {}, segment: {} }}",
                     base::quoted(segment.namespace_name), segment.cluster_key, segment.segment);
}

}  // namespace korvel::server
