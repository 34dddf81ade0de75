/*
 * Goes through the namespaces that a node knows and merges their small segments, a few per turn.
 * Each merge is planned from a view, claimed in the bucket, given its absent inputs and executed,
 * and the view is then read again for the next plan. Namespaces that this node doesn't write take
 * the same turn under a borrowed lease. A merge that fails is backed off and ends only its turn,
 * while an error in claiming ends the pass.
 */
#include "server/jobs/merge_sweep.h"

#include <algorithm>
#include <cstdio>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include <fmt/core.h>

#include "base/log.h"
#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/bucket/job_claim.h"
#include "server/residency/residency.h"
#include "server/state/engine.h"
#include "server/state/merges.h"

namespace korvel::server {
namespace {

using base::log_event;
using base::LogLevel;
using storage::MergePlan;

// A namespace with far too many segments takes several passes, and so holds up no other.
constexpr int MERGES_PER_TURN_MAX = 4;
// Looked at only between merges: one that begins after 599 seconds still runs to its end.
constexpr std::chrono::seconds TURN_TIME{600};

// Damaged data does not mend within a minute.
std::chrono::seconds back_off_for(const ServerError& error) {
  using storage::StorageError;
  // Null for an error that isn't from storage, which then counts as passing trouble and waits 60
  // seconds.
  const auto* stored = error.as<ServerError::Storage>();
  const bool is_damage = stored != nullptr && (stored->cause.is<StorageError::KeyDecode>() ||
                                               stored->cause.is<StorageError::ValueDecode>() ||
                                               stored->cause.is<StorageError::Corrupt>() ||
                                               stored->cause.is<StorageError::CorruptSegment>() ||
                                               stored->cause.is<StorageError::LimitExceeded>());
  return std::chrono::seconds(is_damage ? 900 : 60);
}

// Lives for a single pass and keeps references to the engine and the stop flag, so both must
// outlast run().
class MergePass {
 public:
  MergePass(Engine& engine, ClaimRenewal renewal, const StopFlag& stop)
      : engine_(engine), merges_(engine.merges()), renewal_(renewal), stop_(stop) {}

  Status run() {
    KORVEL_TRY(written, engine_.namespace_names());
    KORVEL_TRY(views, engine_.list_namespaces());
    for (const SharedView& view : views)
      KORVEL_TRY_VOID(written.contains(view->name) ? take_turn(view) : take_borrowed_turn(*view));
    return {};
  }

 private:
  // None as well for a plan that is backed off, and after a request to stop.
  Result<std::optional<MergePlan>> next_plan(const NamespaceView& view) {
    if (stop_.stop_requested()) return std::nullopt;
    KORVEL_TRY(plan, merges_.plan_merge(view));
    // Backoff goes by the set of inputs, under the same key as the claim, so a plan over other
    // inputs isn't held back by an earlier failure.
    if (plan && merges_.merge_backed_off(claim_key(plan->inputs))) plan.reset();
    return plan;
  }

  Status take_borrowed_turn(const NamespaceView& known) {
    // Plans on the known view first, so that no lease is borrowed where there is nothing to merge.
    // This plan only answers that question: take_turn plans again on the view that comes with the
    // lease, which may be newer.
    KORVEL_TRY(plan, next_plan(known));
    if (!plan) return {};
    const Result<SharedView> view = merges_.borrow_lease(known.name);
    if (!view) return {};  // as a rule, another node writes it
    // An error of the turn is kept until the lease has been returned. Passing it on at once would
    // shut out the namespace's writer until the lease expired.
    const Status turn = take_turn(*view);
    std::ignore = merges_.return_lease(known.name);  // or it expires
    return turn;
  }

  Status take_turn(SharedView view) {
    const std::chrono::nanoseconds ends_at = engine_.clock().monotonic() + TURN_TIME;
    for (int i = 0; i < MERGES_PER_TURN_MAX && engine_.clock().monotonic() < ends_at; ++i) {
      KORVEL_TRY(plan, next_plan(*view));
      if (!plan) break;
      KORVEL_TRY(merged, claim_and_merge(*view, *plan));
      if (!merged) break;
      // The old view still lists the inputs just merged, so a second plan made from it would name
      // segments that have been replaced.
      const Result<SharedView> next = engine_.view(view->name);
      if (!next) break;
      view = *next;
    }
    return {};
  }

  // Returns whether the merge was done here.
  Result<bool> claim_and_merge(const NamespaceView& view, const MergePlan& plan) {
    const std::string key = claim_key(plan.inputs);
    KORVEL_TRY(claim, JobClaim::claim_job(engine_.cas()->bucket(), engine_.clock(),
                                          engine_.node_id(), "merge", key));
    // Somebody else has the claim, which is no error. False ends the turn, as planning again from
    // the same view would lead to the same claim.
    if (!claim) return false;
    announce(plan);
    // If renewal can't be started, the merge goes on without a claim: at worst a peer repeats the
    // work, as the warning below explains. From here on claim may be empty, hence the check before
    // lost().
    if (renewal_ == ClaimRenewal::InBackground && !claim->keep_alive()) claim.reset();

    // The failure stops here and becomes false, so the pass goes on to the next namespace.
    if (const Status merged = hydrate_and_merge(view, plan); !merged) {
      back_off(plan, key, merged.error());
      return false;
    }
    if (claim && claim->lost()) {
      log_event(LogLevel::Warn, "server",
                "merge claim was lost while the merge ran; a peer may have done the same work. The "
                "output is content-addressed and the root CAS picks one winner, so this is wasted "
                "effort rather than a correctness problem",
                {{"namespace", view.name}});
    }
    return true;
  }

  static void announce(const MergePlan& plan) {
    log_event(LogLevel::Info, "server", "merge claimed",
              {{"namespace", plan.namespace_name},
               {"inputs", plan.inputs.size()},
               {"cluster_key", plan.cluster_key},
               {"documents", plan.doc_count}});
    fmt::print(stderr, "merge: {} bucket {} inputs={} docs={}\n", plan.namespace_name,
               plan.cluster_key, plan.inputs.size(), plan.doc_count);
  }

  Status hydrate_and_merge(const NamespaceView& view, const MergePlan& plan) {
    std::vector<SealedSegment> inputs;
    for (const SealedSegment& segment : view.sealed())
      if (std::ranges::count(plan.inputs, segment.record.segment) != 0) inputs.push_back(segment);
    Residency& residency = *engine_.residency();
    // Pinned before hydrating and held until this function returns, so that no input is evicted
    // between its download and its use in execute_merge.
    const EvictionLedger::Pins pins = residency.pin_for_merge(plan.inputs);
    if (const uint64_t hydrated = residency.hydrate_for_use({view.name, inputs}); hydrated != 0) {
      fmt::print(stderr, "merge: hydrated {} absent input segment(s) for {} bucket {}\n", hydrated,
                 view.name, plan.cluster_key);
    }
    return merges_.execute_merge(plan);
  }

  void back_off(const MergePlan& plan, const std::string& key, const ServerError& error) {
    const std::chrono::seconds wait = back_off_for(error);
    // The key must be the one that next_plan looks up, or the same plan would be tried again at
    // once.
    merges_.record_merge_failure(key, wait);
    const std::string cause = error.message();
    log_event(LogLevel::Warn, "server", "merge failed; plan backed off",
              {{"namespace", plan.namespace_name}, {"error", cause}, {"backoff_s", wait.count()}});
    fmt::print(stderr, "merge failed ({}): {} — this input set backs off {}s\n",
               plan.namespace_name, cause, wait.count());
  }

  Engine& engine_;
  Merges& merges_;
  const ClaimRenewal renewal_;
  const StopFlag& stop_;
};

}  // namespace

Status merge_pass(Engine& engine, ClaimRenewal renewal, const StopFlag& stop) {
  // claim_and_merge dereferences cas() unchecked, so an engine without a bucket must not get past
  // this point.
  return engine.cas() == nullptr ? Status() : MergePass(engine, renewal, stop).run();
}

Result<JobHandle> start_merge_sweep(Engine& engine, std::chrono::milliseconds interval) {
  // Refers to engine, which must outlive the job. A pass that fails is only reported and doesn't
  // end the job.
  const auto pass = [&engine](const StopFlag& stop) {
    const Status passed = merge_pass(engine, ClaimRenewal::InBackground, stop);
    if (passed) return;
    const std::string cause = passed.error().message();
    log_event(LogLevel::Warn, "server", "merge pass failed", {{"error", cause}});
    fmt::print(stderr, "korvel: merge pass failed: {}\n", cause);
  };
  return JobHandle::start("korvel-merge", interval, JobHandle::FirstPass::AtOnce, pass);
}

}  // namespace korvel::server
