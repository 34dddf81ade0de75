/*
 * Cuts bytes into messages: append() fills one reused message and sends it only when more bytes
 * follow, and finish() sends the remainder marked as last.
 */
#include "proto/server/bundle_chunks.h"

#include <string>

namespace korvel::proto {

void refuse_bundle(BundleStream& responses, std::string_view refusal) {
  internal::v1::FetchBundleResponse response;
  response.set_refusal(std::string(refusal));
  response.set_last(true);
  static_cast<void>(responses.send(response));
}

bool BundleChunks::append(std::string_view piece) {
  std::string& data = *chunk_.mutable_data();
  while (!piece.empty()) {
    // Starting empty, a piece of 5 MiB sends two full messages and leaves 1 MiB for finish().
    if (data.size() == BUNDLE_CHUNK_BYTES) {
      if (!responses_.send(chunk_)) return false;
      data.clear();
    }
    const std::string_view part = piece.substr(0, BUNDLE_CHUNK_BYTES - data.size());
    data.append(part);
    piece.remove_prefix(part.size());
  }
  return true;
}

bool BundleChunks::finish() {
  chunk_.set_last(true);
  return responses_.send(chunk_);
}

}  // namespace korvel::proto
