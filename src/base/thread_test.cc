/*
 * Exercises the named locks, the threads and the fork-join pool together, mostly by arranging the
 * interleavings in which they could hang or lose a failure. Locks return a result that may hold an
 * error, so the tests check it before they use the guard. Tasks write to locals of the test by
 * reference, so a join, or a pool call that returns, has to come before those locals are read or
 * go away.
 */
#include "base/thread.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <numeric>
#include <optional>
#include <stdexcept>
#include <vector>

#include <gtest/gtest.h>

#include "base/fork_join.h"
#include "base/named_mutex.h"

namespace korvel::base {
namespace {

TEST(NamedMutex, RefusesEveryoneAfterAHolderFailed) {
  NamedMutex mutex("views lock");
  { ASSERT_TRUE(mutex.lock()); }
  // Unwinding destroys the guard while the exception is in flight, and that is what poisons the
  // mutex. The plain lock and release above leaves it usable.
  try {
    const auto guard = mutex.lock();
    throw std::runtime_error("half done");
  } catch (const std::runtime_error&) {
  }
  const auto refused = mutex.lock();
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().message(), "views lock poisoned");
  EXPECT_FALSE(mutex.try_lock());
}

TEST(NamedMutex, AHolderThatCleansUpAfterAnExceptionDoesNotPoison) {
  NamedMutex mutex("cleanup");
  // Its destructor runs during unwinding, so it takes and releases the lock with an exception
  // already in flight. That exception didn't begin under the lock, so merely asking whether one is
  // in flight would poison wrongly.
  struct Cleanup {
    NamedMutex& mutex;
    ~Cleanup() { EXPECT_TRUE(mutex.lock()); }
  };
  try {
    const Cleanup cleanup{mutex};
    throw std::runtime_error("elsewhere");
  } catch (const std::runtime_error&) {
  }
  EXPECT_TRUE(mutex.lock());
}

TEST(NamedMutex, TryLockTellsABusyLock) {
  NamedMutex mutex("busy");
  const auto held = mutex.lock();
  auto thread = Thread::start("try", [&] {
    // A busy lock is no error: the attempt succeeds, yet its guard owns nothing, so callers have
    // to ask owns_lock(). The attempt is made on a second thread because this one already holds
    // the mutex.
    auto attempt = mutex.try_lock();
    ASSERT_TRUE(attempt);
    EXPECT_FALSE(attempt->native().owns_lock());
  });
  ASSERT_TRUE(thread);
  thread->join();
}

TEST(NamedSharedMutex, ReadersShareAndDoNotPoison) {
  NamedSharedMutex mutex("map");
  try {
    const auto first = mutex.lock_shared();
    const auto second = mutex.lock_shared();
    throw std::runtime_error("reader");
  } catch (const std::runtime_error&) {
  }
  EXPECT_TRUE(mutex.lock());
  // A reader can't have left the data half changed, so the failure above did no harm. A failing
  // writer can, and it shuts out readers as well.
  try {
    const auto writer = mutex.lock();
    throw std::runtime_error("writer");
  } catch (const std::runtime_error&) {
  }
  EXPECT_FALSE(mutex.lock_shared());
}

TEST(Thread, CarriesTheBeginningOfItsName) {
  // 15 bytes and the terminating zero, the most that the system keeps of a thread's name. The
  // thread fills the buffer by reference, so it is read after the join.
  char name[16] = {};
  auto thread = Thread::start("korvel-lease-renewer",
                              [&] { pthread_getname_np(pthread_self(), name, sizeof(name)); });
  ASSERT_TRUE(thread);
  thread->join();
  EXPECT_STREQ(name, "korvel-lease-re");
  EXPECT_FALSE(thread->joinable());
}

TEST(Thread, ReportsWhatItsTaskLetsEscape) {
  // The inner scope destroys the Thread and so joins it; without that, the captured text could be
  // fetched before the report was written.
  testing::internal::CaptureStderr();
  {
    const auto thread = Thread::start("failing", [] { throw std::runtime_error("disk on fire"); });
    ASSERT_TRUE(thread);
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "korvel: failing ended by an exception: disk on fire\n");
}

TEST(Thread, CanReleaseTheObjectThatOwnsIt) {
  struct Owner {
    Thread thread;
  };
  std::atomic<bool> assigned{false};
  // Shared rather than a local: the thread detaches itself and may still be inside notify_one()
  // when the test has returned.
  const auto released = std::make_shared<std::atomic<bool>>(false);
  auto owner = std::make_shared<Owner>();
  // Once this drops the last reference, ~Owner destroys the Thread on the very thread that it
  // stands for. join() must then detach, since waiting for itself would never end.
  auto started = Thread::start("last-owner", [&assigned, released, last = owner]() mutable {
    while (!assigned) sched_yield();
    last.reset();
    *released = true;
    released->notify_one();
  });
  ASSERT_TRUE(started);
  owner->thread = std::move(*started);
  // The order matters: the handle is stored first, then this reference goes, and only then may the
  // task go on. With the flag set earlier, the owner could be destroyed here instead and the case
  // would be missed.
  owner.reset();
  assigned = true;
  released->wait(false);
}

TEST(ForkJoin, RunsEveryIndexOnce) {
  ForkJoinPool pool(4);
  for (const size_t count : {0, 1, 5, 64, 10'000}) {
    std::vector<int> runs(count);
    // The plain increments need no lock as long as no index is handed out twice, which the count
    // of ones then confirms.
    pool.parallel_for(count, [&](size_t i) { ++runs[i]; });
    EXPECT_EQ(std::ranges::count(runs, 1), static_cast<ptrdiff_t>(count));

    pool.parallel_ranges(count, 100, [&](size_t begin, size_t end) {
      // A range has at least 100 indexes unless there are fewer in total: for a count of 64, one
      // range covers them all. The runs add up with those of the loop before, hence 2 below.
      EXPECT_GE(end - begin, std::min<size_t>(count, 100));
      for (size_t i = begin; i < end; ++i) ++runs[i];
    });
    EXPECT_EQ(std::ranges::count(runs, 2), static_cast<ptrdiff_t>(count));
  }
}

// Sums by halving: both halves run through the pool, each writing its own local, and join()
// returns once both are done. Ranges under 64 are added directly, so 5000 values end in pieces of
// 39 or 40.
uint64_t sum_halves(ForkJoinPool& pool, const std::vector<uint64_t>& values, size_t begin,
                    size_t end) {
  if (end - begin < 64)
    return std::accumulate(values.begin() + static_cast<ptrdiff_t>(begin),
                           values.begin() + static_cast<ptrdiff_t>(end), uint64_t{0});
  const size_t middle = (begin + end) / 2;
  uint64_t left = 0;
  uint64_t right = 0;
  pool.join([&] { left = sum_halves(pool, values, begin, middle); },
            [&] { right = sum_halves(pool, values, middle, end); });
  return left + right;
}

TEST(ForkJoin, NestsAndServesManyCallersThatHoldLocks) {
  ForkJoinPool pool(4);
  std::vector<uint64_t> values(5000);
  std::iota(values.begin(), values.end(), 0);
  NamedMutex mutex("caller");
  std::vector<Thread> callers;
  std::atomic<int> right{0};
  for (int i = 0; i < 8; ++i) {
    auto caller = Thread::start("caller", [&] {
      for (int round = 0; round < 20; ++round) {
        // Held across the whole pool call, so the eight callers take turns while the tasks inside
        // nest further joins.
        const auto guard = mutex.lock();
        pool.parallel_for(4, [&](size_t) {
          if (sum_halves(pool, values, 0, values.size()) == 4999 * 5000 / 2) ++right;
        });
      }
    });
    ASSERT_TRUE(caller);
    callers.push_back(std::move(*caller));
  }
  // Destroying the threads joins them, so the count is final when it is compared: 8 callers, 20
  // rounds, 4 tasks each.
  callers.clear();
  EXPECT_EQ(right, 8 * 20 * 4);
}

TEST(ForkJoin, ServesACallerWhoseLockTheTasksOfOthersWaitFor) {
  ForkJoinPool pool(2);
  NamedMutex mutex("wanted by all");
  std::atomic<int> waiting{0};
  std::vector<Thread> others;
  {
    // While this is held, the tasks of the other callers block and can tie up the pool's workers.
    // The loop of 100 below must still finish, so this caller can neither depend on those workers
    // nor pick up one of the blocked tasks.
    const auto guard = mutex.lock();
    for (int i = 0; i < 2; ++i) {
      auto other = Thread::start("other", [&] {
        pool.parallel_for(2, [&](size_t) {
          ++waiting;
          waiting.notify_all();
          EXPECT_TRUE(mutex.lock());
        });
      });
      ASSERT_TRUE(other);
      others.push_back(std::move(*other));
    }
    // wait() returns when the value differs from the one seen, so the loop reads it again until
    // two tasks have arrived.
    for (int seen; (seen = waiting) < 2;) waiting.wait(seen);
    std::atomic<int> runs{0};
    pool.parallel_for(100, [&](size_t) { ++runs; });
    EXPECT_EQ(runs, 100);
  }
  // Joins after the scope has released the lock; joining within it would wait for tasks that need
  // that lock.
  others.clear();
}

TEST(ForkJoin, HandsAnExceptionToTheCaller) {
  ForkJoinPool pool(4);
  const auto fail_at_seven = [](size_t i) {
    if (i == 7) throw std::runtime_error("seven");
  };
  EXPECT_THROW(pool.parallel_for(1000, fail_at_seven), std::runtime_error);
  // The failure must reach the caller from either side of a join, and the pool must still run
  // complete loops afterwards.
  EXPECT_THROW(pool.join([] {}, [&] { fail_at_seven(7); }), std::runtime_error);
  EXPECT_THROW(pool.join([&] { fail_at_seven(7); }, [] {}), std::runtime_error);
  std::atomic<int> runs{0};
  pool.parallel_for(100, [&](size_t) { ++runs; });
  EXPECT_EQ(runs, 100);
}

}  // namespace
}  // namespace korvel::base
