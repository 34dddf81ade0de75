// The gate in front of the node state. At most ENGINE_CALLS calls work on it at once in the whole
// process; one more is refused at once, never queued. No more than ENGINE_WRITES of them are
// writes, or reads that fetch a segment first: those can wait for a bucket as long as it pleases,
// and must not keep out who needs none.
//
// Threads: any. The work runs on the caller's thread, and no lock is held meanwhile.
#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <string_view>
#include <type_traits>
#include <utility>

#include "base/request_budget.h"
#include "proto/codec/status_details.h"
#include "server/common/error_status.h"
#include "server/common/server_error.h"

namespace korvel::server {

inline constexpr uint32_t ENGINE_CALLS = 256;
inline constexpr uint32_t ENGINE_WRITES = 192;

// One of these places, until it is destroyed.
class EngineCallPermit {
 public:
  // One of ENGINE_CALLS; Overloaded, if none is free.
  static Result<EngineCallPermit> take();
  // One of ENGINE_WRITES, which the call holds beside the other.
  static Result<EngineCallPermit> take_for_write();
  static Result<EngineCallPermit> take_for_fetch();

  EngineCallPermit(EngineCallPermit&& other) noexcept
      : free_places_(std::exchange(other.free_places_, nullptr)) {}
  EngineCallPermit& operator=(EngineCallPermit&&) = delete;
  ~EngineCallPermit();

 private:
  using Places = std::atomic<uint32_t>;
  explicit EngineCallPermit(Places& taken_from) : free_places_(&taken_from) {}
  static Result<EngineCallPermit> take_from(Places& free_places, std::string_view calls,
                                            uint32_t calls_max);

  Places* free_places_;  // nullptr once moved from
};

inline constexpr std::string_view ENGINE_TASK = "engine task panicked";

// INTERNAL, "{task}: {what}".
grpc::Status failed_task_status(std::string_view task, const std::exception& thrown);

// Runs `work`, which returns a Result, without a permit. Its error becomes that error's status, and
// what it throws a `failed_task_status`.
template <typename Work, typename T = typename std::invoke_result_t<Work>::value_type>
CallResult<T> run_task(std::string_view task, Work&& work) {
  try {
    Result<T> result = work();
    if (!result) return std::unexpected(into_status(result.error()));
    if constexpr (std::is_void_v<T>) {
      return {};
    } else {
      return std::move(*result);
    }
  } catch (const std::exception& thrown) {
    return std::unexpected(failed_task_status(task, thrown));
  }
}

// The same under a permit.
template <typename Work, typename T = typename std::invoke_result_t<Work>::value_type>
CallResult<T> engine_call(Work&& work) {
  const Result<EngineCallPermit> permit = EngineCallPermit::take();
  if (!permit) return std::unexpected(into_status(permit.error()));
  return run_task(ENGINE_TASK, std::forward<Work>(work));
}

// The error of work that is given up because the budget of its request is over. within() puts the
// request's own end in its place.
inline std::unexpected<ServerError> request_over() {
  return internal_failure("the request is over");
}

// Of the work for a request: once its budget is over, whatever else came of the work no longer
// counts.
template <typename T>
CallResult<T> within(const base::RequestBudget& budget, CallResult<T> result) {
  if (budget.is_over()) return std::unexpected(proto::status_of(budget.end()));
  return result;
}

}  // namespace korvel::server
