// What the cluster looks like to one of its nodes, for its operator.
//
// A function without state; any thread may call it.
#pragma once

#include <chrono>
#include <span>
#include <string>

#include "korvel/admin/v1/admin_service.pb.h"

namespace korvel::proto {

// Another live node, as its heartbeat record names it.
struct PeerTarget {
  std::string node_id;
  std::string address;
};

// The node's own report and a fresh one of each peer, over connections that last no longer. All
// peers are asked at once; one that doesn't answer within `patience` is listed as unreachable.
admin::v1::ClusterStatsResponse cluster_report(admin::v1::ServerStatsResponse own,
                                               std::span<const PeerTarget> peers,
                                               std::chrono::milliseconds patience);

}  // namespace korvel::proto
