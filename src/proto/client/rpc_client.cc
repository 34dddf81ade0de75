/*
 * Turns gRPC's asynchronous operations into calls that their owner can wait for. An RpcCall passes
 * everything on to a shared RpcCallState, whose start() begins one operation in each direction.
 * Their completions arrive on the client queue's thread, leave a message or the final status under
 * `mutex_`, and wake the owner. A call for one response reads on by itself until the status is
 * there; a stream reads its next message only when the owner has taken the last one, which holds
 * the peer back.
 */
#include "proto/client/rpc_client.h"

#include <condition_variable>
#include <iterator>
#include <mutex>

#include <fmt/format.h>
#include <grpcpp/channel.h>
#include <grpcpp/client_context.h>
#include <grpcpp/generic/generic_stub.h>

#include "base/text.h"
#include "proto/client/rpc_client_queue.h"
#include "proto/codec/message_codec.h"

namespace korvel::proto {

// gRPC's side of a call. The operations under way hold the state, which therefore outlives the
// call's owner until they are done; there is at most one in each direction.
class RpcCallState : public std::enable_shared_from_this<RpcCallState> {
  using Lock = std::unique_lock<std::mutex>;

 public:
  // The tag of one completion. From begin() to on_done() it owns the state that contains it; this
  // cycle ends only when the operation completes.
  struct Operation final : ClientOperation {
    void (RpcCallState::*done)(bool ok);
    std::shared_ptr<RpcCallState> state;

    void on_done(bool ok) override {
      // Moved out first, since `done` may begin this same operation again and set `state` anew.
      // The local copy keeps the call alive until `done` returns.
      const auto call = std::move(state);
      // Owners start operations under the lock. gRPC orders the threads anyway, but sanitizers
      // don't notice.
      { const Lock started(call->mutex_); }
      (call.get()->*done)(ok);
    }
  };

  RpcCallState(const MessageLimits& limits, ResponseCount responses)
      : limits_(limits), responses_(responses) {}

  void start(const RpcChannel& channel, const char* method,
             const google::protobuf::Message* request);
  void cancel();

  bool send(const google::protobuf::Message& request);
  void end_requests();

  bool wait_for_headers(RpcCall::Deadline deadline);
  bool wait_until(RpcCall::Deadline deadline);
  RpcResult<void> receive_only(google::protobuf::Message& response);
  RpcResult<bool> receive_next(google::protobuf::Message& response);
  RpcMetadata metadata();

 private:
  // The operation must be idle: it has room for one completion only.
  void* begin(Operation& operation, void (RpcCallState::*done)(bool ok)) {
    operation.done = done;
    operation.state = shared_from_this();
    return operation.tag();
  }
  void read() { stream_->Read(&received_, begin(receiving_, &RpcCallState::on_message)); }

  // These four run on the one thread that serves all calls, so they mustn't wait for an owner or a
  // peer.
  void on_sent(bool ok);
  void on_headers(bool ok);
  void on_message(bool ok);
  void on_answer(bool ok);

  // The request's bytes; none if it is too large, which ends the call.
  std::optional<grpc::ByteBuffer> encoded(const google::protobuf::Message& request);
  // Gives the call up for a reason of this side's own, which outweighs the peer's answer.
  void fail(grpc::Status reason);
  void end(grpc::Status status);  // under the lock
  // Takes `mutex_` through metadata(), so callers must have let go of it.
  std::unexpected<RpcError> error(grpc::Status status) {
    return std::unexpected(RpcError{std::move(status), metadata()});
  }

  const MessageLimits limits_;
  const ResponseCount responses_;

  RpcChannel channel_;
  // The very channel this call runs on. give_up() compares it, so that a late failure doesn't
  // discard a newer one.
  std::shared_ptr<grpc::Channel> transport_;
  grpc::ClientContext context_;
  // Null if start() failed; `end_` is set then, and is checked before each use by the owner.
  std::unique_ptr<grpc::GenericClientAsyncReaderWriter> stream_;
  Operation sending_;
  Operation receiving_;
  // Belong to the receiving operation.
  grpc::ByteBuffer received_;
  grpc::Status answer_;
  // Only for ResponseCount::ONE: tells the response from surplus ones.
  bool has_response_ = false;

  std::mutex mutex_;
  std::condition_variable received_some_;  // headers, a message or the end
  std::condition_variable sent_;           // or ended
  // Guarded by `mutex_`.
  bool is_sending_ = false;
  bool has_headers_ = false;
  // Set once the library is done writing the metadata in `context_`.
  bool has_metadata_ = false;
  std::optional<grpc::ByteBuffer> message_;  // the next for the owner
  std::optional<grpc::Status> end_;
};

namespace {

// Indexed by the number of the status code, from 0 for OK to 16 for UNAUTHENTICATED, so the order
// matters.
constexpr const char* CODE_NAMES[] = {
    "OK",        "CANCELLED",      "UNKNOWN",           "INVALID_ARGUMENT",   "DEADLINE_EXCEEDED",
    "NOT_FOUND", "ALREADY_EXISTS", "PERMISSION_DENIED", "RESOURCE_EXHAUSTED", "FAILED_PRECONDITION",
    "ABORTED",   "OUT_OF_RANGE",   "UNIMPLEMENTED",     "INTERNAL",           "UNAVAILABLE",
    "DATA_LOSS", "UNAUTHENTICATED"};

grpc::Status too_large(const char* what, size_t bytes, size_t limit) {
  return {grpc::StatusCode::OUT_OF_RANGE,
          fmt::format("{} of {} bytes, the limit is {}", what, bytes, limit)};
}

}  // namespace

void RpcCallState::start(const RpcChannel& channel, const char* method,
                         const google::protobuf::Message* request) {
  // Needs no lock: no operation has begun, and the owner is still in its constructor.
  const auto not_ready = [this](const std::string& cause) {
    end_ = {grpc::StatusCode::UNKNOWN, "Service was not ready: " + cause};
  };
  channel_ = channel;
  transport_ = channel_.transport();
  if (!transport_) return not_ready("the client is not connected");
  const auto queue = client_queue();
  if (!queue) return not_ready(queue.error());
  std::optional<grpc::ByteBuffer> bytes;
  if (request) {
    // Before the lock is taken, because a request that is too large goes through fail(), which
    // takes it too.
    bytes = encoded(*request);
    if (!bytes) return;
    context_.set_initial_metadata_corked(true);  // the headers leave together with the request
  }

  // on_done() takes this lock first, so no completion is handled before both directions have
  // begun.
  const Lock lock(mutex_);
  stream_ = grpc::GenericStub(transport_).PrepareCall(&context_, method, *queue);
  is_sending_ = true;
  if (request) {
    // Corked headers are no operation of their own and take no tag; the write completes for both.
    stream_->StartCall(nullptr);
    stream_->Write(*bytes, grpc::WriteOptions().set_last_message(),
                   begin(sending_, &RpcCallState::on_sent));
  } else {
    stream_->StartCall(begin(sending_, &RpcCallState::on_sent));
  }
  if (responses_ == ResponseCount::ONE) return read();
  // Headers are asked for separately so that wait_for_headers() can return before the first
  // message. The first read follows in on_headers().
  stream_->ReadInitialMetadata(begin(receiving_, &RpcCallState::on_headers));
}

void RpcCallState::cancel() {
  {
    const Lock lock(mutex_);
    // A call can have its end while a write is still stuck; that one has to be cancelled too.
    if (end_ && !is_sending_) return;
  }
  context_.TryCancel();
}

std::optional<grpc::ByteBuffer> RpcCallState::encoded(const google::protobuf::Message& request) {
  grpc::ByteBuffer bytes = encode(request);
  if (!bytes.Valid()) {
    fail({grpc::StatusCode::RESOURCE_EXHAUSTED, "request of 2 GiB or more"});
  } else if (bytes.Length() > limits_.request_max) {
    // A request of exactly the limit still passes.
    fail(too_large("request", bytes.Length(), limits_.request_max));
  } else {
    return bytes;
  }
  return std::nullopt;
}

void RpcCallState::fail(grpc::Status reason) {
  context_.TryCancel();
  const Lock lock(mutex_);
  // An unread message would otherwise be delivered in place of the reason. The end is then
  // replaced even if there is one already.
  message_.reset();
  end(std::move(reason));
}

void RpcCallState::end(grpc::Status status) {
  end_ = std::move(status);
  received_some_.notify_all();
  sent_.notify_all();
}

// Waits until the last one has gone out, so that no more than one is under way.
bool RpcCallState::send(const google::protobuf::Message& request) {
  const auto bytes = encoded(request);
  if (!bytes) return false;
  Lock lock(mutex_);
  // The end of the call wakes this too, so a peer that stops reading can't hold the owner after
  // that.
  sent_.wait(lock, [this] { return !is_sending_ || end_; });
  if (end_) return false;
  is_sending_ = true;
  stream_->Write(*bytes, begin(sending_, &RpcCallState::on_sent));
  return true;
}

void RpcCallState::end_requests() {
  Lock lock(mutex_);
  sent_.wait(lock, [this] { return !is_sending_ || end_; });
  if (end_) return;
  is_sending_ = true;
  stream_->WritesDone(begin(sending_, &RpcCallState::on_sent));
}

// A failure shows on the receiving side too, with its status.
void RpcCallState::on_sent(bool) {
  const Lock lock(mutex_);
  // After a failed write as well, or a waiting send() would stay blocked until the call's end.
  is_sending_ = false;
  sent_.notify_all();
}

void RpcCallState::on_headers(bool) {
  {
    const Lock lock(mutex_);
    has_headers_ = true;
    received_some_.notify_all();
  }
  // Also when no headers came: this read then fails, and on_message() goes on to ask for the
  // status.
  read();
}

void RpcCallState::on_message(bool ok) {
  // No more messages, whether the peer is done or the connection broke; only the status tells
  // which.
  if (!ok) return stream_->Finish(&answer_, begin(receiving_, &RpcCallState::on_answer));
  // Nothing is begun after this failure, so the receiving side lets go of the state and the error
  // carries no metadata.
  if (received_.Length() > limits_.response_max)
    return fail(too_large("response", received_.Length(), limits_.response_max));
  // The first response counts; later ones are read and dropped, as the status comes only after
  // them.
  const bool is_extra = responses_ == ResponseCount::ONE && std::exchange(has_response_, true);
  if (!is_extra) {
    const Lock lock(mutex_);
    if (end_) return;
    message_.emplace();
    // Hands over the bytes and leaves an empty buffer for the next read.
    message_->Swap(&received_);
    // The owner of a single response waits for the end, not for the message.
    if (responses_ == ResponseCount::ANY) received_some_.notify_all();
  }
  // The owner of a stream goes on reading, and may have begun to.
  if (responses_ == ResponseCount::ONE) read();
}

void RpcCallState::on_answer(bool) {
  // The library's words for a response that outgrew what a connection may hold.
  if (answer_.error_code() == grpc::StatusCode::RESOURCE_EXHAUSTED &&
      answer_.error_message() == "Buffers full")
    answer_ = {grpc::StatusCode::OUT_OF_RANGE, "response is far over the limit"};
  // The library learns of a broken connection a moment later than its calls: the next one mustn't
  // meet it. Nodes that are only overloaded say so in the details.
  if (answer_.error_code() == grpc::StatusCode::UNAVAILABLE && answer_.error_details().empty())
    channel_.give_up(transport_);
  // give_up() comes before this wakes the owner, whose next call therefore gets a new channel.
  const Lock lock(mutex_);
  has_metadata_ = true;
  // A reason set by fail() stays; the answer then adds only its metadata.
  if (!end_) end(std::move(answer_));
}

bool RpcCallState::wait_for_headers(RpcCall::Deadline deadline) {
  Lock lock(mutex_);
  return received_some_.wait_until(lock, deadline, [this] { return has_headers_ || end_; });
}

bool RpcCallState::wait_until(RpcCall::Deadline deadline) {
  Lock lock(mutex_);
  // A single response isn't enough by itself, since the status after it can still make the call a
  // failure.
  return received_some_.wait_until(
      lock, deadline, [this] { return end_ || (responses_ == ResponseCount::ANY && message_); });
}

RpcResult<void> RpcCallState::receive_only(google::protobuf::Message& response) {
  Lock lock(mutex_);
  received_some_.wait(lock, [this] { return end_.has_value(); });
  // Taken out, so a second request for the result of a successful call would report a missing
  // message.
  const auto message = std::exchange(message_, std::nullopt);
  const grpc::Status end = *end_;
  lock.unlock();
  if (message) {
    // An undecodable response outweighs the status, and a bad status outweighs a missing response.
    if (grpc::Status status = decode(*message, response); !status.ok())
      return error(std::move(status));
  }
  if (!end.ok()) return error(end);
  if (!message) return error({grpc::StatusCode::INTERNAL, "Missing response message."});
  return {};
}

RpcResult<bool> RpcCallState::receive_next(google::protobuf::Message& response) {
  Lock lock(mutex_);
  received_some_.wait(lock, [this] { return message_ || end_; });
  if (!message_) {
    // Copied, so that asking again after the end gives the same answer.
    const grpc::Status status = *end_;
    lock.unlock();
    if (status.ok()) return false;
    return error(status);
  }
  const grpc::ByteBuffer message = *std::exchange(message_, std::nullopt);
  // Allowed only now that `message_` is empty: there is room for one message. At most one is
  // therefore waiting while the owner is busy.
  read();  // while this one is decoded and used
  lock.unlock();
  if (grpc::Status status = decode(message, response); !status.ok()) {
    // Ends the read begun above and makes later calls return this error too.
    fail(status);
    return error(std::move(status));
  }
  return true;
}

RpcMetadata RpcCallState::metadata() {
  {
    const Lock lock(mutex_);
    // Until then the library may still be filling these maps on another thread.
    if (!has_metadata_) return {};
  }
  RpcMetadata metadata;
  for (const auto* part :
       {&context_.GetServerInitialMetadata(), &context_.GetServerTrailingMetadata()}) {
    for (const auto& [name, value] : *part) {
      // The status has these as its details.
      if (name == "grpc-status-details-bin") continue;
      // Copies, because the originals point into `context_`. A name in both headers and trailers
      // keeps both values.
      metadata.emplace(std::string(name.data(), name.size()),
                       std::string(value.data(), value.size()));
    }
  }
  return metadata;
}

std::string RpcError::message() const {
  // A peer may send a code without a name here: 17 is printed as "17".
  const auto code = static_cast<size_t>(status.error_code());
  std::string fields;
  for (const auto& [name, value] : metadata) {
    if (!fields.empty()) fields += ", ";
    fields += fmt::format("{}: {}", base::quoted(name), base::quoted(value));
  }
  return fmt::format("status: {}, message: {}, details: {}, metadata: {{{}}}",
                     code < std::size(CODE_NAMES) ? CODE_NAMES[code] : std::to_string(code),
                     base::quoted(status.error_message()), base::byte_list(status.error_details()),
                     fields);
}

RpcCall::RpcCall(const RpcChannel& channel, const MessageLimits& limits, const char* method,
                 ResponseCount responses, const google::protobuf::Message* request)
    : state_(std::make_shared<RpcCallState>(limits, responses)) {
  // Not in the state's constructor, since shared_from_this() needs the shared pointer to exist.
  state_->start(channel, method, request);
}

RpcCall& RpcCall::operator=(RpcCall&& other) noexcept {
  // Without the first check, a call moved onto itself would be cancelled.
  if (this != &other && state_) state_->cancel();
  state_ = std::move(other.state_);
  return *this;
}

RpcCall::~RpcCall() {
  // Null after a move. The operations under way keep the state until they complete, so nothing has
  // to be waited for.
  if (state_) state_->cancel();
}

// From here on a moved-from call has no state to forward to and mustn't be used.
bool RpcCall::send(const google::protobuf::Message& request) { return state_->send(request); }
void RpcCall::end_requests() { state_->end_requests(); }
bool RpcCall::wait_for_headers(Deadline deadline) { return state_->wait_for_headers(deadline); }
bool RpcCall::wait_until(Deadline deadline) { return state_->wait_until(deadline); }
RpcMetadata RpcCall::metadata() const { return state_->metadata(); }

RpcResult<void> RpcCall::receive_only(google::protobuf::Message& response) {
  return state_->receive_only(response);
}

RpcResult<bool> RpcCall::receive_next(google::protobuf::Message& response) {
  return state_->receive_next(response);
}

}  // namespace korvel::proto
