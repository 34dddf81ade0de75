// ModelService: the node's local models, for other nodes and any client. It touches nothing of the
// node's state and takes no permit.
#pragma once

#include <memory>

#include "proto/server/services.h"
#include "server/service/model_host.h"

namespace korvel::server {

// `host` must outlive the service.
std::shared_ptr<proto::ModelService> make_model_service(const ModelHost& host);

}  // namespace korvel::server
