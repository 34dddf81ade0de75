// `korva serve` processes on one directory bucket, for a test or a benchmark. Their heartbeats
// outlast it: a node stays live to the others however busy the machine is, also when it is killed.
//
// Threads: as for a Node.
#pragma once

#include <cstddef>
#include <deque>

#include "node.h"

namespace korvel::tests {

class Cluster {
 public:
  // Only the first node writes, so no other takes its leases. Returns when it knows of all.
  Cluster(size_t size, NodeConfig config);

  // Restarts the others, so that they see all that has been written, and waits until each holds its
  // share of the segments.
  void spread();

  std::deque<Node>& nodes() { return nodes_; }
  Node& writer() { return nodes_.front(); }

 private:
  base::TempDir bucket_;
  std::deque<Node> nodes_;
};

}  // namespace korvel::tests
