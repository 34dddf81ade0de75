/*
 * Starts several nodes on one directory bucket and brings them to a state in which a test can rely
 * on them. The constructor restarts the first node until its health report counts all of them.
 * After the writes, `spread` restarts the others one at a time and waits for each to serve. Both
 * throw when the wait runs out.
 */
#include "cluster.h"

#include <ranges>
#include <stdexcept>

namespace korvel::tests {

Cluster::Cluster(size_t size, NodeConfig config) {
  config.bucket_url = "file://" + bucket_.path();
  config.settings.emplace("node.heartbeat_interval_ms", "300000");
  // Started before the role is added to the flags, which limits only the nodes after it.
  nodes_.emplace_back(config);
  config.flags.insert(config.flags.end(), {"--roles", "query"});
  while (nodes_.size() < size) nodes_.emplace_back(config);
  // Only a start makes a node list the others anew.
  const bool knows_all = eventually([&] {
    writer().restart();
    return must(writer().client().health()).live_nodes() == size;
  });
  if (!knows_all) throw std::runtime_error("the nodes don't find each other");
}

void Cluster::spread() {
  for (Node& node : nodes_ | std::views::drop(1)) {
    node.restart();
    if (!eventually([&] { return must(node.client().is_serving()); })) {
      throw std::runtime_error("a node doesn't fetch its share:\n" + node.err());
    }
  }
}

}  // namespace korvel::tests
