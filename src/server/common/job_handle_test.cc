/*
 * Runs real jobs with short or endless intervals to check that a second thread takes over from a
 * hanging pass, and that stop() ends a waiting job.
 */
#include "server/common/job_handle.h"

#include <latch>

#include <gtest/gtest.h>

#include "server/testing/must.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;

TEST(JobHandleTest, APassThatHangsHoldsUpOnlyItsThread) {
  std::latch later_passes(3);
  std::atomic<int> begun = 0;
  std::atomic<int> running = 0;
  std::atomic<int> at_once_max = 0;
  JobHandle job = must(JobHandle::start(
      "test", 1ms, JobHandle::FirstPass::AtOnce,
      [&](const StopFlag&) {
        if (const int now = ++running; now > at_once_max) at_once_max = now;
        const int number = ++begun;
        // The first pass hangs until passes 2, 3 and 4 have run, which only the other thread can
        // do meanwhile.
        if (number == 1) later_passes.wait();
        // The upper limit keeps later passes from counting the latch below zero, which is
        // undefined.
        if (number > 1 && number <= 4) later_passes.count_down();
        --running;
      },
      2));
  later_passes.wait();
  job.stop();
  EXPECT_FALSE(job.running());
  EXPECT_EQ(running, 0);
  EXPECT_EQ(at_once_max, 2);
}

TEST(JobHandleTest, AStoppedJobDoesNotWaitForItsNextPass) {
  int passes = 0;
  // The negative interval becomes 100 years, so no pass falls due before the stop.
  JobHandle job = must(JobHandle::start("test", std::chrono::milliseconds(-1),
                                        JobHandle::FirstPass::AfterInterval,
                                        [&](const StopFlag&) { ++passes; }));
  job.stop();
  EXPECT_EQ(passes, 0);
}

}  // namespace
}  // namespace korvel::server
