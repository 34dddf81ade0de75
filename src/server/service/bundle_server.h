// Answers FetchBundle: packs a segment of the local store into its bundle once more and streams it
// to a peer. A request beyond the few that are served at once is refused, never queued. It waits
// for no other node, so two nodes can fetch from each other at the same time.
//
// Threads: any number at once.
#pragma once

#include <semaphore>

#include "proto/server/bundle_chunks.h"
#include "server/common/job_handle.h"
#include "server/service/token_bucket.h"

namespace korvel::server {

class Engine;

class BundleServer {
 public:
  explicit BundleServer(Engine& engine);

  grpc::Status fetch_bundle(const internal::v1::FetchBundleRequest& request,
                            proto::BundleStream& responses);

  // Breaks off the streams, also those that the rate limit holds back. To be called before the
  // server's shutdown, which waits for them.
  void stop() { stop_.request_stop(); }

 private:
  void send(std::string_view bundle, proto::BundleStream& responses);

  Engine& engine_;
  std::counting_semaphore<> free_slots_;
  TokenBucket meter_;
  StopFlag stop_;
};

}  // namespace korvel::server
