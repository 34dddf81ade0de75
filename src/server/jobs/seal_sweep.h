// Seals what no write will: tails that have come to rest, whatever their length, and tails that
// are due, such as the backlog that a large ingest leaves behind. Where small segments would pile
// up, a tail at rest waits until it is due. What an earlier tenure has left waits for neither.
#pragma once

#include <chrono>
#include <cstddef>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "server/common/job_handle.h"
#include "server/common/server_error.h"
#include "server/view/namespace_view.h"

namespace korvel::server {

class Engine;

// Threads: any. Those that run a pass at once share the work.
class SealSweep {
 public:
  SealSweep(Engine& engine, std::chrono::milliseconds interval)
      : engine_(engine), interval_(interval) {}

  // Seals the tails whose length is that of the last look, and those with documents of an earlier
  // tenure. Then seals those that are due, in turns, until none is, looking again once an interval.
  // A failed seal waits for the next look.
  void pass(const StopFlag& stop);

 private:
  std::vector<SharedView> written_views();
  void look();
  // One of those that the last look has found to be sealed, whatever their length.
  std::optional<std::string> take_resting();
  // Returns whether any was due.
  bool seal_due_tails(const StopFlag& stop);
  void seal(const std::string& name);

  Engine& engine_;
  const std::chrono::milliseconds interval_;

  std::mutex mutex_;  // guards the fields below
  // Monotonic. The others are all since then.
  std::chrono::nanoseconds looked_at_ = std::chrono::nanoseconds::min();
  std::map<std::string, size_t> tail_lengths_;
  std::set<std::string> resting_;
  std::set<std::string> failed_;
};

Result<JobHandle> start_seal_sweep(Engine& engine, std::chrono::milliseconds interval);

}  // namespace korvel::server
