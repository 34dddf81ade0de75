// The bound on answers whose size the request does not bound: a short request must not make the
// node gather more than it could ever send.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include <grpcpp/support/status.h>

namespace korvel::server {

// No protobuf message can be longer.
inline constexpr uint64_t ANSWER_BYTES_MAX = INT32_MAX;
// At least the keys and lengths around one item of an answer.
inline constexpr uint64_t ITEM_FRAME_BYTES = 12;

// `items` is what the request has too many of.
inline grpc::Status answer_too_large(std::string_view items) {
  return {
      grpc::StatusCode::RESOURCE_EXHAUSTED,
      "the answer would be larger than 2 GiB: send fewer " + std::string(items) + " in one call"};
}

}  // namespace korvel::server
