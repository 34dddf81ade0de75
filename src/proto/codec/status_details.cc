#include "proto/codec/status_details.h"

#include <string_view>

#include "base/utf8.h"
#include "google/rpc/status.pb.h"

namespace korvel::proto {

namespace {

// Clients refuse trailers of more than 8 KiB, and their connection can be unusable afterwards.
// Code, names and the headers around them take about 250 bytes; the rest is left to proxies.
constexpr size_t TRAILER_BYTES_MAX = 7500;

constexpr std::string_view GAP = "\n[...]\n";

grpc::Status detailed_status(grpc::StatusCode code, const std::string& message,
                             const google::protobuf::Message& detail) {
  google::rpc::Status envelope;
  envelope.set_code(code);
  envelope.set_message(message);
  envelope.add_details()->PackFrom(detail);
  return {code, message, envelope.SerializeAsString()};
}

template <typename Detail>
std::optional<Detail> detail_of(const grpc::Status& status) {
  google::rpc::Status envelope;
  if (!envelope.ParseFromString(status.error_details())) return std::nullopt;
  for (const google::protobuf::Any& any : envelope.details()) {
    if (Detail detail; any.UnpackTo(&detail)) return detail;
  }
  return std::nullopt;
}

// Texts travel percent-encoded, details as base64.
constexpr size_t text_bytes(char c) { return c >= ' ' && c <= '~' && c != '%' ? 1 : 3; }
constexpr size_t base64_bytes(size_t length) { return (length + 2) / 3 * 4; }

size_t text_bytes(std::string_view text) {
  size_t bytes = 0;
  for (const char c : text) bytes += text_bytes(c);
  return bytes;
}

// The beginning and the last line of `text`, or as much of them as takes `room` bytes when each
// character costs `repeated_bytes` more than in the text alone.
std::string cut(std::string_view text, size_t room, size_t repeated_bytes) {
  while (text.ends_with('\n')) text.remove_suffix(1);
  const auto cost = [&](char c) { return text_bytes(c) + repeated_bytes; };
  for (const char c : GAP) room -= cost(c);

  const size_t last_line = text.rfind('\n') + 1;  // 0 without a line break
  size_t tail = text.size();
  for (size_t left = room / 2; tail > last_line && cost(text[tail - 1]) <= left; --tail) {
    left -= cost(text[tail - 1]);
    room -= cost(text[tail - 1]);
  }
  while (tail < text.size() && base::is_utf8_continuation(text[tail])) ++tail;

  size_t head = 0;
  for (; head < tail && cost(text[head]) <= room; ++head) room -= cost(text[head]);
  if (head == tail) return std::string(text);
  while (head > 0 && base::is_utf8_continuation(text[head])) --head;

  std::string result(text.substr(0, head));
  return result.append(GAP).append(text.substr(tail));
}

}  // namespace

grpc::Status not_writer_status(const std::string& message, const v1::NotWriter& detail) {
  return detailed_status(grpc::StatusCode::FAILED_PRECONDITION, message, detail);
}

grpc::Status overloaded_status(const std::string& message, const v1::Overloaded& detail) {
  return detailed_status(grpc::StatusCode::UNAVAILABLE, message, detail);
}

grpc::Status too_large_to_send() {
  return {grpc::StatusCode::RESOURCE_EXHAUSTED, "the response is too large to be sent"};
}

grpc::Status status_of(base::RequestBudget::End end) {
  switch (end) {
    case base::RequestBudget::End::None:
      break;
    case base::RequestBudget::End::Abandoned:
      return grpc::Status::CANCELLED;
    case base::RequestBudget::End::OutOfMemory: {
      v1::Overloaded detail;
      detail.set_resource("engine");
      detail.set_retry_after_ms(50);
      return overloaded_status(
          "overloaded: engine (retry after 50ms; the requests under way hold all the memory that "
          "they may)",
          detail);
    }
    case base::RequestBudget::End::AnswerTooLarge:
      return too_large_to_send();
  }
  return grpc::Status::OK;
}

std::optional<v1::NotWriter> not_writer_detail(const grpc::Status& status) {
  return detail_of<v1::NotWriter>(status);
}

std::optional<v1::Overloaded> overloaded_detail(const grpc::Status& status) {
  return detail_of<v1::Overloaded>(status);
}

grpc::Status sendable(grpc::Status status) {
  const std::string message = status.error_message();
  const std::string details = status.error_details();
  if (text_bytes(message) + base64_bytes(details.size()) <= TRAILER_BYTES_MAX) return status;

  // The details repeat the text, which takes at most two bytes a character there.
  google::rpc::Status envelope;
  if (!details.empty() && envelope.ParseFromString(details)) {
    envelope.clear_message();
    const size_t fixed_bytes = base64_bytes(envelope.ByteSizeLong() + 8);
    if (fixed_bytes <= TRAILER_BYTES_MAX / 2) {
      envelope.set_message(cut(message, TRAILER_BYTES_MAX - fixed_bytes, 2));
      return {status.error_code(), envelope.message(), envelope.SerializeAsString()};
    }
  }
  return {status.error_code(), cut(message, TRAILER_BYTES_MAX, 0)};
}

}  // namespace korvel::proto
