/*
 * Decides from a node's options whether it may change namespaces, and words the refusal if it may
 * not.
 */
#include "server/state/writer_role.h"

#include <optional>

#include "server/bucket/cas_state.h"
#include "server/common/bucket_errors.h"

namespace korvel::server {

bool is_writer_node(const EngineOptions& options) {
  return options.bucket ? options.roles.has(Roles::WRITER) : !options.lacks_its_bucket;
}

Status check_writer_role(const EngineOptions& options, const CasState* cas,
                         const std::string& namespace_name) {
  if (is_writer_node(options)) return {};
  if (cas == nullptr) return std::unexpected(ServerError::BucketMissing{});
  // A failed read counts as no lease: the refusal then names no holder instead of reporting the
  // read error.
  const std::optional<LeaseRecord> lease =
      cas->leases().read(namespace_name).value_or(std::nullopt);
  return not_writer(namespace_name, lease && lease->names_writer() ? lease->holder : "");
}

}  // namespace korvel::server
