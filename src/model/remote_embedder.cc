/*
 * Embeds texts through a model service at another address, with one call under way at a time.
 * connect opens the channel, asks for the model's description within a limited wait and keeps it.
 * embed takes a Turn, sends the texts and waits for the answer. A Turn whose call timed out raises
 * timeouts_, and that makes the callers already queued give up instead of each starting a wait of
 * its own.
 */
#include "model/remote_embedder.h"

#include <fmt/core.h>

#include "base/text.h"
#include "proto/client/model_client.h"

namespace korvel::model {
namespace {

std::string text_of(std::chrono::nanoseconds wait) { return base::duration_text(wait.count()); }

proto::RpcCall::Deadline after(std::chrono::milliseconds wait) {
  // The steady clock keeps a wait at its length when the system's time is set.
  return std::chrono::steady_clock::now() + wait;
}

}  // namespace

// The right to have a call under way.
class RemoteEmbedder::Turn {
 public:
  explicit Turn(const RemoteEmbedder& slot) : slot_(slot) {
    std::unique_lock guard(slot_.mutex_);
    const uint64_t timeouts = slot_.timeouts_;
    // Suppose timeouts_ is 3 on arrival. If the call under way times out, it becomes 4 and this
    // caller is refused, even though busy_ is false by then. Whoever arrives later starts from 4
    // and can have the turn.
    slot_.turn_ended_.wait(guard, [&] { return !slot_.busy_ || slot_.timeouts_ != timeouts; });
    granted_ = slot_.timeouts_ == timeouts;
    // A refused caller leaves busy_ as it is, since another may have taken the turn already.
    slot_.busy_ |= granted_;
  }
  Turn(const Turn&) = delete;
  ~Turn() {
    // A refused turn never set busy_, so clearing it would let a second call start beside the one
    // under way.
    if (!granted_) return;
    std::lock_guard guard(slot_.mutex_);
    slot_.busy_ = false;
    slot_.timeouts_ += timed_out_;
    // After a timeout all who wait have to wake in order to fail; otherwise only one of them could
    // go ahead.
    timed_out_ ? slot_.turn_ended_.notify_all() : slot_.turn_ended_.notify_one();
  }

  // False if another call has timed out meanwhile.
  bool granted() const { return granted_; }
  void time_out() { timed_out_ = true; }

 private:
  const RemoteEmbedder& slot_;
  bool granted_;
  bool timed_out_ = false;
};

Result<std::unique_ptr<RemoteEmbedder>> RemoteEmbedder::connect(const std::string& endpoint,
                                                                RemoteWaits waits) {
  const std::string address = endpoint.starts_with("http://") || endpoint.starts_with("https://")
                                  ? endpoint
                                  : "http://" + endpoint;
  const auto unreachable = [&](const std::string& cause) {
    return fail<ModelError::Onnx>(fmt::format("connecting to {}: {}", address, cause));
  };
  const auto channel = proto::RpcChannel::open(address);
  if (!channel) return unreachable(channel.error());

  auto call = proto::ModelServiceClient(*channel).get_model_info({});
  if (!call.wait_until(after(waits.connect))) {
    return fail<ModelError::Onnx>(
        fmt::format("remote model endpoint did not answer connect within {} — refusing rather than "
                    "blocking startup on it",
                    text_of(waits.connect)));
  }
  const auto answer = call.result();
  if (!answer) return unreachable(answer.error().message());
  if (answer->dim() == 0)
    return fail<ModelError::Output>("endpoint reports dim 0 — it does not serve the embed slot");
  RemoteModelInfo info{answer->name(), answer->version(), answer->identity(), answer->dim()};
  return std::unique_ptr<RemoteEmbedder>(
      new RemoteEmbedder(*channel, std::move(info), waits.answer));
}

Result<std::vector<std::vector<float>>> RemoteEmbedder::embed(
    std::span<const std::string_view> texts) const {
  std::vector<std::vector<float>> vectors;
  // No texts means no call, and so no waiting for a turn.
  if (texts.empty()) return vectors;
  v1::EmbedRequest request;
  for (const std::string_view text : texts) request.add_texts(text.data(), text.size());
  const auto no_answer = [&] {
    return fail<ModelError::Onnx>(
        fmt::format("remote embed did not answer within {}. The I/O thread serves calls in order, "
                    "so a hung endpoint blocks every caller behind it — failing this one is what "
                    "stops that becoming a node-wide stall",
                    text_of(answer_wait_)));
  };

  // Declared before the call, so that the call is destroyed first and only then the turn passes
  // on. The request is already built, which keeps that work out of the turn.
  Turn turn(*this);
  if (!turn.granted()) return no_answer();
  auto call = proto::ModelServiceClient(channel_).embed(request);
  if (!call.wait_until(after(answer_wait_))) {
    // The turn's destructor reads this mark, so it must be set before returning.
    turn.time_out();
    return no_answer();
  }
  const auto answer = call.result();
  if (!answer) return fail<ModelError::Onnx>(answer.error().message());
  for (const v1::Embedding& embedding : answer->embeddings())
    vectors.emplace_back(embedding.values().begin(), embedding.values().end());
  // Vectors are matched to texts by position, so with 2 for 3 texts nobody could tell which one is
  // missing.
  if (vectors.size() != texts.size()) {
    return fail<ModelError::Output>(
        fmt::format("endpoint returned {} embeddings for {} inputs", vectors.size(), texts.size()));
  }
  return vectors;
}

}  // namespace korvel::model
