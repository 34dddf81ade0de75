/*
 * Proposes at most one merge for a set of namespaces. Namespaces with few enough segments are
 * passed over; in the others the segments are grouped by cluster key and analyzer version, and
 * plan_group collects inputs from the smallest up. The largest group that yields a plan wins.
 */
#include "storage/merge/merge_policy.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "base/saturating.h"

namespace korvel::storage::merge_policy {
namespace {

using Group = std::vector<const Candidate*>;
using GroupKey = std::pair<uint64_t, uint32_t>;  // cluster key and analyzer version

// Any two segments that are not full can be merged, so none of them holds up the others.
bool is_full(const SegmentLoad& load, const SegmentLoad& max) {
  // Against a limit of 100, a load of 50 is not full and one of 51 is. Two loads of at most half
  // the limit always fit together.
  return !(load + load).fits_in(max);
}

std::map<GroupKey, Group> mergeable_groups(const NamespaceSegments& segments,
                                           const SegmentLoad& load_max) {
  std::map<GroupKey, Group> groups;
  for (const Candidate& candidate : segments.candidates) {
    const uint64_t cluster_key = candidate.segment.cluster_key;
    // The binary search relies on hot_cluster_keys being ascending.
    if (std::ranges::binary_search(segments.hot_cluster_keys, cluster_key) ||
        is_full(candidate.load, load_max)) {
      continue;
    }
    // The map sorts by cluster key, then version, which decides what "first" means in plan.
    groups[{cluster_key, candidate.analyzer_version}].push_back(&candidate);
  }
  return groups;
}

std::optional<MergePlan> plan_group(const std::string& namespace_name, Group group,
                                    const Settings& settings) {
  // Equal document counts are ordered by segment, so the choice does not depend on the order of
  // the candidates.
  std::ranges::sort(group, [](const Candidate* a, const Candidate* b) {
    return std::tie(a->doc_count, a->segment) < std::tie(b->doc_count, b->segment);
  });
  std::vector<SegmentRef> inputs;
  uint64_t total = 0;
  SegmentLoad load;
  for (const Candidate* next : group) {
    const bool pays =
        total < settings.target_docs && next->doc_count <= total && inputs.size() < INPUTS_MAX;
    // The first two inputs need not pay, but the limits below bind them too. Sizes 10, 10, 20, 40
    // are all taken, as the totals before them are 0, 10, 20 and 40; a last one of 41 would stay
    // out.
    if (inputs.size() >= 2 && !pays) break;
    if (base::saturating_add(total, next->doc_count) > MERGED_DOCS_MAX) break;
    if (!(load + next->load).fits_in(settings.load_max)) break;
    inputs.push_back(next->segment);
    total += next->doc_count;
    load = load + next->load;
  }
  if (inputs.size() < 2) return std::nullopt;

  const bool reorders = settings.bp_min_docs <= total && total <= settings.bp_ceiling_docs;
  return MergePlan{.order = reorders ? MergeOrder(BpOrder()) : MergeOrder(IdentityOrder()),
                   .namespace_name = namespace_name,
                   .inputs = std::move(inputs),
                   .cluster_key = group.front()->segment.cluster_key,
                   .doc_count = total};
}

}  // namespace

std::optional<MergePlan> plan(std::span<const NamespaceSegments> namespaces,
                              const Settings& settings) {
  std::optional<MergePlan> best;
  size_t best_group_size = 0;
  for (const NamespaceSegments& segments : namespaces) {
    if (segments.candidates.size() <= settings.max_segments) continue;
    for (const auto& [key, group] : mergeable_groups(segments, settings.load_max)) {
      // A tie keeps the earlier group. The size is raised only once a plan exists, so a large
      // group without one does not shut out smaller groups.
      if (group.size() <= best_group_size) continue;
      if (auto planned = plan_group(segments.name, group, settings)) {
        best = std::move(planned);
        best_group_size = group.size();
      }
    }
  }
  return best;
}

}  // namespace korvel::storage::merge_policy
