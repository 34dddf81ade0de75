// Three nodes on one bucket that fails, each doing what a seed decides, while a fourth comes up now
// and then with nothing but the bucket and looks whether the promises to the clients were kept.
//
// KORVEL_TEST_SEED=N runs that seed and prints all that happened. KORVEL_TEST_SCALE=N runs N times
// as many seeds; with both, those from the given one on.
#include <cstdio>
#include <cstdlib>
#include <deque>

#include <fmt/core.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include "base/testing/test_environment.h"
#include "peladb/testing/test_environment.h"
#include "server/testing/engine_fixture.h"
#include "server/testing/simulated_node.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;

// Their runs are of the usual length, which that of the first seed of all is not.
constexpr uint64_t FIRST_FIXED_SEED = 2;
constexpr uint64_t FIXED_SEEDS = 3;
constexpr int STEPS_OF_A_NODE = 150;
constexpr std::chrono::seconds PAST_ALL_LEASES{20};

// It takes no time and meets no fault, so it sees the bucket as it is at one moment.
void audit(World& world) {
  const Moment begun = world.record.now();
  EngineOptions options = bucket_node_options("fresh");
  // Not for the three: their merges would fetch texts from threads that the scheduler doesn't run.
  options.text_locality_bucket = world.dice.one_in(2);
  TestEngine fresh(std::move(options), {world.scheduler.clock(), world.bucket});
  for (const char* name : World::NAMESPACES) must(world.read(*fresh, name, begun));
}

// Mostly a moment, and at times long enough for another node to take over.
void idle(World& world) {
  world.scheduler.sleep(world.dice.between(0ms, world.dice.one_in(20) ? 30s : 2s));
}

void simulate(World& world, int steps) {
  Scheduler& scheduler = world.scheduler;
  std::deque<SimulatedNode> nodes;
  size_t working = 0;
  for (const char* address : {"a", "b", "c"}) {
    ++working;
    scheduler.add_actor(address, [&, &node = nodes.emplace_back(world, address)] {
      for (int step = 0; step < steps; ++step) {
        node.step();
        idle(world);
      }
      --working;
    });
  }
  scheduler.add_actor("fresh", [&] {
    while (working > 0 && !::testing::Test::HasFailure()) {
      scheduler.sleep(world.dice.between(0s, 200s));
      audit(world);
    }
  });
  scheduler.run();

  scheduler.add_actor("last", [&] {
    scheduler.sleep(PAST_ALL_LEASES);
    nodes.front().recover();
    audit(world);
  });
  scheduler.run();
}

// A run syncs thousands of files and cuts no power, so the directories lie in memory if they can.
class ThreeNodes : public ::testing::Test {
 protected:
  ThreeNodes() {
    if (::access("/dev/shm", W_OK) == 0) environment_.set("TMPDIR", "/dev/shm");
  }

 private:
  base::TestEnvironment environment_;
};

TEST_F(ThreeNodes, KeepThePromise) {
  const bool given = std::getenv("KORVEL_TEST_SEED") != nullptr;
  const uint64_t first = given ? peladb::test_seed() : FIRST_FIXED_SEED;
  const uint64_t count = (given ? 1 : FIXED_SEEDS) * peladb::test_scale();
  uint64_t promises_checked = 0;
  for (uint64_t seed = first; seed < first + count && !HasFailure(); ++seed) {
    World world(seed);
    simulate(world, STEPS_OF_A_NODE);
    if (count == 1) fmt::print("{}", world.scheduler.trace());
    EXPECT_THAT(world.record.complaints(), ::testing::IsEmpty());
    EXPECT_FALSE(HasFailure()) << "KORVEL_TEST_SEED=" << seed;
    promises_checked += world.record.promises_checked();
  }
  EXPECT_GT(promises_checked, count) << "the clients get next to nothing done";
}

TEST_F(ThreeNodes, ASeedRepeatsItsRun) {
  constexpr int STEPS = 40;
  World once(0);
  World again(0);
  simulate(once, STEPS);
  simulate(again, STEPS);
  EXPECT_TRUE(once.scheduler.trace() == again.scheduler.trace());
}

}  // namespace
}  // namespace korvel::server
