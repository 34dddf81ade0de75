/*
 * Checks the merge policy through its one entry point, plan. Most tests compare slots, the numbers
 * that `add` gives to the candidates, so an expected list shows both which segments are merged and
 * in what order. The cases cover the growth rule, the choice of a group, the load limits and the
 * window for reordering.
 */
#include "storage/merge/merge_policy.h"

#include <numeric>
#include <vector>

#include <gtest/gtest.h>

namespace korvel::storage::merge_policy {
namespace {

using Slots = std::vector<uint64_t>;

// With max_segments at 1, two candidates are enough for a namespace to be considered.
constexpr Settings SETTINGS = {.target_docs = 1'000, .max_segments = 1};

// Slots are numbered in the order in which they are added.
void add(NamespaceSegments& segments, const std::vector<uint64_t>& doc_counts,
         uint64_t cluster_key = 7, uint32_t analyzer_version = 4) {
  for (const uint64_t doc_count : doc_counts) {
    segments.candidates.push_back(
        {.segment = {segments.name, cluster_key, segments.candidates.size()},
         .doc_count = doc_count,
         .analyzer_version = analyzer_version});
  }
}

// No plan gives an empty list.
Slots planned(const NamespaceSegments& segments, const Settings& settings = SETTINGS) {
  Slots slots;
  if (const auto found = plan({&segments, 1}, settings)) {
    for (const SegmentRef& input : found->inputs) slots.push_back(input.segment);
  }
  return slots;
}

TEST(MergePolicy, TakesTheSmallestWhileEachIsNoLargerThanThoseBefore) {
  Slots first_64(64);
  std::iota(first_64.begin(), first_64.end(), 0);
  // In {900, 1} the larger segment is taken although 900 exceeds 1, because the first two need not
  // pay. Three segments of 400 reach 1,200, since the total before the third, 800, is below the
  // target of 1,000; two of 500 reach it exactly and stop. Seventy segments of one document are
  // cut at INPUTS_MAX. The last three cases meet the document limit exactly, pass it by one, and
  // would overflow a plain sum.
  const std::pair<std::vector<uint64_t>, Slots> cases[] = {
      {{5}, {}},
      {{900, 1}, {1, 0}},
      {{41, 10, 20, 10}, {1, 3, 2}},
      {{40, 10, 20, 10}, {1, 3, 2, 0}},
      {{400, 400, 400, 400}, {0, 1, 2}},
      {{500, 500, 500}, {0, 1}},
      {std::vector<uint64_t>(70, 1), first_64},
      {{MERGED_DOCS_MAX - 1, 1}, {1, 0}},
      {{MERGED_DOCS_MAX, 1}, {}},
      {{UINT64_MAX, 2}, {}},
  };
  for (const auto& [doc_counts, expected] : cases) {
    NamespaceSegments segments{"docs", {}};
    add(segments, doc_counts);
    EXPECT_EQ(planned(segments), expected) << ::testing::PrintToString(doc_counts);
  }
}

TEST(MergePolicy, ChoosesTheFirstOfTheLargestQuietGroups) {
  NamespaceSegments segments{"docs", {}};
  add(segments, {1, 1, 9}, /*cluster_key=*/9);
  add(segments, {1, 1, 9}, /*cluster_key=*/8);
  add(segments, {1, 1}, /*cluster_key=*/7, /*analyzer_version=*/5);
  add(segments, {1, 1}, /*cluster_key=*/7, /*analyzer_version=*/4);
  add(segments, std::vector<uint64_t>(4, MERGED_DOCS_MAX), /*cluster_key=*/6);
  // The four segments of cluster key 6 form the largest group, but no two of them fit under the
  // document limit. Keys 8 and 9 tie at three segments, and 8 sorts first; its third segment, with
  // 9 documents, exceeds the 2 before it.
  EXPECT_EQ(planned(segments), Slots({3, 4}));
  // There are exactly 14 candidates, and a namespace needs more than max_segments.
  EXPECT_EQ(planned(segments, {.target_docs = 1'000, .max_segments = 14}), Slots());
  segments.hot_cluster_keys = {8};
  EXPECT_EQ(planned(segments), Slots({0, 1}));
  segments.hot_cluster_keys = {8, 9};
  // Of the two groups left for key 7, version 4 sorts before version 5, although it was added
  // later.
  EXPECT_EQ(planned(segments), Slots({8, 9}));
}

TEST(MergePolicy, StaysBelowWhatOneSegmentHolds) {
  const SegmentLoad max = SegmentCapacity().load;
  // Two loads of this size fit and three do not, so the third segment is left out without any of
  // them being full.
  const uint64_t third = max.tokens / 3 + 1;
  const std::pair<std::vector<SegmentLoad>, Slots> cases[] = {
      {{{third, 1}, {third, 1}, {third, 1}}, {0, 1}},
      {{{max.tokens / 2 + 1, 1}, {1, max.terms / 2 + 1}, {1, 1}, {1, 1}}, {2, 3}},
      {{{1, max.terms / 2}, {1, max.terms / 2}, {1, 2}}, {0, 1}},
      {{{1, 1, max.field_bytes / 3 + 1},
        {1, 1, max.field_bytes / 3 + 1},
        {1, 1, max.field_bytes / 3 + 1}},
       {0, 1}},
      {{{1, 1, 1, max.leaf_bytes}, {1, 1, 1, max.leaf_bytes / 2}, {1, 1, 1, 1}}, {1, 2}},
      {{{max.tokens, 1}, {1, 1}}, {}},
  };
  for (const auto& [loads, expected] : cases) {
    NamespaceSegments segments{"docs", {}};
    add(segments, std::vector<uint64_t>(loads.size(), 1));
    // All segments have one document, so ties are broken by slot and only the loads decide what is
    // left out.
    for (size_t i = 0; i < loads.size(); ++i) segments.candidates[i].load = loads[i];
    EXPECT_EQ(planned(segments), expected);
  }
}

TEST(MergePolicy, ReordersWithinTheWindow) {
  NamespaceSegments segments{"docs", {}};
  add(segments, {10, 20});
  // The total is 30, so the first window shows that both of its bounds are inclusive, and the
  // others miss by one on either side. target_docs stays 0 here, which still lets the first two
  // inputs through.
  for (const auto& [min_docs, ceiling_docs, reorders] :
       {std::tuple(30u, 30u, true), {31, 99, false}, {0, 29, false}}) {
    const MergePlan found =
        plan({&segments, 1}, {.bp_min_docs = min_docs, .bp_ceiling_docs = ceiling_docs}).value();
    EXPECT_EQ(std::holds_alternative<BpOrder>(found.order), reorders);
    EXPECT_EQ(found.namespace_name, "docs");
    EXPECT_EQ(found.cluster_key, 7);
    EXPECT_EQ(found.doc_count, 30);
  }
}

}  // namespace
}  // namespace korvel::storage::merge_policy
