/*
 * Two process-wide counters of free places back the permits: taking one lowers a counter, and the
 * permit's destructor raises it again. Writes and fetches draw on the same counter, so either kind
 * can use up the places of the other.
 */
#include "server/common/engine_call.h"

#include <fmt/format.h>

namespace korvel::server {
namespace {

constexpr uint64_t RETRY_AFTER_MS = 50;

std::atomic<uint32_t> free_calls{ENGINE_CALLS};
std::atomic<uint32_t> free_writes{ENGINE_WRITES};

}  // namespace

Result<EngineCallPermit> EngineCallPermit::take() {
  return take_from(free_calls, "engine calls", ENGINE_CALLS);
}

Result<EngineCallPermit> EngineCallPermit::take_for_write() {
  return take_from(free_writes, "writes", ENGINE_WRITES);
}

Result<EngineCallPermit> EngineCallPermit::take_for_fetch() {
  return take_from(free_writes, "writes and fetches", ENGINE_WRITES);
}

Result<EngineCallPermit> EngineCallPermit::take_from(Places& free_places, std::string_view calls,
                                                     uint32_t calls_max) {
  uint32_t seen = free_places.load(std::memory_order_relaxed);
  // A failed exchange reloads `seen`, so the loop tries again with the current count and gives up
  // once that is 0. Subtracting without the check would wrap an empty counter round to a huge one.
  while (seen > 0) {
    if (free_places.compare_exchange_weak(seen, seen - 1, std::memory_order_relaxed)) {
      return EngineCallPermit(free_places);
    }
  }
  return std::unexpected(ServerError::Overloaded{
      "engine", RETRY_AFTER_MS, fmt::format("concurrent {} capped at {}", calls, calls_max)});
}

EngineCallPermit::~EngineCallPermit() {
  // A permit that was moved from holds nullptr, so a place goes back only once.
  if (free_places_ != nullptr) free_places_->fetch_add(1, std::memory_order_relaxed);
}

grpc::Status failed_task_status(std::string_view task, const std::exception& thrown) {
  return {grpc::StatusCode::INTERNAL, fmt::format("{}: {}", task, thrown.what())};
}

}  // namespace korvel::server
