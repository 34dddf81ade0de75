// NamespaceService: each method is one call of the node state under one permit.
#pragma once

#include <memory>

#include "proto/server/services.h"

namespace korvel::server {

class Engine;

// `engine` must outlive the service.
std::shared_ptr<proto::NamespaceService> make_namespace_service(Engine& engine);

}  // namespace korvel::server
