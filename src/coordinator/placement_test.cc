#include "coordinator/placement.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "base/hash.h"

namespace korvel::coordinator::placement {
namespace {

TEST(Placement, ScoresAndRanksAsEveryNodeDoes) {
  const base::ContentDigest zeros{};
  EXPECT_EQ(score("a", zeros), 0x67be33890b0fc728u);
  EXPECT_EQ(rank(zeros, std::vector<std::string>{"a", "b", "c"}), (std::vector<size_t>{2, 0, 1}));
  EXPECT_EQ(rank(zeros, std::vector<std::string>{"b", "a", "a"}), (std::vector<size_t>{1, 2, 0}));
  EXPECT_TRUE(rank(zeros, {}).empty());
}

TEST(Placement, TheFirstOfTheRankHoldAKey) {
  const std::vector<std::string> nodes = {"n1", "", "n3", "n4", "n5"};
  for (int i = 0; i < 100; ++i) {
    const base::ContentDigest key = base::blake3(std::to_string(i));
    const std::vector<size_t> order = rank(key, nodes);
    for (size_t place = 0; place < nodes.size(); ++place) {
      for (uint64_t replication = 0; replication <= nodes.size() + 1; ++replication) {
        ASSERT_EQ(holds(key, nodes[order[place]], nodes, replication),
                  replication == 0 || place < replication);
      }
    }
    EXPECT_TRUE(holds(key, "stranger", nodes, 1));
  }
}

}  // namespace
}  // namespace korvel::coordinator::placement
