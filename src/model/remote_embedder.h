// An embed slot that another node or process serves, over ModelService. Nothing of the remote model
// is proved here; its description is only kept.
//
// Threads: any number may call. One call is under way at a time and the others wait for their turn.
// When a call times out, those waiting fail with it: a hung endpoint holds each caller for one wait
// at most, however many there are.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "model/common/model_error.h"
#include "proto/client/rpc_channel.h"

namespace korvel::model {

struct RemoteModelInfo {
  std::string name;
  std::string version;
  std::string identity;
  uint64_t dim = 0;
};

struct RemoteWaits {
  std::chrono::milliseconds connect = std::chrono::seconds(30);
  std::chrono::milliseconds answer = std::chrono::seconds(2);
};

class RemoteEmbedder {
 public:
  // `endpoint` is "host:port" or an http URL.
  static Result<std::unique_ptr<RemoteEmbedder>> connect(const std::string& endpoint,
                                                         RemoteWaits waits = {});

  const RemoteModelInfo& info() const { return info_; }

  // One vector for each text, as the endpoint sent it.
  Result<std::vector<std::vector<float>>> embed(std::span<const std::string_view> texts) const;

 private:
  class Turn;

  RemoteEmbedder(proto::RpcChannel channel, RemoteModelInfo info,
                 std::chrono::milliseconds answer_wait)
      : channel_(std::move(channel)), info_(std::move(info)), answer_wait_(answer_wait) {}

  const proto::RpcChannel channel_;
  const RemoteModelInfo info_;
  const std::chrono::milliseconds answer_wait_;

  mutable std::mutex mutex_;  // guards the two below
  mutable bool busy_ = false;
  mutable uint64_t timeouts_ = 0;
  mutable std::condition_variable turn_ended_;
};

}  // namespace korvel::model
