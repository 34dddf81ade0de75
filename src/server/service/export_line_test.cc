/*
 * Checks with real threads that a freed place is passed on from one waiting client to the next,
 * and that a client leaves the line when it is abandoned, out of patience or one too many.
 */
#include "server/service/export_line.h"

#include <atomic>
#include <future>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace korvel::server {
namespace {

using std::chrono::milliseconds;

class ExportLineTest : public testing::Test {
 protected:
  std::future<ExportLine::Place> enter(base::RequestBudget& budget) {
    return std::async(std::launch::async, [&] { return line.enter(budget); });
  }

  base::MemoryPurse purse{0};
  base::RequestBudget staying{purse};
  base::RequestBudget going{purse};
  // An hour of patience, so that no wait on this line ends by its deadline during a test.
  ExportLine line{2, std::chrono::hours(1)};
};

TEST_F(ExportLineTest, WhoWaitsEntersWhenAnotherLeaves) {
  std::vector<ExportLine::Place> inside;
  for (size_t i = 0; i < line.places(); ++i) inside.push_back(line.enter(staying));
  auto first = enter(going);
  EXPECT_EQ(first.wait_for(milliseconds(10)), std::future_status::timeout);
  // Nothing wakes the waiting thread; it notices at its next check, within about 100 ms.
  going.abandon();
  EXPECT_EQ(first.get(), nullptr) << "whose client has gone leaves the line";

  std::atomic<int> entered = 0;
  std::vector<std::jthread> crowd;
  for (int i = 0; i < 10; ++i) {
    crowd.emplace_back([&] {
      const ExportLine::Place place = line.enter(staying);
      entered += place != nullptr;
    });
  }
  // One place serves all ten, as each thread gives it back on ending.
  inside.pop_back();
  crowd.clear();
  EXPECT_EQ(entered, 10);
}

TEST_F(ExportLineTest, NobodyWaitsForEverNorInALineWithoutEnd) {
  ExportLine impatient(1, milliseconds(1));
  const ExportLine::Place inside = impatient.enter(staying);
  ASSERT_NE(inside, nullptr);
  EXPECT_EQ(impatient.enter(staying), nullptr);

  std::vector<ExportLine::Place> places;
  while (places.size() < line.places()) places.push_back(line.enter(staying));
  std::atomic<int> refused = 0;
  std::vector<std::jthread> crowd;
  // Two places allow 2 * 16 = 32 to wait, so with both held some of the 100 must be refused.
  for (int i = 0; i < 100; ++i) {
    crowd.emplace_back([&] { refused += line.enter(staying) == nullptr; });
  }
  while (refused == 0) std::this_thread::yield();
  // Without this, joining the crowd would last until those in line ran out of patience.
  places.clear();
}

}  // namespace
}  // namespace korvel::server
