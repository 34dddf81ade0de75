#include "server/jobs/seal_sweep.h"

#include <cstdio>
#include <utility>

#include <fmt/core.h>

#include "base/log.h"
#include "server/state/engine.h"
#include "server/state/seals.h"
#include "server/state/writer_role.h"

namespace korvel::server {
namespace {

constexpr size_t UNMERGED_SEGMENTS_MAX = 1'000;
// Each with its own sweep: only a seal reopens a namespace whose seal has failed, and one upload
// that isn't answered must not keep the others closed.
constexpr size_t SWEEPERS = 2;

// A resting tail becomes a small segment. Where nothing merges or drops segments these would pile
// up for as long as somebody writes now and then; the journal keeps the documents as well.
bool rests_until_due(const Engine& engine, const NamespaceView& view) {
  return !engine.options().bucket && view.ttl_ms == 0 &&
         view.sealed().size() > UNMERGED_SEGMENTS_MAX;
}

}  // namespace

void SealSweep::pass(const StopFlag& stop) {
  const base::Clock& clock = engine_.clock();
  for (;;) {
    seal_resting_tails(stop);
    const std::chrono::nanoseconds next_look = clock.monotonic() + interval_;
    do {
      if (stop.stop_requested() || !seal_due_tails(stop)) return;
    } while (clock.monotonic() < next_look);
  }
}

std::vector<SharedView> SealSweep::written_views() {
  // A lease that any other node holds is borrowed for a merge, and a seal could outlast that.
  if (!is_writer_node(engine_.options())) return {};
  auto views = engine_.list_namespaces();
  const auto written = engine_.namespace_names();
  if (!views || !written) return {};
  std::erase_if(*views, [&](const SharedView& view) { return !written->contains(view->name); });
  return std::move(*views);
}

void SealSweep::seal_resting_tails(const StopFlag& stop) {
  failed_.clear();
  const std::map<std::string, size_t> before = std::exchange(tail_lengths_, {});
  for (const SharedView& view : written_views()) {
    if (view->tail.empty() || rests_until_due(engine_, *view) || stop.stop_requested()) continue;
    tail_lengths_[view->name] = view->tail.size();
    const auto seen = before.find(view->name);
    if (seen != before.end() && seen->second == view->tail.size()) seal(view->name);
  }
}

bool SealSweep::seal_due_tails(const StopFlag& stop) {
  bool any_due = false;
  for (const SharedView& view : written_views()) {
    if (stop.stop_requested()) break;
    if (view->tail.empty() || !is_seal_due(view->tail, engine_.options()) ||
        failed_.contains(view->name)) {
      continue;
    }
    any_due = true;
    seal(view->name);
  }
  return any_due;
}

void SealSweep::seal(const std::string& name) {
  const Status sealed = engine_.seal(name);
  if (sealed) {
    tail_lengths_.erase(name);
    return;
  }
  failed_.insert(name);
  const std::string cause = sealed.error().message();
  base::log_event(base::LogLevel::Warn, "server", "seal sweep failed",
                  {{"namespace", name}, {"error", cause}});
  fmt::print(stderr, "korvel: seal sweep of {} failed: {}\n", name, cause);
}

Result<JobHandle> start_seal_sweep(Engine& engine, std::chrono::milliseconds interval) {
  return JobHandle::start(
      "korvel-seal-sweep", interval, JobHandle::FirstPass::AtOnce,
      [sweep = SealSweep(engine, interval)](const StopFlag& stop) mutable { sweep.pass(stop); },
      SWEEPERS);
}

}  // namespace korvel::server
