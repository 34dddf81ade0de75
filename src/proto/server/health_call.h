// The standard health service: whether the node as a whole is ready. It is served here, because the
// library's own would bring threads that also poll the node's connections, and double what every
// other call costs.
//
// Threads: any thread may call.
#pragma once

#include <atomic>

#include "grpc/health/v1/health_service.pb.h"
#include "proto/server/report_call.h"

namespace korvel::proto {

class HealthService {
 public:
  using Request = grpc::health::v1::HealthCheckRequest;
  using Response = grpc::health::v1::HealthCheckResponse;

  void set_serving(bool serving) {
    if (is_serving_.exchange(serving) != serving) watchers_.wake();
  }
  void stop() { watchers_.stop(); }

  // Only the whole node has a status, and it has no name.
  grpc::Status check(Request& request, Response& response) {
    response.set_status(status_of(request));
    return response.status() == Response::SERVICE_UNKNOWN
               ? grpc::Status(grpc::StatusCode::NOT_FOUND, "unknown service")
               : grpc::Status::OK;
  }

 private:
  friend class HealthWatchCall;
  Response::ServingStatus status_of(const Request& request) const {
    if (!request.service().empty()) return Response::SERVICE_UNKNOWN;
    return is_serving_ ? Response::SERVING : Response::NOT_SERVING;
  }

  std::atomic<bool> is_serving_ = true;
  StandingCalls watchers_;
};

// Sends the status now and each time that it changes.
class HealthWatchCall final : public ReportCall {
 public:
  HealthWatchCall(ServerCall& call, const CallSettings& settings, HealthService& service)
      : ReportCall(call, settings, service.watchers_), service_(service) {}

 private:
  std::unique_ptr<google::protobuf::Message> empty_request() const override {
    return std::make_unique<HealthService::Request>();
  }
  std::chrono::milliseconds interval(const google::protobuf::Message& request) override {
    request_.CopyFrom(request);
    return std::chrono::days(1000);  // until it is woken
  }
  grpc::ByteBuffer report(std::chrono::milliseconds) override {
    HealthService::Response response;
    response.set_status(service_.status_of(request_));
    return encode(response);
  }

  HealthService& service_;
  HealthService::Request request_;
};

}  // namespace korvel::proto
