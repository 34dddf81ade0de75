// How the client commands reach a running node.
#pragma once

#include <expected>
#include <string>

#include "cli/error_chain.h"
#include "proto/client/data_client.h"
#include "proto/client/namespace_client.h"

namespace korvel::cli {

// Both return once the connection to `server`, a URL, is up, and take responses of up to 32 MiB.
std::expected<proto::DataServiceClient, ErrorChain> connect_data_service(const std::string& server);
std::expected<proto::NamespaceServiceClient, ErrorChain> connect_namespace_service(
    const std::string& server);

}  // namespace korvel::cli
