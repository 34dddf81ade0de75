/*
 * Maps a ServerError to the gRPC status that a caller sees. NotWriter and Overloaded are picked
 * out first, because their statuses carry a typed detail that a client can read without parsing
 * the text; the other kinds get a code from CodeOf and the error's message.
 */
#include "server/common/error_status.h"

#include <variant>

#include "proto/codec/status_details.h"

namespace korvel::server {
namespace {

using Code = grpc::StatusCode;

// An overload for each kind, so that a new kind doesn't compile without a code.
struct CodeOf {
  Code operator()(const ServerError::InvalidRequest&) { return Code::INVALID_ARGUMENT; }
  Code operator()(const ServerError::NamespaceNotFound&) { return Code::NOT_FOUND; }
  Code operator()(const ServerError::NamespaceUnserveable&) { return Code::FAILED_PRECONDITION; }
  Code operator()(const ServerError::QueryPlan&) { return Code::INVALID_ARGUMENT; }
  Code operator()(const ServerError::Storage&) { return Code::UNAVAILABLE; }
  Code operator()(const ServerError::Index&) { return Code::UNAVAILABLE; }
  Code operator()(const ServerError::Schema&) { return Code::INVALID_ARGUMENT; }
  // into_status() returns before the visit for this kind and for Overloaded, but std::visit
  // compiles only if the visitor accepts each alternative.
  Code operator()(const ServerError::NotWriter&) { return Code::FAILED_PRECONDITION; }
  Code operator()(const ServerError::BucketMissing&) { return Code::FAILED_PRECONDITION; }
  Code operator()(const ServerError::StatsUnpinned&) { return Code::FAILED_PRECONDITION; }
  // Unlike StatsUnpinned, this may pass without a change of node, and its message says that a
  // retry may succeed; hence UNAVAILABLE and not FAILED_PRECONDITION.
  Code operator()(const ServerError::StatsUnresolved&) { return Code::UNAVAILABLE; }
  Code operator()(const ServerError::RootRaced&) { return Code::ABORTED; }
  Code operator()(const ServerError::SealPoisoned&) { return Code::FAILED_PRECONDITION; }
  Code operator()(const ServerError::Overloaded&) { return Code::UNAVAILABLE; }
  Code operator()(const ServerError::Internal&) { return Code::INTERNAL; }
};

}  // namespace

grpc::Status into_status(const ServerError& error) {
  if (const auto* refusal = error.as<ServerError::NotWriter>()) {
    v1::NotWriter detail;
    detail.set_namespace_(refusal->namespace_name);
    detail.set_holder_addr(refusal->holder_addr);
    return proto::not_writer_status(error.message(), detail);
  }
  if (const auto* refusal = error.as<ServerError::Overloaded>()) {
    v1::Overloaded detail;
    detail.set_resource(refusal->resource);
    // The same delay also stands in the message, so text and detail agree.
    detail.set_retry_after_ms(refusal->retry_after_ms);
    return proto::overloaded_status(error.message(), detail);
  }
  return {std::visit(CodeOf{}, error.failure()), error.message()};
}

}  // namespace korvel::server
