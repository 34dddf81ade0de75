// Which nodes stand for a segment, by rendezvous hashing: a node's score depends on its identity
// and the segment's digest alone, so that all nodes derive the same order from the same list of
// live nodes, and a node that joins or leaves moves only its own share. Any thread may call.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/digest.h"

namespace korvel::coordinator::placement {

uint64_t score(std::string_view node, const base::ContentDigest& key);

// Positions in `nodes`, the best first.
std::vector<size_t> rank(const base::ContentDigest& key, std::span<const std::string> nodes);

// Whether `node` is among the first `replication` of rank(). With a replication of 0 every node
// holds everything, and so does a node that is missing from the list.
bool holds(const base::ContentDigest& key, std::string_view node,
           std::span<const std::string> nodes, uint64_t replication);

}  // namespace korvel::coordinator::placement
