// Cuts the bundle of a segment into the messages that carry it to another node. A bundle comes in
// pieces of any size, as it is read; no more than one message of it is held.
//
// Used by the one thread that serves the bundle. Who limits the rate or counts bytes does so in the
// stream given here, which sees each message before it goes out.
#pragma once

#include <string_view>

#include "korvel/internal/v1/query_exec_service.pb.h"
#include "proto/server/services.h"

namespace korvel::proto {

using BundleStream = ResponseStream<internal::v1::FetchBundleResponse>;

inline constexpr size_t BUNDLE_CHUNK_BYTES = 2 << 20;

// Why a node serves no bundle: it serves as many as it may at once, or doesn't have this one.
inline constexpr std::string_view BUNDLE_BUSY = "BUSY";
inline constexpr std::string_view BUNDLE_NOT_HELD = "NOT_HELD";

// A refusal is the whole answer.
void refuse_bundle(BundleStream& responses, std::string_view refusal);

// Each call answers false once the other node has gone. A stream that isn't finished has no last
// message, by which the other node knows that its copy is incomplete.
class BundleChunks {
 public:
  explicit BundleChunks(BundleStream& responses) : responses_(responses) {}

  [[nodiscard]] bool append(std::string_view piece);
  bool finish();

 private:
  BundleStream& responses_;
  // A full chunk waits here until more bytes show that it isn't the last.
  internal::v1::FetchBundleResponse chunk_;
};

}  // namespace korvel::proto
