/*
 * Has threads compete for one gate while they also open gates of other names, then checks the
 * count and the empty table.
 */
#include "server/state/write_gate.h"

#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "server/testing/must.h"

namespace korvel::server {
namespace {

TEST(WriteGate, AdmitsOneAtATimeAndIsGoneWithTheLast) {
  constexpr int THREADS = 4;
  constexpr int TURNS = 500;
  WriteGate::Table table;
  int turns_taken = 0;
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < THREADS; ++thread) {
      threads.emplace_back([&] {
        for (int turn = 0; turn < TURNS; ++turn) {
          const WriteGate gate = must(WriteGate::enter(table, "ns"));
          // The read and the write stand apart, so two holders at once could lose a turn and the
          // sum would miss 4 * 500 = 2000.
          const int before = turns_taken;
          const WriteGate other = must(WriteGate::enter(table, std::to_string(turn)));
          turns_taken = before + 1;
        }
      });
    }
  }
  EXPECT_EQ(turns_taken, THREADS * TURNS);
  EXPECT_TRUE(table.snapshot().empty());
}

}  // namespace
}  // namespace korvel::server
