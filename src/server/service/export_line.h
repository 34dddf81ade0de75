// Who may export: only so many clients at a time, for each can rest with several pages on its way.
// The others wait in line before their first page, where they have nothing to lose.
//
// Threads: any.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>

#include "base/request_budget.h"

namespace korvel::server {

class ExportLine {
 private:
  struct Leave {
    void operator()(ExportLine* line) const { line->leave(); }
  };

 public:
  // Held for as long as it lives.
  using Place = std::unique_ptr<ExportLine, Leave>;

  // No client waits longer than `patience`, for those before it may rest for ever.
  ExportLine(size_t places, std::chrono::milliseconds patience)
      : places_(places), patience_(patience) {}

  // Waits its turn: first come, first served. nullptr if that takes too long, the line is too long
  // or the client has gone.
  Place enter(const base::RequestBudget& budget);

  size_t places() const { return places_; }

 private:
  void leave();

  const size_t places_;
  const std::chrono::milliseconds patience_;

  std::mutex mutex_;  // guards the fields below
  std::condition_variable changed_;
  size_t taken_ = 0;
  std::set<uint64_t> waiting_;  // their tickets
  uint64_t tickets_issued_ = 0;
};

}  // namespace korvel::server
