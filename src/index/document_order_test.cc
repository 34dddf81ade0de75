#include "index/document_order.h"

#include <algorithm>
#include <numeric>
#include <random>
#include <string_view>

#include <gtest/gtest.h>

#include "base/hash.h"

namespace korvel::index {
namespace {

DocumentTerms documents(const std::vector<std::vector<uint32_t>>& lists) {
  DocumentTerms made;
  for (const auto& list : lists) {
    made.terms.insert(made.terms.end(), list.begin(), list.end());
    made.offsets.push_back(made.terms.size());
  }
  return made;
}

std::vector<uint32_t> identity(size_t size) {
  std::vector<uint32_t> order(size);
  std::iota(order.begin(), order.end(), 0);
  return order;
}

// Documents about two things, in no order, each with a word of its own besides.
bool is_about_the_first(uint32_t docno) { return docno * 37 % 101 % 2 == 0; }

std::vector<std::vector<uint32_t>> two_topics(uint32_t size) {
  std::mt19937 random(1);
  std::vector<std::vector<uint32_t>> lists(size);
  for (uint32_t d = 0; d < size; ++d) {
    for (int i = 0; i < 12; ++i)
      lists[d].push_back((is_about_the_first(d) ? 0 : 60) + random() % 60);
    lists[d].push_back(120 + d);
  }
  return lists;
}

TEST(DocumentOrder, LeavesSmallOrShapelessSetsAlone) {
  EXPECT_EQ(bp::reorder({}, {}), identity(0));
  EXPECT_EQ(bp::reorder(documents({{3}}), {}), identity(1));
  EXPECT_EQ(bp::reorder(documents(two_topics(64)), {}), identity(64));
  EXPECT_EQ(bp::reorder(documents(two_topics(200)), {.iterations = 0}), identity(200));
  EXPECT_EQ(bp::reorder(documents(std::vector<std::vector<uint32_t>>(200)), {}), identity(200));
}

TEST(DocumentOrder, BringsDocumentsOfOneTopicTogether) {
  const auto order = bp::reorder(documents(two_topics(128)), {});
  ASSERT_TRUE(std::is_permutation(order.begin(), order.end(), identity(128).begin()));
  const auto first = std::count_if(order.begin(), order.begin() + 64, is_about_the_first);
  EXPECT_GE(std::max(first, 64 - first), 60);
}

TEST(DocumentOrder, IgnoresFrequentTermsDuplicatesAndTheOrderOfTerms) {
  auto lists = two_topics(300);
  const auto order = bp::reorder(documents(lists), {});
  EXPECT_NE(order, identity(300));
  for (auto& list : lists) {
    list.push_back(1000);
    list.push_back(list.front());
    std::reverse(list.begin(), list.end());
  }
  EXPECT_EQ(bp::reorder(documents(lists), {}), order);

  // A term in a quarter of the documents still counts, one document more and it is left out.
  std::vector<std::vector<uint32_t>> quarter(100);
  for (uint32_t d = 0; d < 100; d += 4) quarter[d] = {0};
  EXPECT_NE(bp::reorder(documents(quarter), {}), identity(100));
  quarter[1] = {0};
  EXPECT_EQ(bp::reorder(documents(quarter), {}), identity(100));
}

// Nodes that merge the same segments must arrive at the same documents. Large enough for both
// halves to run side by side.
TEST(DocumentOrder, IsTheSameOnEveryMachine) {
  const auto order = bp::reorder(documents(two_topics(4100)), {});
  const std::string_view bytes(reinterpret_cast<const char*>(order.data()), 4 * order.size());
  EXPECT_EQ(base::xxh3_64(bytes), 1798406986933347766u);
}

}  // namespace
}  // namespace korvel::index
