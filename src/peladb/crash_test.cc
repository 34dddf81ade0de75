// Kills a writing process again and again over one directory, and lets its system calls fail one
// after the other, and compares what the next process finds with what was acknowledged.
// Each lane is a partition, which its writer publishes now and then or which moves by a rule. With
// the unified log each lane lies in both families.

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/testing/temp_dir.h"
#include "peladb/db.h"
#include "peladb/part.h"
#include "peladb/testing/disk_calls.h"
#include "peladb/testing/test_environment.h"
#include "peladb/testing/test_lanes.h"
#include "peladb/testing/test_layouts.h"

#ifdef __SANITIZE_THREAD__
// Writers that end without closing the database leave its threads behind, as they should.
extern "C" const char* __tsan_default_options() { return "report_thread_leaks=0"; }
#endif

namespace peladb {
namespace {

using korvel::base::TempDir;
using test_lanes::Content;

constexpr size_t LANES = 4;

struct Lane {
  Content content;    // after every commit that is certain
  uint64_t next = 1;  // the commit that may have happened or not
};

// What the writing process tells; a pipe keeps messages of this size whole.
struct Message {
  enum Kind : uint32_t {
    Found,          // the lane is as it was, without its uncertain commit
    FoundWithNext,  // the uncertain commit has happened
    Committed,
    Failed,
  };
  Kind kind;
  uint32_t lane;
  uint64_t commit;
};

struct Plan {
  uint64_t commits_per_lane = UINT64_MAX;
  int64_t first_failure = INT64_MAX;
  int64_t end_of_failures = INT64_MAX;
  bool closes = false;  // the database before the process ends
  bool migrates = false;
  int64_t last_disk_step = INT64_MAX;  // the process is killed as it makes this one
};

// Kills its own process at the n-th creation of a file or sync.
class Killer : public disk_calls::Observer {
 public:
  explicit Killer(int64_t steps_before) : steps_left_(steps_before) {}
  void created(int) override { step(); }
  void synced(int) override { step(); }

 private:
  void step() {
    if (steps_left_-- == 0) raise(SIGKILL);
  }

  int64_t steps_left_;
};

// The process that is killed. It never returns to the test that forked it.
class Writer {
 public:
  Writer(const std::string& directory, WalLayout layout, const std::vector<Lane>& lanes, int pipe,
         const Plan& plan)
      : directory_(directory), layout_(layout), lanes_(lanes), pipe_(pipe), plan_(plan) {}

  [[noreturn]] void run() {
    disk_calls::fail(plan_.first_failure, plan_.end_of_failures);
    Killer killer(plan_.last_disk_step);
    if (plan_.last_disk_step != INT64_MAX) disk_calls::observe(&killer);
    open();
    check();
    std::vector<std::thread> threads;
    for (size_t lane = 0; lane < LANES; ++lane) threads.emplace_back([this, lane] { write(lane); });
    for (std::thread& thread : threads) thread.join();
    if (plan_.closes) db_.reset();
    const bool has_failed = disk_calls::counted() > plan_.first_failure;
    _exit(plan_.first_failure != INT64_MAX && !has_failed ? ALL_CALLS_TRIED : 0);
  }

  static constexpr int ALL_CALLS_TRIED = 7;

 private:
  void open() {
    const SyncMode sync_mode = lanes_[0].next % 2 == 0 ? SyncMode::Full : SyncMode::None;
    Options options = test_layouts::options(directory_ + "/db", layout_, sync_mode);
    if (plan_.migrates) options.unified_memtable = options.migrate_to_unified = true;
    options.tiers = {{.name = "cold", .prefix = directory_ + "/cold", .backend = LocalTier()},
                     {.name = "shared",
                      .prefix = directory_ + "/shared",
                      .backend = LocalTier(),
                      .shared = true}};
    options.tier_move_interval = std::chrono::milliseconds(2);
    options.flush_threads = 2;
    auto opened = Db::open(std::move(options));
    if (!opened) give_up("open", opened.error());
    db_ = *opened;
    if (db_->cf_handle("full") == nullptr) {
      // Without syncs everything survives a killed process too.
      const auto created = db_->create_column_families(
          {{"full", test_lanes::partitioned_config(SyncMode::Full, LANES)},
           {"none", test_lanes::partitioned_config(SyncMode::None, LANES)}});
      if (!created) give_up("create", created.error());
    }
  }

  std::vector<ColumnFamilyRef> families(size_t lane) {
    if (layout_ == WalLayout::Unified) return {db_->cf_handle("full"), db_->cf_handle("none")};
    return {db_->cf_handle(lane % 2 == 0 ? "full" : "none")};
  }

  void check() {
    for (uint32_t lane = 0; lane < LANES; ++lane) {
      const auto read = test_lanes::read_lane(*db_, families(lane), lane);
      if (!read) give_up("scan", read.error());
      const Content& found = *read;

      Content expected = lanes_[lane].content;
      if (found == expected) {
        tell({Message::Found, lane, lanes_[lane].next});
        continue;
      }
      test_lanes::apply(lane, lanes_[lane].next, expected);
      if (found != expected) {
        complain(fmt::format("lane {} is neither before nor after commit {}: {}", lane,
                             lanes_[lane].next, test_lanes::first_difference(found, expected)));
      }
      tell({Message::FoundWithNext, lane, lanes_[lane].next});
    }
  }

  void write(size_t lane) {
    const std::vector<ColumnFamilyRef> targets = families(lane);
    const auto number = static_cast<uint32_t>(lane);
    bool failed = false;
    for (uint64_t i = 0; i < plan_.commits_per_lane; ++i) {
      const uint64_t commit = lanes_[lane].next + 1 + i;
      const Status committed = test_lanes::commit(*db_, targets, lane, commit);
      if (committed) {
        tell({Message::Committed, number, commit});
        failed = false;
        if (commit % 40 == 0) publish(lane);
        continue;
      }
      if (plan_.first_failure == INT64_MAX) give_up("commit", committed.error());
      if (failed) return;  // the database refuses for good
      tell({Message::Failed, number, commit});
      failed = true;
    }
  }

  void publish(size_t lane) {
    for (const ColumnFamilyRef& family : families(lane)) {
      const auto published =
          db_->publish_partition(family, test_lanes::partition_of(lane), "shared");
      if (!published && !published.error().is_not_found()) give_up("publish", published.error());
    }
  }

  void tell(const Message& message) { syscall(SYS_write, pipe_, &message, sizeof(message)); }

  // Failures are only expected where they are provoked.
  [[noreturn]] void give_up(std::string_view step, const DbError& error) {
    if (plan_.first_failure != INT64_MAX) _exit(0);
    complain(fmt::format("{}: {}", step, error.to_string()));
  }
  [[noreturn]] static void complain(const std::string& text) {
    syscall(SYS_write, STDERR_FILENO, text.data(), text.size());
    syscall(SYS_write, STDERR_FILENO, "\n", 1);
    _exit(1);
  }

  const std::string directory_;
  const WalLayout layout_;
  const std::vector<Lane>& lanes_;
  const int pipe_;
  const Plan plan_;
  std::shared_ptr<Db> db_;
};

class CrashTest : public testing::Test {
 protected:
  explicit CrashTest(WalLayout layout) : layout_(layout) {}

  // Runs a writer until it ends, or until it has sent that many messages and a little time has
  // passed. Returns how it ended, as waitpid() tells.
  int run_writer(const Plan& plan, uint64_t messages = UINT64_MAX, uint64_t then_us = 0) {
    int ends[2];
    EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
    std::fflush(nullptr);  // or the child could print it again
    const pid_t child = fork();
    if (child == 0) {
      close(ends[0]);
      Writer(directory_.path(), layout_, lanes_, ends[1], plan).run();
    }
    close(ends[1]);
    if (messages == 0) kill_after(child, then_us);
    Message message;
    for (uint64_t count = 1; read(ends[0], &message, sizeof(message)) == sizeof(message); ++count) {
      take(message);
      if (count == messages) kill_after(child, then_us);
    }
    close(ends[0]);
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    return status;
  }

  static void kill_after(pid_t child, uint64_t pause_us) {
    usleep(static_cast<useconds_t>(pause_us));
    kill(child, SIGKILL);
  }

  void take(const Message& message) {
    Lane& lane = lanes_[message.lane];
    switch (message.kind) {
      case Message::Found:
        lane.next = message.commit + 1;
        break;
      case Message::FoundWithNext:
      case Message::Committed:
        test_lanes::apply(message.lane, message.commit, lane.content);
        lane.next = message.commit + 1;
        ++commits_;
        break;
      case Message::Failed:
        lane.next = message.commit;
        break;
    }
  }

  const WalLayout layout_;
  TempDir directory_;
  std::vector<Lane> lanes_{LANES};
  uint64_t commits_ = 0;
};

class Crash : public CrashTest, public testing::WithParamInterface<WalLayout> {
 protected:
  Crash() : CrashTest(GetParam()) {}
};

INSTANTIATE_TEST_SUITE_P(Layouts, Crash, test_layouts::both(), test_layouts::name);

TEST_P(Crash, AKilledProcessLosesNothingThatItAcknowledged) {
  const uint64_t seed = test_seed();
  SCOPED_TRACE("KORVEL_TEST_SEED=" + std::to_string(seed));
  std::mt19937_64 random(seed);
  for (uint64_t round = 0; round < 20 * test_scale(); ++round) {
    // Every fourth one dies while it opens what the one before left.
    const bool early = random() % 4 == 0;
    const int status = early ? run_writer({}, random() % (LANES + 1), random() % 20'000)
                             : run_writer({}, random() % 400, random() % 2'000);
    ASSERT_TRUE(WIFSIGNALED(status)) << "round " << round;
  }
  EXPECT_GT(commits_, 0u);
  EXPECT_EQ(run_writer({.commits_per_lane = 0}), 0);
}

// One call fails, or all from that one on. Every other process closes the database before it ends.
// A short run tries every third call, beginning somewhere else each time.
TEST_P(Crash, AFailedCallLosesNothingThatWasAcknowledged) {
  const uint64_t seed = test_seed();
  const int64_t step = test_scale() > 1 ? 1 : 3;
  for (const bool once : {true, false}) {
    for (int64_t call = static_cast<int64_t>(seed % 3) % step;; call += step) {
      SCOPED_TRACE(fmt::format("call {}{}", call, once ? "" : " and all later ones"));
      const int status = run_writer({.commits_per_lane = 3,
                                     .first_failure = call,
                                     .end_of_failures = once ? call + 1 : INT64_MAX,
                                     .closes = call % 2 == 0});
      ASSERT_TRUE(WIFEXITED(status));
      if (WEXITSTATUS(status) == Writer::ALL_CALLS_TRIED) break;
      ASSERT_EQ(WEXITSTATUS(status), 0);
      // Looks at what the failures left, and keeps the logs from growing faster than `call`.
      if (call / step % 4 == 3) {
        ASSERT_EQ(run_writer({.commits_per_lane = 0, .closes = true}), 0);
      }
    }
  }
  ASSERT_EQ(run_writer({.commits_per_lane = 0}), 0);
}

// Every attempt starts from the same database, with separate logs that hold commits.
class MigrationCrash : public CrashTest {
 protected:
  MigrationCrash() : CrashTest(WalLayout::PerColumnFamily) {
    EXPECT_EQ(run_writer({.commits_per_lane = 30}), 0);
    std::filesystem::copy(directory_.path(), start_.path(),
                          std::filesystem::copy_options::recursive);
    start_lanes_ = lanes_;
  }

  // Returns how the attempt ended, after a second one has found everything.
  int migrate_twice(Plan first) {
    std::filesystem::remove_all(directory_.path());
    std::filesystem::copy(start_.path(), directory_.path(),
                          std::filesystem::copy_options::recursive);
    lanes_ = start_lanes_;
    first.commits_per_lane = 0;
    first.migrates = true;
    const int status = run_writer(first);
    EXPECT_EQ(run_writer({.commits_per_lane = 0, .migrates = true}), 0);
    return status;
  }

 private:
  TempDir start_;
  std::vector<Lane> start_lanes_;
};

TEST_F(MigrationCrash, AKillAtAnyStepLosesNothing) {
  for (int64_t step = 0; !HasFailure(); ++step) {
    SCOPED_TRACE(fmt::format("step {}", step));
    const int status = migrate_twice({.last_disk_step = step});
    if (WIFSIGNALED(status)) continue;
    EXPECT_EQ(status, 0);
    EXPECT_GT(step, 20);
    break;
  }
}

// A short run tries every seventh call, beginning somewhere else each time.
TEST_F(MigrationCrash, AFailedCallLosesNothing) {
  const int64_t step = test_scale() > 1 ? 1 : 7;
  for (int64_t call = static_cast<int64_t>(test_seed() % 7) % step; !HasFailure(); call += step) {
    SCOPED_TRACE(fmt::format("call {}", call));
    const int status = migrate_twice({.first_failure = call, .end_of_failures = call + 1});
    if (WIFEXITED(status) && WEXITSTATUS(status) == Writer::ALL_CALLS_TRIED) break;
    EXPECT_EQ(status, 0);
  }
}

}  // namespace
}  // namespace peladb
