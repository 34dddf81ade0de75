#include "server/service/export_line.h"

#include <algorithm>

namespace korvel::server {
namespace {

// Each holds a thread, and few can be started where there is little memory.
constexpr size_t WAITING_PER_PLACE = 16;
constexpr size_t WAITING_MAX = 1024;

// How often a client that waits is looked after: nobody tells when it goes.
constexpr std::chrono::milliseconds CLIENT_CHECK_INTERVAL{100};

}  // namespace

ExportLine::Place ExportLine::enter(const base::RequestBudget& budget) {
  const auto deadline = std::chrono::steady_clock::now() + patience_;
  std::unique_lock lock(mutex_);
  if (waiting_.size() >= std::min(places_ * WAITING_PER_PLACE, WAITING_MAX)) return nullptr;
  const uint64_t ticket = ++tickets_issued_;
  waiting_.insert(ticket);
  const auto is_next = [&] { return taken_ < places_ && *waiting_.begin() == ticket; };
  while (!changed_.wait_for(lock, CLIENT_CHECK_INTERVAL, is_next) && !budget.is_over() &&
         std::chrono::steady_clock::now() < deadline) {
  }
  const bool has_entered = is_next();
  waiting_.erase(ticket);
  taken_ += has_entered ? 1 : 0;
  changed_.notify_all();
  return Place(has_entered ? this : nullptr);
}

void ExportLine::leave() {
  const std::lock_guard lock(mutex_);
  --taken_;
  changed_.notify_all();
}

}  // namespace korvel::server
