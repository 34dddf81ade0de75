#include "server/common/engine_call.h"

#include <atomic>

#include <fmt/format.h>

namespace korvel::server {
namespace {

constexpr uint64_t RETRY_AFTER_MS = 50;

std::atomic<uint32_t> free_permits{ENGINE_CALLS};

}  // namespace

Result<EngineCallPermit> EngineCallPermit::take() {
  uint32_t seen = free_permits.load(std::memory_order_relaxed);
  while (seen > 0) {
    if (free_permits.compare_exchange_weak(seen, seen - 1, std::memory_order_relaxed)) {
      return EngineCallPermit();
    }
  }
  return std::unexpected(ServerError::Overloaded{
      "engine", RETRY_AFTER_MS, fmt::format("concurrent engine calls capped at {}", ENGINE_CALLS)});
}

EngineCallPermit::~EngineCallPermit() {
  if (held_) free_permits.fetch_add(1, std::memory_order_relaxed);
}

grpc::Status failed_task_status(std::string_view task, const std::exception& thrown) {
  return {grpc::StatusCode::INTERNAL, fmt::format("{}: {}", task, thrown.what())};
}

}  // namespace korvel::server
