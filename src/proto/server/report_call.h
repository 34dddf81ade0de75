// A call that sends a report at once and a fresh one each interval, until the client goes or the
// server stops. Between two reports it waits on a timer and holds no thread.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_set>

#include "proto/server/single_request_call.h"

namespace korvel::proto {

class ReportCall;

// The calls that have no end of their own. Their lock is taken before the lock of a call.
class StandingCalls {
 public:
  // Wakes the calls for a new report.
  void wake();
  // Ends the calls, and those still to come.
  void stop();

 private:
  friend class ReportCall;
  void add(ReportCall& call);
  void remove(ReportCall& call);

  std::mutex mutex_;
  std::unordered_set<ReportCall*> calls_;
  bool has_stopped_ = false;
};

class ReportCall : public SingleRequestCall {
 public:
  ReportCall(ServerCall& call, const CallSettings& settings, StandingCalls& group)
      : SingleRequestCall(call, settings), group_(group) {}
  ~ReportCall() override { group_.remove(*this); }

 protected:
  // Reads the request: the time from one report, once it is sent, to the next.
  virtual std::chrono::milliseconds interval(const google::protobuf::Message& request) = 0;
  virtual grpc::ByteBuffer report(std::chrono::milliseconds interval) = 0;

 private:
  friend class StandingCalls;
  void wake();
  void end(const grpc::Status& status);

  void answer(grpc::ByteBuffer& request) override;
  grpc::Status start(grpc::ByteBuffer& request);
  void on_written(bool sent) override;
  void on_wake() override;
  void on_cancel() override { end(grpc::Status::CANCELLED); }
  // Waits for the next report, or finishes the call if its end has come.
  void go_on(std::unique_lock<std::mutex> lock);

  StandingCalls& group_;
  std::chrono::milliseconds interval_{};

  std::mutex mutex_;
  bool is_waiting_ = false;  // for the timer
  bool is_woken_ = false;    // the next report doesn't wait
  std::optional<grpc::Status> end_;
};

// The reports of the services; `Request` has an `interval_ms`.
template <typename Request>
class StatsCall final : public ReportCall {
 public:
  using Report = std::function<grpc::ByteBuffer(std::chrono::milliseconds interval)>;

  // `report` outlives the call.
  StatsCall(ServerCall& call, const CallSettings& settings, StandingCalls& group,
            const Report& report)
      : ReportCall(call, settings, group), report_(report) {}

 private:
  std::unique_ptr<google::protobuf::Message> empty_request() const override {
    return std::make_unique<Request>();
  }
  std::chrono::milliseconds interval(const google::protobuf::Message& request) override {
    const uint32_t asked_ms = static_cast<const Request&>(request).interval_ms();
    return std::chrono::milliseconds(asked_ms == 0 ? 2000 : std::max(asked_ms, 250U));
  }
  grpc::ByteBuffer report(std::chrono::milliseconds interval) override { return report_(interval); }

  const Report& report_;
};

}  // namespace korvel::proto
