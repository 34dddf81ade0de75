// DataService: writing, searching and reading the documents of a namespace, its schema, and the
// node's description of itself.
#pragma once

#include <memory>

#include "proto/server/services.h"

namespace korvel::server {

class Engine;
class ModelHost;

// Both must outlive the service.
std::shared_ptr<proto::DataService> make_data_service(Engine& engine, const ModelHost& models);

}  // namespace korvel::server
