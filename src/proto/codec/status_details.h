// Statuses that tell a client more than a code and a text, and the limit on what a status can
// carry.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include <grpcpp/support/status.h>

#include "base/request_budget.h"
#include "korvel/v1/error_details.pb.h"

namespace korvel::proto {

// FAILED_PRECONDITION: another node writes the namespace.
grpc::Status not_writer_status(const std::string& message, const v1::NotWriter& detail);
// UNAVAILABLE: try again later.
grpc::Status overloaded_status(const std::string& message, const v1::Overloaded& detail);

// RESOURCE_EXHAUSTED: in place of a response that encode() can't write.
grpc::Status too_large_to_send();
// What a request ends with whose budget is over; OK while it isn't.
grpc::Status status_of(base::RequestBudget::End end);

// The detail of a status that came over the wire, if it has that one.
std::optional<v1::NotWriter> not_writer_detail(const grpc::Status& status);
std::optional<v1::Overloaded> overloaded_detail(const grpc::Status& status);

// The status with its text cut to what clients accept in a response's headers; the first and the
// last line are kept.
grpc::Status sendable(grpc::Status status);

}  // namespace korvel::proto
