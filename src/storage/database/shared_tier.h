// The tier that all nodes of a deployment share: a node publishes the tables of a sealed partition
// there, and the others read them in place. What StorageDb takes and returns for it.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "peladb/common/options.h"

namespace korvel::storage {

// Partitions whose name begins with `prefix` move to the tier by themselves at that age.
struct PlacementRule {
  std::string prefix;
  peladb::Duration age;
};

struct SharedTierSetting {
  std::string name;
  // A directory, or with `object_store` a key prefix in its bucket, without "/" at the end.
  std::string prefix;
  std::optional<peladb::S3TierSettings> object_store{};
  peladb::Duration move_interval = std::chrono::seconds(30);  // at which the rules are applied
  std::vector<PlacementRule> placement_rules{};               // for families yet to be created
  bool shared = true;
};

// A partition of which the database reads tables from the shared tier, its own or another node's.
struct MountedPartition {
  std::string namespace_name;
  uint64_t cluster_key = 0;
  std::vector<std::string> objects;  // as PartTable::object names them; sorted

  friend bool operator==(const MountedPartition&, const MountedPartition&) = default;
};

}  // namespace korvel::storage
