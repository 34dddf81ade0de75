#include "server/jobs/seal_sweep.h"

#include <cstdio>
#include <memory>
#include <utility>

#include <fmt/core.h>

#include "base/log.h"
#include "server/state/engine.h"
#include "server/state/seals.h"
#include "server/state/writer_role.h"

namespace korvel::server {
namespace {

constexpr size_t UNMERGED_SEGMENTS_MAX = 1'000;
// Only a seal reopens a namespace whose seal has failed, and one upload that isn't answered must
// not keep the others closed.
constexpr size_t SWEEPERS = 2;

// A resting tail becomes a small segment. Where nothing merges or drops segments these would pile
// up for as long as somebody writes now and then; the journal keeps the documents as well.
bool rests_until_due(const Engine& engine, const NamespaceView& view) {
  return !engine.options().bucket && view.ttl_ms == 0 &&
         view.sealed().size() > UNMERGED_SEGMENTS_MAX;
}

// No flush uploads what an earlier tenure has written, so this node's journal may have the only
// copy. And until it is sealed, a former writer can't tell whether a write that is repeated there
// is stored.
bool has_earlier_tenure(const NamespaceView& view) {
  return epoch_of(*view.tail.docs().front()) < view.epoch;
}

}  // namespace

void SealSweep::pass(const StopFlag& stop) {
  const base::Clock& clock = engine_.clock();
  for (;;) {
    look();
    while (const std::optional<std::string> name = take_resting()) {
      if (stop.stop_requested()) return;
      seal(*name);
    }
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

void SealSweep::look() {
  const std::vector<SharedView> views = written_views();
  const std::lock_guard lock(mutex_);
  // Another thread may have looked just now, and a moment without a write is no rest.
  const std::chrono::nanoseconds now = engine_.clock().monotonic();
  if (now - interval_ / 2 < looked_at_) return;
  looked_at_ = now;
  failed_.clear();
  resting_.clear();
  const std::map<std::string, size_t> before = std::exchange(tail_lengths_, {});
  for (const SharedView& view : views) {
    if (view->tail.empty() || rests_until_due(engine_, *view) || engine_.is_sealing(view->name))
      continue;
    tail_lengths_[view->name] = view->tail.size();
    const auto seen = before.find(view->name);
    const bool has_grown = seen == before.end() || seen->second != view->tail.size();
    if (!has_grown || has_earlier_tenure(*view)) resting_.insert(view->name);
  }
}

std::optional<std::string> SealSweep::take_resting() {
  const std::lock_guard lock(mutex_);
  if (resting_.empty()) return std::nullopt;
  return std::move(resting_.extract(resting_.begin()).value());
}

bool SealSweep::seal_due_tails(const StopFlag& stop) {
  bool any_due = false;
  for (const SharedView& view : written_views()) {
    if (stop.stop_requested()) break;
    if (view->tail.empty() || !is_seal_due(view->tail, engine_.options())) continue;
    {
      const std::lock_guard lock(mutex_);
      if (failed_.contains(view->name)) continue;
    }
    any_due = true;
    seal(view->name);
  }
  return any_due;
}

void SealSweep::seal(const std::string& name) {
  const Status sealed = engine_.seal(name);
  {
    const std::lock_guard lock(mutex_);
    if (sealed) {
      tail_lengths_.erase(name);
    } else {
      failed_.insert(name);
    }
  }
  if (sealed) return;
  const std::string cause = sealed.error().message();
  base::log_event(base::LogLevel::Warn, "server", "seal sweep failed",
                  {{"namespace", name}, {"error", cause}});
  fmt::print(stderr, "korvel: seal sweep of {} failed: {}\n", name, cause);
}

Result<JobHandle> start_seal_sweep(Engine& engine, std::chrono::milliseconds interval) {
  return JobHandle::start(
      "korvel-seal-sweep", interval, JobHandle::FirstPass::AtOnce,
      [sweep = std::make_shared<SealSweep>(engine, interval)](const StopFlag& stop) {
        sweep->pass(stop);
      },
      SWEEPERS);
}

}  // namespace korvel::server
