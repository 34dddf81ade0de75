// The one error type that reaches the clients of a node. Each kind becomes one status code; clients
// tell conditions apart by it, never by the text.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <utility>
#include <variant>

#include "base/error_of.h"
#include "base/named_mutex.h"
#include "index/index_error.h"
#include "schema/schema_error.h"
#include "storage/format/storage_error.h"

namespace korvel::server {

struct ServerErrorKinds {
  // The request itself is malformed or breaks a limit.
  struct InvalidRequest {
    std::string message;
  };
  struct NamespaceNotFound {
    std::string namespace_name;
  };
  // The namespace lists `missing` segments that this node can't read; `detail` says why not for
  // `example`, one of them.
  struct NamespaceUnserveable {
    std::string namespace_name;
    uint64_t missing;
    std::string example;
    std::string detail;
  };
  struct QueryPlan {
    std::string message;
  };
  struct Storage {
    storage::StorageError cause;
  };
  struct Index {
    index::IndexError cause;
  };
  struct Schema {
    schema::SchemaError cause;
  };
  // `holder_addr` is empty where the refusing code doesn't know who holds the lease.
  struct NotWriter {
    std::string namespace_name;
    std::string holder_addr;
  };
  // The node's data belong to a bucket, without which it only reads.
  struct BucketMissing {};
  struct StatsUnpinned {
    std::string namespace_name;
    uint64_t pinned_segments;
    uint64_t local_segments;
  };
  struct StatsUnresolved {
    std::string namespace_name;
    uint64_t segments;
  };
  struct RootRaced {
    std::string namespace_name;
  };
  // A background seal has failed; the namespace takes no writes until a later one succeeds.
  struct SealPoisoned {
    std::string namespace_name;
    std::string cause;
  };
  // Work was shed. `settings` names the limit, or the settings that govern it.
  struct Overloaded {
    std::string resource;
    uint64_t retry_after_ms;
    std::string settings;
  };
  // A failure that the client can do nothing about.
  struct Internal {
    std::string message;
  };
  using Failure = std::variant<InvalidRequest, NamespaceNotFound, NamespaceUnserveable, QueryPlan,
                               Storage, Index, Schema, NotWriter, BucketMissing, StatsUnpinned,
                               StatsUnresolved, RootRaced, SealPoisoned, Overloaded, Internal>;
};

class ServerError : public base::ErrorOf<ServerErrorKinds> {
 public:
  using ErrorOf::ErrorOf;
  // Implicit, so that KORVEL_TRY hands the errors of the layers below on.
  ServerError(storage::StorageError cause) : ServerError(Storage{std::move(cause)}) {}  // NOLINT
  ServerError(index::IndexError cause) : ServerError(Index{std::move(cause)}) {}        // NOLINT
  ServerError(schema::SchemaError cause) : ServerError(Schema{std::move(cause)}) {}     // NOLINT
  ServerError(base::LockPoisoned lock) : ServerError(Internal{lock.message()}) {}       // NOLINT

  std::string message() const;
};

template <typename T>
using Result = std::expected<T, ServerError>;
using Status = Result<void>;

// `return invalid_request("...")` in a function that returns a Result.
inline std::unexpected<ServerError> invalid_request(std::string message) {
  return std::unexpected(ServerError(ServerError::InvalidRequest{std::move(message)}));
}
inline std::unexpected<ServerError> internal_failure(std::string message) {
  return std::unexpected(ServerError(ServerError::Internal{std::move(message)}));
}

}  // namespace korvel::server
