/*
 * Builds the errors that callers get when the bucket or a manifest tree fails. Store and tree
 * failures become internal failures with their origin put before the message, while a refused
 * writer gets a type of its own, NotWriter.
 */
#include "server/common/bucket_errors.h"

#include <fmt/core.h>

namespace korvel::server {

std::unexpected<ServerError> store_error(std::string_view step,
                                         const objstore::ObjectStoreError& error) {
  return internal_failure(
      fmt::format("object store (unidentified object store), {}: {}", step, error.message()));
}

std::unexpected<ServerError> tree_error(const manifest::TreeError& error) {
  return internal_failure("manifest tree: " + error.message());
}

std::unexpected<ServerError> not_writer(std::string namespace_name, std::string holder) {
  return std::unexpected(
      ServerError(ServerError::NotWriter{std::move(namespace_name), std::move(holder)}));
}

}  // namespace korvel::server
