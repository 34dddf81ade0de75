// Messages to bytes and back, by the rules that all nodes and clients share.
//
// Functions without state; any thread may call them.
#pragma once

#include <google/protobuf/message.h>
#include <grpcpp/support/byte_buffer.h>
#include <grpcpp/support/status.h>

#include "base/request_budget.h"

namespace korvel::proto {

// Fills `message` from `bytes`, or answers INTERNAL with a text that says which field of which
// message is wrong and how. A message can be a hundred times larger than its bytes: what it will
// take is charged to the budget first, and not filled if that is over.
[[nodiscard]] grpc::Status decode(const grpc::ByteBuffer& bytes, google::protobuf::Message& message,
                                  base::RequestBudget& budget = base::RequestBudget::unlimited());

// Equal messages give equal bytes. A message of 2 GiB or more can't be sent: the buffer is not
// Valid() then, and RESOURCE_EXHAUSTED is the call's answer.
grpc::ByteBuffer encode(const google::protobuf::Message& message);

// Negative zero is sent as zero, which singular fields leave out: set them through this.
constexpr double unsigned_zero(double value) { return value == 0 ? 0 : value; }

}  // namespace korvel::proto
