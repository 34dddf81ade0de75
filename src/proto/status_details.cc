/*
 * Carries a typed detail inside a gRPC status, as a google.rpc.Status serialized into its error
 * details, and finds it again on the other side.
 */
#include "proto/status_details.h"

#include "google/rpc/status.pb.h"

namespace korvel::proto {

namespace {

grpc::Status detailed_status(grpc::StatusCode code, const std::string& message,
                             const google::protobuf::Message& detail) {
  google::rpc::Status envelope;
  envelope.set_code(code);
  envelope.set_message(message);
  envelope.add_details()->PackFrom(detail);
  // The code and message go out twice, here and in the envelope, so a client that ignores details
  // still gets them.
  return {code, message, envelope.SerializeAsString()};
}

template <typename Detail>
std::optional<Detail> detail_of(const grpc::Status& status) {
  google::rpc::Status envelope;
  // A status without details parses as an empty envelope, so it ends at the last return instead.
  if (!envelope.ParseFromString(status.error_details())) return std::nullopt;
  for (const google::protobuf::Any& any : envelope.details()) {
    // UnpackTo() fails for a detail of another type, which is skipped; the first that fits is
    // returned.
    if (Detail detail; any.UnpackTo(&detail)) return detail;
  }
  return std::nullopt;
}

}  // namespace

grpc::Status not_writer_status(const std::string& message, const v1::NotWriter& detail) {
  return detailed_status(grpc::StatusCode::FAILED_PRECONDITION, message, detail);
}

grpc::Status overloaded_status(const std::string& message, const v1::Overloaded& detail) {
  return detailed_status(grpc::StatusCode::UNAVAILABLE, message, detail);
}

// Only the type of the detail decides; the status code is not looked at.
std::optional<v1::NotWriter> not_writer_detail(const grpc::Status& status) {
  return detail_of<v1::NotWriter>(status);
}

std::optional<v1::Overloaded> overloaded_detail(const grpc::Status& status) {
  return detail_of<v1::Overloaded>(status);
}

grpc::Status sendable(grpc::Status status) { return status; }

}  // namespace korvel::proto
