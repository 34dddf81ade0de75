// Failures of the bucket and of its manifest trees in the node's words.
#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <utility>

#include "manifest/tree_error.h"
#include "objstore/object_store_error.h"
#include "server/common/server_error.h"

namespace korvel::server {

// `step` is what was being done: "reading lease".
std::unexpected<ServerError> store_error(std::string_view step,
                                         const objstore::ObjectStoreError& error);
std::unexpected<ServerError> tree_error(const manifest::TreeError& error);

// `holder` is empty where it isn't known.
std::unexpected<ServerError> not_writer(std::string namespace_name, std::string holder);

// For KORVEL_TRY around a call of the store.
template <typename T>
Result<T> from_store(std::string_view step, objstore::Result<T> result) {
  if (!result) return store_error(step, result.error());
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return std::move(*result);
  }
}

// For KORVEL_TRY around a call of a manifest tree or of a key builder.
template <typename T>
Result<T> from_tree(manifest::Result<T> result) {
  if (!result) return tree_error(result.error());
  return std::move(*result);
}

// For KORVEL_TRY around the decoding of an object. Only people can repair damage: the message names
// the object, and with it the namespace.
template <typename T>
Result<T> from_object(std::string_view key, Result<T> decoded) {
  const auto* damage = decoded ? nullptr : decoded.error().template as<ServerError::Internal>();
  if (damage == nullptr) return decoded;
  return internal_failure(damage->message + " (" + std::string(key) + ")");
}

}  // namespace korvel::server
