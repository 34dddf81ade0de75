// Seals what no write will: tails that have come to rest, whatever their length, and tails that
// are due, such as the backlog that a large ingest leaves behind. Where small segments would pile
// up, a tail at rest waits until it is due.
#pragma once

#include <chrono>
#include <cstddef>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "server/common/job_handle.h"
#include "server/common/server_error.h"
#include "server/view/namespace_view.h"

namespace korvel::server {

class Engine;

// Threads: one at a time.
class SealSweep {
 public:
  SealSweep(Engine& engine, std::chrono::milliseconds interval)
      : engine_(engine), interval_(interval) {}

  // Seals the tails whose length is that of the last look. Then seals those that are due, in turns,
  // until none is, looking again once an interval. A failed seal waits for the next look.
  void pass(const StopFlag& stop);

 private:
  std::vector<SharedView> written_views();
  void seal_resting_tails(const StopFlag& stop);
  // Returns whether any was due.
  bool seal_due_tails(const StopFlag& stop);
  void seal(const std::string& name);

  Engine& engine_;
  const std::chrono::milliseconds interval_;
  // Both since the last look.
  std::map<std::string, size_t> tail_lengths_;
  std::set<std::string> failed_;
};

Result<JobHandle> start_seal_sweep(Engine& engine, std::chrono::milliseconds interval);

}  // namespace korvel::server
