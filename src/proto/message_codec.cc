#include "proto/message_codec.h"

#include <limits>

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>
#include <grpcpp/support/proto_buffer_reader.h>
#include <grpcpp/support/slice.h>

namespace korvel::proto {

grpc::Status decode(const grpc::ByteBuffer& bytes, google::protobuf::Message& message) {
  // The reader only looks at the buffer, but its constructor doesn't say so.
  grpc::ProtoBufferReader reader(const_cast<grpc::ByteBuffer*>(&bytes));
  if (reader.status().ok() && message.ParseFromZeroCopyStream(&reader)) return grpc::Status::OK;
  return {grpc::StatusCode::INTERNAL, "failed to decode Protobuf message"};
}

grpc::ByteBuffer encode(const google::protobuf::Message& message) {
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
