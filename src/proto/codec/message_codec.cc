#include "proto/codec/message_codec.h"

#include <limits>

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>
#include <google/protobuf/stubs/logging.h>
#include <grpcpp/support/proto_buffer_reader.h>
#include <grpcpp/support/slice.h>

#include "base/log.h"
#include "proto/codec/status_details.h"
#include "proto/codec/wire_check.h"

namespace korvel::proto {

namespace {

// Protobuf writes a line to the standard error for every string that isn't UTF-8, read or written.
// Whoever sends such messages would fill the node's log.
void quiet_protobuf() {
  static const auto previous = google::protobuf::SetLogHandler(
      [](google::protobuf::LogLevel level, const char*, int, const std::string& message) {
        const bool is_fatal = level == google::protobuf::LOGLEVEL_FATAL;
        base::log_event(is_fatal ? base::LogLevel::Error : base::LogLevel::Debug, "protobuf",
                        message);
      });
  static_cast<void>(previous);
}

grpc::Status undecodable(const std::string& cause) {
  return {grpc::StatusCode::INTERNAL, "failed to decode Protobuf message: " + cause};
}

}  // namespace

grpc::Status decode(const grpc::ByteBuffer& bytes, google::protobuf::Message& message,
                    base::RequestBudget& budget) {
  if (!bytes.Valid()) return undecodable("there is none");
  quiet_protobuf();
  // Readers only look at the buffer, but their constructor doesn't say so.
  auto* const buffer = const_cast<grpc::ByteBuffer*>(&bytes);
  const auto check = [&](StringCheck strings) {
    grpc::ProtoBufferReader input(buffer);
    return check_wire(input, bytes.Length(), *message.GetDescriptor(), strings);
  };

  if (const auto summary = check(StringCheck::SKIP)) {
    if (!budget.charge(summary->decoded_bytes)) return status_of(budget.end());
    grpc::ProtoBufferReader input(buffer);
    if (message.ParseFromZeroCopyStream(&input)) {
      if (summary->has_unknown_fields) message.DiscardUnknownFields();
      return grpc::Status::OK;
    }
  }
  // The first fault counts, and it can be a string in front of the one found.
  const auto fault = check(StringCheck::UTF8);
  return undecodable(fault ? "the parser refuses it" : fault.error());
}

grpc::ByteBuffer encode(const google::protobuf::Message& message) {
  quiet_protobuf();
  const size_t length = message.ByteSizeLong();
  if (length > static_cast<size_t>(std::numeric_limits<int>::max())) return {};
  const grpc::Slice slice(length);
  // A new slice belongs to nobody else yet; only its accessors are constant.
  google::protobuf::io::ArrayOutputStream array(const_cast<uint8_t*>(slice.begin()),
                                                static_cast<int>(length));
  google::protobuf::io::CodedOutputStream out(&array);
  out.SetSerializationDeterministic(true);
  message.SerializeWithCachedSizes(&out);
  out.Trim();
  return {&slice, 1};
}

}  // namespace korvel::proto
