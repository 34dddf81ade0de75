// A node's identity: a random UUID, made at its first start and kept in its data directory.
#pragma once

#include <string>

#include "server/common/server_error.h"

namespace korvel::server {

// Reads the file "node-id", or writes it, and the directory, if it is missing.
Result<std::string> node_id(const std::string& data_dir);

}  // namespace korvel::server
