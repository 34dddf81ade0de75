/*
 * Adds up the statistics of local and remote segments into the one set that a query is scored
 * with. The sums start from the local parts. Missing segments are looked up in the cache, and
 * those it can't answer go to their peers, one holder rank after another. What a peer answers is
 * added and also cached. The sums are given out only when no segment is left unresolved.
 */
#include "server/fanout/stats_pinning.h"

#include <map>
#include <set>
#include <utility>

#include "base/log.h"
#include "base/result.h"
#include "base/saturating.h"
#include "server/common/engine_call.h"
#include "server/fanout/late_hydrations.h"
#include "server/fanout/peers.h"
#include "server/fanout/segment_stats_cache.h"

namespace korvel::server::fanout {
namespace {

using base::ContentDigest;
using Segments = std::vector<ContentDigest>;

constexpr size_t UNRESOLVED_HYDRATED_MAX = 4;

// Each of the two steps adds what it can to the sums, and returns the segments that are left.
class StatsPinning {
 public:
  // terms_ takes the order of totals_.dfs. Requests, answers and add() pair frequencies with terms
  // by that position, so no term may join totals_.dfs later.
  StatsPinning(PreparedQuery& query, Peers& peers, SegmentStatsCache& cache)
      : query_(query), peers_(peers), cache_(cache), totals_(query.local_parts) {
    for (const auto& [term, df] : totals_.dfs) terms_.push_back(term);
  }

  Result<Segments> add_cached(const Segments& segments) {
    Segments misses;
    for (const ContentDigest& segment : segments) {
      KORVEL_TRY(stats, cache_.cached_segment_stats(segment, terms_));
      if (stats) {
        add(*stats);
      } else {
        misses.push_back(segment);
      }
    }
    return misses;
  }

  // Asks each segment's peer of that rank.
  Result<Segments> add_from_peers(const Segments& segments, size_t rank) {
    if (query_.plan.budget->is_over()) return request_over();
    std::map<Member, std::multiset<ContentDigest>> groups;
    // Needs rank to be below the number of peer holders. A segment listed twice stays twice in its
    // group, so it is summed or reported as often as it was missing.
    for (const ContentDigest& segment : segments)
      groups[query_.members.peer_holders(segment)[rank]].insert(segment);
    std::map<Member, Reply<wire::ResolveStatsResponse>> replies;
    for (const auto& [member, group] : groups) replies.emplace(member, ask(member, group));

    Segments misses;
    for (auto& [member, group] : groups) {
      if (const auto response = replies.at(member)(*query_.plan.budget))
        KORVEL_TRY_VOID(absorb(*response, group));
      // absorb() has taken out what was answered. After a failed reply or a refusal the group is
      // still whole, so all of it moves on to the next rank.
      misses.insert(misses.end(), group.begin(), group.end());
    }
    return misses;
  }

  index::PinnedStats pinned() && { return query::pin_statistics(std::move(totals_)); }

 private:
  Reply<wire::ResolveStatsResponse> ask(Member member, const std::multiset<ContentDigest>& group) {
    wire::ResolveStatsRequest request;
    request.set_namespace_(query_.view->name);
    for (const std::string& term : terms_) request.add_terms(term);
    for (const ContentDigest& segment : group)
      request.add_sealed_units(std::string(segment.view()));
    return peers_.resolve_stats(query_.members.address(member), request);
  }

  // Takes what is answered out of `asked`.
  Status absorb(const wire::ResolveStatsResponse& response, std::multiset<ContentDigest>& asked) {
    if (response.refusal() == wire::PEER_UNKNOWN_NAMESPACE) return {};
    for (const wire::SegmentStatsEntry& entry : response.segments()) {
      const auto segment = ContentDigest::from_bytes(entry.unit());
      // add() steps through dfs once per term without a bound, so a list of another length must
      // not reach it.
      if (!segment || std::cmp_not_equal(entry.dfs_size(), terms_.size())) continue;
      // Takes out one occurrence: a segment that wasn't asked for, or is answered once too often,
      // finds none and isn't counted.
      if (!asked.extract(*segment)) continue;
      const SegmentStats stats{{.doc_count = entry.doc_count(),
                                .total_len = entry.total_len(),
                                .passage_total = entry.passage_total(),
                                .passage_count = entry.passage_count()},
                               {entry.dfs().begin(), entry.dfs().end()}};
      add(stats);
      KORVEL_TRY_VOID(cache_.store_segment_stats(*segment, terms_, stats));
    }
    return {};
  }

  // Adds dfs by position: sums of 3 and 5 with parts 2 and 0 become 5 and 5. A sum that would
  // overflow stays at the maximum instead of wrapping to a small number.
  void add(const SegmentStats& stats) {
    const auto raise = [](uint64_t& sum, uint64_t part) { sum = base::saturating_add(sum, part); };
    raise(totals_.doc_count, stats.figures.doc_count);
    raise(totals_.total_len, stats.figures.total_len);
    raise(totals_.passage_total, stats.figures.passage_total);
    raise(totals_.passage_count, stats.figures.passage_count);
    auto df = stats.dfs.begin();
    for (auto& [term, sum] : totals_.dfs) raise(sum, *df++);
  }

  PreparedQuery& query_;
  Peers& peers_;
  SegmentStatsCache& cache_;
  query::UnitTotals totals_;
  std::vector<std::string> terms_;  // those of totals_: each once, though the plan may repeat them
};

}  // namespace

Result<index::PinnedStats> pin_statistics(PreparedQuery& query, Peers& peers,
                                          SegmentStatsCache& cache, LateHydrations& hydrations) {
  StatsPinning pinning(query, peers, cache);
  KORVEL_TRY(unresolved, pinning.add_cached(query.missing_segments));
  // Three members give ranks 0 and 1, one for each peer. Members must not be empty, or the
  // unsigned bound wraps.
  for (size_t rank = 0; rank < query.members.size() - 1 && !unresolved.empty(); ++rank) {
    KORVEL_TRY_ASSIGN(unresolved, pinning.add_from_peers(unresolved, rank));
  }
  if (unresolved.empty()) return std::move(pinning).pinned();

  // This query fails either way. Answers absorbed so far went into the cache, where a repeat with
  // the same terms can find them.
  if (unresolved.size() <= UNRESOLVED_HYDRATED_MAX) {
    hydrations.offer(*query.view, unresolved);
  } else {
    base::log_event(base::LogLevel::Warn, "server",
                    "pin incomplete: no live peer supplied stats for these sealed segments and "
                    "hydrating them here would be a bulk download; failing typed until the "
                    "placement sweep catches up",
                    {{"namespace", query.view->name},
                     {"unresolved", unresolved.size()},
                     {"bound", UNRESOLVED_HYDRATED_MAX}});
  }
  return std::unexpected(ServerError::StatsUnresolved{query.view->name, unresolved.size()});
}

}  // namespace korvel::server::fanout
