// Which segments are this node's to keep, by the members that it knew at one moment.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/digest.h"
#include "coordinator/placement.h"

namespace korvel::server {

struct PlacementView {
  std::vector<std::string> nodes{};  // their ids, this node's among them
  std::string self_id{};
  uint64_t replication = 0;

  // Otherwise every member keeps everything.
  bool divides_segments() const { return replication != 0 && nodes.size() > replication; }

  bool is_placed_here(const base::ContentDigest& base_digest) const {
    return coordinator::placement::holds(base_digest, self_id, nodes, replication);
  }
};

}  // namespace korvel::server
