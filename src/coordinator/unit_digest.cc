/*
 * Renders the name of a unit, telling a sealed segment from the tail.
 */
#include "coordinator/unit_digest.h"

#include "base/text.h"

namespace korvel::coordinator {

std::string UnitDigest::debug_text() const {
  return segment ? "Sealed(" + base::byte_list(segment->view()) + ")" : "Tail";
}

}  // namespace korvel::coordinator
