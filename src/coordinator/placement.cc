#include "coordinator/placement.h"

#include <algorithm>
#include <numeric>

#include "base/bytes.h"
#include "base/hash.h"

namespace korvel::coordinator::placement {
namespace {

struct Standing {
  Standing(std::string_view node, const base::ContentDigest& key)
      : points(score(node, key)), node(node) {}

  bool ranks_before(const Standing& other) const {
    return points != other.points ? points > other.points : node < other.node;
  }

  uint64_t points;
  std::string_view node;
};

}  // namespace

uint64_t score(std::string_view node, const base::ContentDigest& key) {
  base::Blake3 hasher;
  hasher.update(node);
  hasher.update(key.view());
  return base::load_be64(hasher.finish().view().data());
}

std::vector<size_t> rank(const base::ContentDigest& key, std::span<const std::string> nodes) {
  std::vector<Standing> standings;
  standings.reserve(nodes.size());
  for (const std::string& node : nodes) standings.emplace_back(node, key);
  std::vector<size_t> positions(nodes.size());
  std::iota(positions.begin(), positions.end(), 0);
  std::ranges::stable_sort(
      positions, [&](size_t a, size_t b) { return standings[a].ranks_before(standings[b]); });
  return positions;
}

bool holds(const base::ContentDigest& key, std::string_view node,
           std::span<const std::string> nodes, uint64_t replication) {
  if (replication == 0 || replication >= nodes.size()) return true;
  if (std::ranges::find(nodes, node) == nodes.end()) return true;
  const Standing own(node, key);
  const auto better = std::ranges::count_if(
      nodes, [&](const std::string& other) { return Standing(other, key).ranks_before(own); });
  return static_cast<uint64_t>(better) < replication;
}

}  // namespace korvel::coordinator::placement
