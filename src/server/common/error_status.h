// How a failure leaves the node: as a gRPC status whose code follows from the error's kind alone.
#pragma once

#include <expected>

#include <grpcpp/support/status.h>

#include "server/common/server_error.h"

namespace korvel::server {

// A value, or the status that ends the call.
template <typename T>
using CallResult = std::expected<T, grpc::Status>;

// The message is the error's text. NotWriter and Overloaded carry a typed detail as well.
grpc::Status into_status(const ServerError& error);

}  // namespace korvel::server
