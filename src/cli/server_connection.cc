/*
 * Opens a client for either service through one template, which adds the server's address to a
 * connection error and then sets the size limit for responses.
 */
#include "cli/server_connection.h"

#include "base/result.h"

namespace korvel::cli {
namespace {

constexpr size_t RESPONSE_BYTES_MAX = size_t{32} << 20;

template <typename Client>
std::expected<Client, ErrorChain> connect(const std::string& server) {
  KORVEL_TRY(client, with_context(Client::connect(server), "connecting to {}", server));
  // The limit of 33,554,432 bytes is set on the finished connection.
  return client.max_decoding_message_size(RESPONSE_BYTES_MAX);
}

}  // namespace

std::expected<proto::DataServiceClient, ErrorChain> connect_data_service(
    const std::string& server) {
  return connect<proto::DataServiceClient>(server);
}

std::expected<proto::NamespaceServiceClient, ErrorChain> connect_namespace_service(
    const std::string& server) {
  return connect<proto::NamespaceServiceClient>(server);
}

}  // namespace korvel::cli
