/*
 * Checks the names in order and refuses the whole list at the first unknown one; an empty list
 * passes, and duplicates and order are kept.
 */
#include "server/common/roles.h"

#include <utility>

#include "base/text.h"

namespace korvel::server {

std::expected<Roles, std::string> Roles::parse(std::vector<std::string> names) {
  for (const std::string& name : names) {
    if (name != QUERY && name != WRITER && name != INDEXER && name != MODEL) {
      return std::unexpected("unknown role " + base::quoted(name) +
                             " (valid: query, writer, indexer, model)");
    }
  }
  return Roles{std::move(names)};
}

}  // namespace korvel::server
