// Which path leads to which method of which service, and by which kind of call.
//
// Filled before the server starts, then only read, by any thread. Outlives the calls.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "proto/client_stream_call.h"
#include "proto/health_call.h"
#include "proto/report_call.h"
#include "proto/rpc_server.h"
#include "proto/server_stream_call.h"
#include "proto/unary_call.h"

namespace korvel::proto {

class MethodTable {
 public:
  using Begin = std::function<std::unique_ptr<CallHandler>(ServerCall& call)>;

  void add(std::string path, Begin begin) { methods_.emplace(std::move(path), std::move(begin)); }

  // Paths are compared byte for byte. None if there is no such method.
  std::unique_ptr<CallHandler> begin(std::string_view path, ServerCall& call) const {
    const auto method = methods_.find(path);
    return method == methods_.end() ? nullptr : method->second(call);
  }

 private:
  struct PathHash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  std::unordered_map<std::string, Begin, PathHash, std::equal_to<>> methods_;
};

// The threads that methods run on. Clients that read slowly hold threads of `streams`, which must
// not keep other calls from running.
struct CallPools {
  std::unique_ptr<CallPool> calls;
  std::unique_ptr<CallPool> streams;
  std::unique_ptr<CallPool> reports;
};

// Binds the methods of one service.
template <typename Service>
class ServiceMethods {
 public:
  ServiceMethods(MethodTable& table, const char* name, Service& service, const CallPools& pools,
                 size_t receive_limit)
      : table_(table),
        name_(std::string("/") + name + "/"),
        service_(service),
        pools_(pools),
        limit_(receive_limit) {}

  template <typename Request, typename Response>
  void unary(const char* name, grpc::Status (Service::*method)(Request&, Response&)) {
    add<UnaryCall<Service, Request, Response>>(name, *pools_.calls, std::ref(service_), method);
  }

  template <typename Request, typename Response>
  void client_stream(const char* name,
                     std::unique_ptr<RequestSink<Request, Response>> (Service::*method)()) {
    add<ClientStreamCall<Service, Request, Response>>(name, *pools_.calls, std::ref(service_),
                                                      method);
  }

  template <typename Request, typename Response>
  void server_stream(const char* name, size_t messages_max,
                     grpc::Status (Service::*method)(Request&, ResponseStream<Response>&)) {
    add<ServerStreamCall<Service, Request, Response>>(name, *pools_.streams, std::ref(service_),
                                                      method, messages_max);
  }

  // `report(service, interval)` gives a response.
  template <typename Request, typename Report>
  void reports(const char* name, StandingCalls& group, Report report) {
    typename StatsCall<Request>::Report encoded = [&service = service_, report](auto interval) {
      return encode(report(service, interval));
    };
    add<StatsCall<Request>>(name, *pools_.reports, std::ref(group), std::move(encoded));
  }

  // A ReportCall of the service's own.
  template <typename Call>
  void report_call(const char* name) {
    add<Call>(name, *pools_.reports, std::ref(service_));
  }

 private:
  template <typename Call, typename... Arguments>
  void add(const char* method, CallPool& pool, Arguments... arguments) {
    table_.add(name_ + method, [=, settings = CallSettings{pool, limit_}](ServerCall& call) {
      return std::make_unique<Call>(call, settings, arguments...);
    });
  }

  MethodTable& table_;
  const std::string name_;  // with the slashes around it
  Service& service_;
  const CallPools& pools_;
  const size_t limit_;
};

// All methods of the node. `services` may lack some.
void bind_methods(MethodTable& table, const Services& services, HealthService& health,
                  StandingCalls& reports, const CallPools& pools);

}  // namespace korvel::proto
