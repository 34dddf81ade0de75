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

#include "proto/server/client_stream_call.h"
#include "proto/server/health_call.h"
#include "proto/server/report_call.h"
#include "proto/server/rpc_server.h"
#include "proto/server/server_stream_call.h"
#include "proto/server/unary_call.h"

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

// The threads that methods run on. A method waits for other nodes only where they serve it on a
// pool further down: nodes whose clients use up all threads still answer each other.
struct CallPools {
  std::unique_ptr<CallPool> calls;    // of clients
  std::unique_ptr<CallPool> streams;  // to clients, which hold a thread while they read slowly
  std::unique_ptr<CallPool> peers;    // what a node asks another in a client's call
  std::unique_ptr<CallPool> local;    // what needs no other node
};

// Binds the methods of one service. They run on `pool` unless bound with another.
template <typename Service>
class ServiceMethods {
 public:
  ServiceMethods(MethodTable& table, const char* name, Service& service, size_t receive_limit,
                 CallPool& pool)
      : table_(table),
        name_(std::string("/") + name + "/"),
        service_(service),
        settings_{pool, receive_limit} {}

  template <typename Request, typename Response, typename... Budget>
  void unary(const char* name, grpc::Status (Service::*method)(Request&, Response&, Budget&...)) {
    add<UnaryCall<Service, Request, Response, Budget...>>(settings_.pool, name, std::ref(service_),
                                                          method);
  }

  template <typename Request, typename Response>
  void client_stream(const char* name,
                     std::unique_ptr<RequestSink<Request, Response>> (Service::*method)()) {
    add<ClientStreamCall<Service, Request, Response>>(settings_.pool, name, std::ref(service_),
                                                      method);
  }

  template <typename Request, typename Response, typename... Budget>
  void server_stream(CallPool& pool, const char* name, size_t messages_max,
                     grpc::Status (Service::*method)(Request&, ResponseStream<Response>&,
                                                     Budget&...)) {
    add<ServerStreamCall<Service, Request, Response, Budget...>>(pool, name, std::ref(service_),
                                                                 method, messages_max);
  }

  // `report(service, interval)` gives a response.
  template <typename Request, typename Report>
  void reports(CallPool& pool, const char* name, StandingCalls& group, Report report) {
    typename StatsCall<Request>::Report encoded = [&service = service_, report](auto interval) {
      return encode(report(service, interval));
    };
    add<StatsCall<Request>>(pool, name, std::ref(group), std::move(encoded));
  }

  // A ReportCall of the service's own.
  template <typename Call>
  void report_call(const char* name) {
    add<Call>(settings_.pool, name, std::ref(service_));
  }

 private:
  template <typename Call, typename... Arguments>
  void add(CallPool& pool, const char* method, Arguments... arguments) {
    table_.add(name_ + method,
               [=, settings = CallSettings{pool, settings_.receive_limit}](ServerCall& call) {
                 return std::make_unique<Call>(call, settings, arguments...);
               });
  }

  MethodTable& table_;
  const std::string name_;  // with the slashes around it
  Service& service_;
  const CallSettings settings_;
};

// All methods of the node. `services` may lack some.
void bind_methods(MethodTable& table, const Services& services, HealthService& health,
                  StandingCalls& reports, const CallPools& pools);

}  // namespace korvel::proto
