#include "vector/ivf/open_choice.h"

#include <algorithm>
#include <random>

#include <gtest/gtest.h>

namespace korvel::vector {
namespace {

// Whatever errors the ranks have within their bound, nothing that belongs to the best is dropped
// and nothing else is chosen.
TEST(OpenChoice, SettlesOnlyWhatTheErrorLeavesNoDoubtAbout) {
  std::mt19937 random(3);
  for (int round = 0; round < 2000; ++round) {
    const size_t count = 1 + random() % 70;
    const size_t wanted = 1 + random() % count;
    const float error = round % 5 == 0 ? 0 : 0.01F * static_cast<float>(random() % 100);
    std::uniform_real_distribution<float> any_error(-error, error);
    std::vector<float> exact;
    OpenChoice open{.ranks = {}, .candidates = {}, .missing = wanted, .error = error};
    for (uint32_t i = 0; i < count; ++i) {
      exact.push_back(static_cast<float>(random() % 20) - 10);
      open.push_back(exact.back() + any_error(random), i);
    }
    std::vector<float> ordered = exact;
    std::ranges::sort(ordered, std::greater());
    const float last_in = ordered[wanted - 1];

    std::vector<uint32_t> chosen;
    open.settle(chosen);
    const auto is_left = [&](uint32_t candidate) {
      return std::ranges::count(chosen, candidate) != 0 ||
             std::ranges::count(open.candidates, candidate) != 0;
    };
    ASSERT_EQ(chosen.size() + open.missing, wanted);
    for (const uint32_t candidate : chosen) ASSERT_GE(exact[candidate], last_in);
    for (uint32_t i = 0; i < count; ++i) {
      if (exact[i] <= last_in) continue;
      ASSERT_TRUE(is_left(i));
    }
    // Equal scores are for the caller to order: while places are missing, all of them are left.
    if (open.missing > 0) {
      for (uint32_t i = 0; i < count; ++i) {
        if (exact[i] != last_in) continue;
        ASSERT_TRUE(is_left(i));
      }
    }
  }
}

}  // namespace
}  // namespace korvel::vector
