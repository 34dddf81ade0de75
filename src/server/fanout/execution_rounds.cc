/*
 * Gathers the answers for a query's segments and its tail by asking nodes in rounds. Each round
 * splits the pending segments by the member whose turn it is, runs this node's share first, sends
 * the rest out and then waits for the replies. Segments that a reply leaves unanswered go back to
 * the pending list and so to another member in the next round; the tail has its own flag and its
 * own address. Every answer, local or remote, enters through absorb(), and the score floor it may
 * raise goes out with later requests.
 */
#include "server/fanout/execution_rounds.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/log.h"
#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/common/engine_call.h"
#include "server/fanout/late_hydrations.h"
#include "server/fanout/peer_work.h"
#include "server/fanout/peers.h"
#include "server/fanout/wire_plan.h"
#include "server/state/engine.h"

namespace korvel::server::fanout {
namespace {

using base::LogLevel;
using coordinator::UnitDigest;
using UnitList = std::vector<UnitDigest>;

// The units that one node is asked for in one request.
struct Group {
  UnitList units;
  std::optional<Member> member;  // none for the holder of the tail
  Reply<wire::ExecuteWorkResponse> reply;
};

// Why a call gave no outcomes at all; none if it did.
std::optional<std::string> failure_of(const PeerResult<wire::ExecuteWorkResponse>& response) {
  if (!response) return response.error();
  if (response->refusal() == wire::WORK_NOT_WRITER_TAIL) return "refused: NotWriterTail";
  if (response->refusal() == wire::WORK_UNKNOWN_NAMESPACE) return "refused: UnknownNamespace";
  return std::nullopt;
}

class ExecutionRounds {
 public:
  ExecutionRounds(Engine& engine, PreparedQuery& query, const index::PinnedStats& stats,
                  Peers& peers, wire::WirePlan plan)
      : engine_(engine),
        query_(query),
        stats_(stats),
        peers_(peers),
        gathered_(query.plan.k),
        pending_(query.sealed_segments),
        tail_holder_(query.writer_hint.address) {
    request_.set_namespace_(query.view->name);
    *request_.mutable_plan() = std::move(plan);
    *request_.mutable_stats() = wire::encode_stats(stats);
  }

  Result<Gathered> run(LateHydrations& hydrations) && {
    while ((!pending_.empty() || tail_pending_) && round_ < round_limit()) {
      // A spent budget fails the whole query, even with results in hand; running out of rounds
      // doesn't.
      if (query_.plan.budget->is_over()) return request_over();
      ++round_;
      KORVEL_TRY_VOID(run_round());
    }
    if (!pending_.empty()) hydrations.offer(*query_.view, pending_);
    return std::move(gathered_);
  }

 private:
  // One round more than there are members, so that a re-routed tail can still get its turn after
  // the last round for segments. A node alone gets max(1, 2) + 1 = 3 rounds.
  size_t round_limit() const { return std::max<size_t>(query_.members.size(), 2) + 1; }

  // Leaves pending the orphans, which every member has been asked for.
  std::map<Member, UnitList> route() {
    std::map<Member, UnitList> shares;
    Members& members = query_.members;
    if (round_ > members.size()) return shares;
    // Emptied while it is routed: during the round, retry() refills the list for the next one.
    for (const base::ContentDigest& segment : std::exchange(pending_, {})) {
      // With 3 members a segment goes to peer_holders()[0] in round 1, to [1] in round 2 and to
      // this node in round 3. The index relies on a list that has every peer in it.
      const Member member =
          round_ == members.size() ? members.self() : members.peer_holders(segment)[round_ - 1];
      shares[member].push_back(UnitDigest::sealed(segment));
    }
    return shares;
  }

  Status run_round() {
    std::map<Member, UnitList> shares = route();
    // Cleared before the tail is asked; await() or absorb() sets it again if another try is due.
    const bool runs_tail = std::exchange(tail_pending_, false);
    // Before the requests go out, so that they carry the floor that these hits give.
    if (const auto own = shares.extract(query_.members.self()))
      KORVEL_TRY_VOID(run_here(own.mapped()));

    std::vector<Group> groups;
    for (auto& [member, units] : shares)
      groups.push_back(send(std::move(units), member, query_.members.address(member)));
    if (runs_tail && tail_holder_) {
      groups.push_back(send({UnitDigest::tail()}, std::nullopt, *tail_holder_));
    } else if (runs_tail) {
      KORVEL_TRY_VOID(run_here({UnitDigest::tail()}));
    }
    // All requests are out before the first wait, so the nodes can work side by side.
    for (Group& group : groups) await(group);
    return {};
  }

  // The response takes the same path as a peer's, but an error of this node ends the query, where
  // a failed call to a peer only costs its segments a round.
  Status run_here(const UnitList& units) {
    KORVEL_TRY(response, exec_service::run_work(engine_, *query_.view, query_.local_units,
                                                {query_.plan, stats_, units, gathered_.floor()}));
    absorb(units, query_.members.self(), std::move(response));
    return {};
  }

  Group send(UnitList units, std::optional<Member> member, const std::string& address) {
    // One message is reused, so whatever differs between groups must be set anew each time, and
    // execute_work() must be done with it when it returns.
    request_.clear_sealed_units();
    for (const UnitDigest& unit : units) {
      if (!unit.is_tail()) request_.add_sealed_units(wire::unit_bytes(unit));
    }
    // A group without a member is the tail's; the tail is asked for by this flag and not in the
    // list of units.
    request_.set_include_tail(!member);
    const std::optional<double> floor = gathered_.floor();
    request_.set_has_theta0(floor.has_value());
    request_.set_theta0(floor.value_or(0));
    return {std::move(units), member, peers_.execute_work(address, request_)};
  }

  void await(Group& group) {
    PeerResult<wire::ExecuteWorkResponse> response = group.reply(*query_.plan.budget);
    const std::optional<std::string> failure = failure_of(response);
    if (!failure) return absorb(group.units, group.member, *std::move(response));

    base::log_event(LogLevel::Warn, "server", "exec group transport failure",
                    {{"detail", *failure}});
    if (group.member) {
      retry(group.units);
    } else if (!response) {
      // The same address gets one more try, and only if it was the first round that failed.
      tail_pending_ = round_ == 1;
    } else if (response->refusal() == wire::WORK_NOT_WRITER_TAIL && round_ < round_limit()) {
      // Worth doing only while a further round is left in which the new holder can be asked.
      follow_the_lease();
    }
  }

  void absorb(const UnitList& asked, std::optional<Member> member,
              wire::ExecuteWorkResponse response) {
    const auto reports_tail = [](const auto& failure) { return failure.unit().empty(); };
    // Read before the response is moved away below. An empty unit stands for the tail.
    const bool tail_failed = std::ranges::any_of(response.failures(), reports_tail);
    const UnitList unanswered = gathered_.absorb_work_outcome(asked, member, std::move(response));
    base::log_event(LogLevel::Debug, "server", "exec group answered",
                    {{"outcomes", asked.size() - unanswered.size()},
                     {"retry", unanswered.size()},
                     {"round", round_}});
    retry(unanswered);
    // A tail that has failed would fail again; one that was passed over in silence may not.
    if (!member && !unanswered.empty() && !tail_failed) tail_pending_ = round_ == 1;
  }

  // Skips the tail, whose next try is decided by tail_pending_ alone.
  void retry(const UnitList& units) {
    for (const UnitDigest& unit : units) {
      if (!unit.is_tail()) pending_.push_back(*unit.segment);
    }
  }

  // After a refusal of the tail. It stays unsearched unless the lease names another holder by now.
  void follow_the_lease() {
    const std::string& name = query_.view->name;
    HolderCache& holders = engine_.cas()->holders();
    // Without this the cache could name the holder that has just refused.
    holders.forget_holder(name);
    // A failed lookup counts as no holder.
    const auto holder = holders.writer_holder(name).value_or(std::nullopt);
    if (!holder || holder == tail_holder_) return;
    base::log_event(LogLevel::Info, "server", "tail refused by a stale holder; re-routing",
                    {{"namespace", name}, {"refused", *tail_holder_}, {"holder", *holder}});
    tail_holder_ = holder;
    tail_pending_ = true;
  }

  Engine& engine_;
  PreparedQuery& query_;
  const index::PinnedStats& stats_;
  Peers& peers_;
  wire::ExecuteWorkRequest request_;  // its plan and statistics serve every group
  Gathered gathered_;

  size_t round_ = 0;  // the first is 1
  std::vector<base::ContentDigest> pending_;
  std::optional<std::string> tail_holder_;  // none: the tail is read here
  bool tail_pending_ = true;
};

}  // namespace

Result<Gathered> run_rounds(Engine& engine, PreparedQuery& query, const index::PinnedStats& stats,
                            Peers& peers, LateHydrations& hydrations) {
  // A plan that can't be encoded fails the query before anything is sent.
  KORVEL_TRY(plan, wire::encode_plan(query.plan, query.params.ranges));
  return ExecutionRounds(engine, query, stats, peers, std::move(plan)).run(hydrations);
}

}  // namespace korvel::server::fanout
