/*
 * Follows what is left in the purse while budgets charge, refund and end. Amounts are written in
 * steps because the purse changes by whole ones. The last test does the same with several threads
 * on one budget.
 */
#include "base/request_budget.h"

#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace korvel::base {
namespace {

constexpr uint64_t STEP = RequestBudget::STEP_BYTES;

TEST(RequestBudgetTest, RequestsShareThePurseAndGiveItBack) {
  MemoryPurse purse(3 * STEP);
  RequestBudget small(purse);
  EXPECT_TRUE(small.charge(STEP - 1));
  EXPECT_EQ(purse.left(), 3 * STEP) << "the first step is free";
  {
    RequestBudget large(purse);
    // Draws three steps; the odd byte is part of the free remainder.
    EXPECT_TRUE(large.charge(3 * STEP + 1));
    EXPECT_EQ(purse.left(), 0);
    // This byte completes the small budget's first step, which the empty purse can't give.
    EXPECT_FALSE(small.charge(1));
    EXPECT_EQ(small.end(), RequestBudget::End::OutOfMemory);
    large.refund(2 * STEP);
    EXPECT_EQ(purse.left(), 2 * STEP);
    EXPECT_TRUE(large.charge(STEP));
  }
  EXPECT_EQ(purse.left(), 3 * STEP);
  small.abandon();
  EXPECT_EQ(small.end(), RequestBudget::End::OutOfMemory) << "the first reason stays";
}

TEST(RequestBudgetTest, AnAnswerIsHeldTwiceAndNoLargerThanCanBeSent) {
  MemoryPurse purse(10 * STEP);
  RequestBudget budget(purse);
  budget.limit_answer(2 * STEP);
  // Twice two steps for the answer and one more make five of the ten.
  EXPECT_TRUE(budget.charge_answer(2 * STEP, STEP));
  EXPECT_EQ(purse.left(), 5 * STEP);
  EXPECT_FALSE(budget.charge_answer(1));
  EXPECT_EQ(budget.end(), RequestBudget::End::AnswerTooLarge);
  EXPECT_EQ(purse.left(), 5 * STEP) << "what is refused takes nothing";
}

TEST(RequestBudgetTest, ThreadsOfOneRequestDrawEachStepOnce) {
  MemoryPurse purse(100 * STEP);
  {
    RequestBudget budget(purse);
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
      threads.emplace_back([&] {
        // Each of 640 turns keeps 1/64 of a step, so a thread ends with ten steps and all eight
        // with 80.
        for (uint64_t held = 0; held < 10 * STEP; held += STEP / 64) {
          EXPECT_TRUE(budget.charge(STEP + STEP / 64));
          budget.refund(STEP);
        }
      });
    }
    // Destroying a jthread joins it, so the purse is read when all are done.
    threads.clear();
    EXPECT_EQ(purse.left(), 20 * STEP);
  }
  EXPECT_EQ(purse.left(), 100 * STEP);
}

}  // namespace
}  // namespace korvel::base
