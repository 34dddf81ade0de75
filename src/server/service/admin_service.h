// AdminService: the counters and gauges of this node, and of every live node of its cluster. It
// takes no permit, so an overloaded node can still be watched.
#pragma once

#include <memory>

#include "proto/server/services.h"

namespace korvel::server {

class Engine;

// `engine` must outlive the service.
std::shared_ptr<proto::AdminService> make_admin_service(Engine& engine);

}  // namespace korvel::server
