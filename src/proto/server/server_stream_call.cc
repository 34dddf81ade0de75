/*
 * Hands messages from the method's thread to the call's queue, one write at a time.
 * send_message(), end_stream() and on_written() change the shared state under the mutex and pass
 * their lock to send_next(), which starts the next write or, once no message waits, sends the
 * final status. Each finished write thus starts the next.
 */
#include "proto/server/server_stream_call.h"

#include <utility>

namespace korvel::proto {

void StreamingCall::open_stream() {
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(is_open_, true)) return;
    // The headers count as a write, so messages that come meanwhile queue up until on_written().
    is_sending_ = true;
  }
  call().send_headers();
}

bool StreamingCall::send_message(grpc::ByteBuffer& message) {
  if (message.Valid() && !budget_.charge(message.Length())) return false;
  std::unique_lock lock(mutex_);
  if (!takes_messages_) return false;
  if (!message.Valid()) {
    takes_messages_ = false;
    failure_ = too_large_to_send();
    return false;
  }
  is_open_ = true;
  // Counted before the swap, which leaves the caller's buffer empty.
  unsent_bytes_ += message.Length();
  messages_.emplace_back().Swap(&message);
  send_next(std::move(lock));

  lock = std::unique_lock(mutex_);
  // With `messages_max_` at 1 and small messages, the first goes out at once, the second queues
  // and the third blocks until the first is written.
  changed_.wait(lock, [&] {
    return !takes_messages_ ||
           (messages_.size() <= messages_max_ && unsent_bytes_ <= UNSENT_BYTES_MAX);
  });
  return takes_messages_;
}

void StreamingCall::await_all_sent() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return !takes_messages_ || unsent_bytes_ == 0; });
}

void StreamingCall::end_stream(grpc::Status status) {
  std::unique_lock lock(mutex_);
  if (failure_) status = *failure_;
  // A method that could not send all it had may well call that a good end.
  end_ = status.ok() ? status_of(budget_.end()) : std::move(status);
  send_next(std::move(lock));
}

void StreamingCall::on_written(bool sent) {
  std::unique_lock lock(mutex_);
  is_sending_ = false;
  unsent_bytes_ -= sending_bytes_;
  budget_.refund(std::exchange(sending_bytes_, 0));
  if (!sent) {
    takes_messages_ = false;
    messages_.clear();
  }
  send_next(std::move(lock));
}

void StreamingCall::on_cancel() {
  const std::lock_guard lock(mutex_);
  takes_messages_ = false;
  changed_.notify_all();
}

void StreamingCall::send_next(std::unique_lock<std::mutex> lock) {
  if (is_sending_) return;
  // Those woken see the queue only after the unlock below, when it is one message shorter.
  changed_.notify_all();
  if (!messages_.empty()) {
    grpc::ByteBuffer message;
    message.Swap(&messages_.front());
    messages_.pop_front();
    is_sending_ = true;
    sending_bytes_ = message.Length();
    lock.unlock();
    call().write(message);
  } else if (end_) {
    lock.unlock();
    call().finish(*end_);
  }
}

}  // namespace korvel::proto
