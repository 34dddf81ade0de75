// What a node answers to other nodes, whatever its roles.
#pragma once

#include <memory>

#include "proto/server/services.h"

namespace korvel::server {

class BundleServer;
class Engine;

// Both outlive it.
std::shared_ptr<proto::QueryExecService> make_query_exec_service(Engine& engine,
                                                                 BundleServer& bundles);

}  // namespace korvel::server
