// With --shared-tier the database has a second place for tables, which all nodes of a deployment
// see: the folder "parts" of their bucket. The writer publishes sealed time buckets there
// (part_publication.h), and the others read them in place (part_mounts.h).
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "server/common/engine_options.h"
#include "server/common/server_error.h"
#include "storage/database/shared_tier.h"
#include "storage/format/segment_ref.h"

namespace korvel::server {

inline constexpr std::string_view SHARED_TIER_NAME = "cas";

// Tables are published and mounted by partition: all of one namespace and cluster key.
inline bool lies_in(const storage::SegmentRef& slot, std::string_view namespace_name,
                    uint64_t cluster_key) {
  return slot.cluster_key == cluster_key && slot.namespace_name == namespace_name;
}

// None without the flag. Creates the folder in a directory bucket; for an S3 bucket it reads the
// environment, and no message shows the secret.
Result<std::optional<storage::SharedTierSetting>> setup_shared_tier(const EngineOptions& options);

}  // namespace korvel::server
