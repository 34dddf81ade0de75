// Kills a writing process again and again over one directory, and lets its system calls fail one
// after the other, and compares what the next process finds with what was acknowledged.
//
// Each lane is one writer with keys of its own, whose n-th commit is always the same. So after a
// crash a lane must hold exactly its acknowledged commits, and perhaps the one that was under way.
//
// KORVEL_TEST_SEED repeats the choices of a run, KORVEL_TEST_SCALE makes it that many times as
// long.

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <optional>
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

#include "base/result.h"
#include "base/temp_dir.h"
#include "peladb/db.h"
#include "peladb/ingestion.h"

namespace {

// Counts the calls that can fail to reach the disk, and fails those from first_failure up to
// end_of_failures.
std::atomic<int64_t> disk_calls{0};
std::atomic<int64_t> first_failure{INT64_MAX};
std::atomic<int64_t> end_of_failures{INT64_MAX};

bool fails_now() {
  if (first_failure.load(std::memory_order_relaxed) == INT64_MAX) return false;
  const int64_t call = disk_calls.fetch_add(1);
  if (call < first_failure || call >= end_of_failures) return false;
  errno = EIO;
  return true;
}

}  // namespace

// They take the place of the library's in this program.
extern "C" ssize_t write(int file, const void* bytes, size_t length) {
  return fails_now() ? -1 : syscall(SYS_write, file, bytes, length);
}
extern "C" ssize_t pwrite(int file, const void* bytes, size_t length, off_t offset) {
  return fails_now() ? -1 : syscall(SYS_pwrite64, file, bytes, length, offset);
}
extern "C" int fsync(int file) {
  return fails_now() ? -1 : static_cast<int>(syscall(SYS_fsync, file));
}
extern "C" int fdatasync(int file) {
  return fails_now() ? -1 : static_cast<int>(syscall(SYS_fdatasync, file));
}
extern "C" int rename(const char* from, const char* to) noexcept {
  return fails_now() ? -1 : static_cast<int>(syscall(SYS_rename, from, to));
}

namespace peladb {
namespace {

using korvel::base::TempDir;
using Content = std::map<std::string, std::string>;

uint64_t from_environment(const char* name, uint64_t otherwise) {
  const char* const text = std::getenv(name);
  return text == nullptr ? otherwise : std::strtoull(text, nullptr, 10);
}

constexpr size_t LANES = 4;

struct Lane {
  Content content;    // after every commit that is certain
  uint64_t next = 1;  // the commit that may have happened or not
};

struct Write {
  std::string key;
  std::optional<std::string> value;  // none for a deletion
};

std::vector<Write> writes_of(size_t lane, uint64_t commit) {
  std::mt19937_64 random(lane * 1'000'003 + commit);
  std::vector<Write> writes;
  for (uint64_t count = 1 + random() % 8; count > 0; --count) {
    Write write{fmt::format("{}/{:03}", lane, random() % 150), std::nullopt};
    if (random() % 3 != 0) {
      write.value = fmt::format("{} {}", commit, std::string(random() % 10 == 0 ? 2000 : 50, 'x'));
    }
    writes.push_back(std::move(write));
  }
  return writes;
}

void apply(size_t lane, uint64_t commit, Content& content) {
  for (const Write& write : writes_of(lane, commit)) {
    content.erase(write.key);
    if (write.value) content.emplace(write.key, *write.value);
  }
}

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
};

// The process that is killed. It never returns to the test that forked it.
class Writer {
 public:
  Writer(const std::string& directory, const std::vector<Lane>& lanes, int pipe, const Plan& plan)
      : directory_(directory), lanes_(lanes), pipe_(pipe), plan_(plan) {}

  [[noreturn]] void run() {
    end_of_failures = plan_.end_of_failures;
    first_failure = plan_.first_failure;
    open();
    check();
    std::vector<std::thread> threads;
    for (size_t lane = 0; lane < LANES; ++lane) threads.emplace_back([this, lane] { write(lane); });
    for (std::thread& thread : threads) thread.join();
    _exit(first_failure != INT64_MAX && disk_calls <= first_failure ? ALL_CALLS_TRIED : 0);
  }

  static constexpr int ALL_CALLS_TRIED = 7;

 private:
  void open() {
    Options options(directory_);
    options.flush_threads = 2;
    auto opened = Db::open(std::move(options));
    if (!opened) give_up("open", opened.error());
    db_ = *opened;
    if (db_->cf_handle("full") == nullptr) {
      ColumnFamilyConfig config;
      config.write_buffer_size = 20'000;
      config.value_log_threshold = 1'000;
      config.l1_base_bytes = 100'000;
      config.target_file_size = 20'000;
      config.sync_mode = SyncMode::Full;
      ColumnFamilyConfig unsynced = config;
      unsynced.sync_mode = SyncMode::None;  // survives a killed process too
      const auto created = db_->create_column_families({{"full", config}, {"none", unsynced}});
      if (!created) give_up("create", created.error());
    }
  }

  ColumnFamilyRef family(size_t lane) { return db_->cf_handle(lane % 2 == 0 ? "full" : "none"); }

  void check() {
    for (uint32_t lane = 0; lane < LANES; ++lane) {
      Content found;
      const std::string low = fmt::format("{}/", lane);
      const std::string high = fmt::format("{}0", lane);  // '0' follows '/'
      Txn txn = db_->begin_txn(IsolationLevel::Snapshot);
      DbIterator scan = txn.range(family(lane), Bound::included(low), Bound::excluded(high));
      for (scan.seek_to_first(); scan.valid(); scan.next()) found.emplace(scan.key(), scan.value());
      if (scan.status()) give_up("scan", *scan.status());

      Content expected = lanes_[lane].content;
      if (found == expected) {
        tell({Message::Found, lane, lanes_[lane].next});
        continue;
      }
      apply(lane, lanes_[lane].next, expected);
      if (found != expected) {
        complain(fmt::format("lane {} is neither before nor after commit {}: {}", lane,
                             lanes_[lane].next, first_difference(found, expected)));
      }
      tell({Message::FoundWithNext, lane, lanes_[lane].next});
    }
  }

  static std::string first_difference(const Content& found, const Content& expected) {
    for (const auto& [key, value] : expected) {
      const auto other = found.find(key);
      if (other == found.end()) return fmt::format("{} is missing", key);
      if (other->second != value) {
        return fmt::format("{} has {:.20}, not {:.20}", key, other->second, value);
      }
    }
    for (const auto& [key, value] : found) {
      if (!expected.contains(key)) return fmt::format("{} came back with {:.20}", key, value);
    }
    return "nothing";
  }

  void write(size_t lane) {
    const ColumnFamilyRef target = family(lane);
    const auto number = static_cast<uint32_t>(lane);
    bool failed = false;
    for (uint64_t i = 0; i < plan_.commits_per_lane; ++i) {
      const uint64_t commit = lanes_[lane].next + 1 + i;
      const Status committed = commit % 16 == 0 ? ingest(target, writes_of(lane, commit))
                                                : this->commit(target, writes_of(lane, commit));
      if (committed) {
        tell({Message::Committed, number, commit});
        failed = false;
        continue;
      }
      if (plan_.first_failure == INT64_MAX) give_up("commit", committed.error());
      if (failed) return;  // the database refuses for good
      tell({Message::Failed, number, commit});
      failed = true;
    }
  }

  Status commit(const ColumnFamilyRef& target, const std::vector<Write>& writes) {
    Txn txn = db_->begin_txn(IsolationLevel::ReadCommitted);
    for (const Write& write : writes) {
      txn.stage_write(target, write.key, write.value.value_or(""), 0, !write.value);
    }
    return txn.commit();
  }

  Status ingest(const ColumnFamilyRef& target, const std::vector<Write>& writes) {
    std::map<std::string, std::optional<std::string>> newest;
    for (const Write& write : writes) newest.insert_or_assign(write.key, write.value);
    KORVEL_TRY(ingestion, db_->begin_ingestion(target));
    for (const auto& [key, value] : newest) {
      KORVEL_TRY_VOID(ingestion.put(key, value.value_or(""), {}, !value));
    }
    KORVEL_TRY_VOID(ingestion.finish());
    return {};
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
  const std::vector<Lane>& lanes_;
  const int pipe_;
  const Plan plan_;
  std::shared_ptr<Db> db_;
};

class Crash : public testing::Test {
 protected:
  // Runs a writer until it ends, or until it has sent that many messages and a little time has
  // passed. Returns how it ended, as waitpid() tells.
  int run_writer(const Plan& plan, uint64_t messages = UINT64_MAX, uint64_t then_us = 0) {
    int ends[2];
    EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
    std::fflush(nullptr);  // or the child could print it again
    const pid_t child = fork();
    if (child == 0) {
      close(ends[0]);
      Writer(directory_.path(), lanes_, ends[1], plan).run();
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
        apply(message.lane, message.commit, lane.content);
        lane.next = message.commit + 1;
        ++commits_;
        break;
      case Message::Failed:
        lane.next = message.commit;
        break;
    }
  }

  TempDir directory_;
  std::vector<Lane> lanes_{LANES};
  uint64_t commits_ = 0;
};

TEST_F(Crash, AKilledProcessLosesNothingThatItAcknowledged) {
  const uint64_t seed = from_environment("KORVEL_TEST_SEED", std::random_device()());
  SCOPED_TRACE("KORVEL_TEST_SEED=" + std::to_string(seed));
  std::mt19937_64 random(seed);
  for (uint64_t round = 0; round < 20 * from_environment("KORVEL_TEST_SCALE", 1); ++round) {
    // Every fourth one dies while it opens what the one before left.
    const bool early = random() % 4 == 0;
    const int status = early ? run_writer({}, random() % (LANES + 1), random() % 20'000)
                             : run_writer({}, random() % 1'000, random() % 2'000);
    ASSERT_TRUE(WIFSIGNALED(status)) << "round " << round;
  }
  EXPECT_GT(commits_, 0u);
  EXPECT_EQ(run_writer({.commits_per_lane = 0}), 0);
}

// One call fails, or all from that one on; then the process ends without closing the database.
TEST_F(Crash, AFailedCallLosesNothingThatWasAcknowledged) {
  for (const bool once : {true, false}) {
    for (int64_t call = 0;; ++call) {
      SCOPED_TRACE(fmt::format("call {}{}", call, once ? "" : " and all later ones"));
      const int status = run_writer({.commits_per_lane = 6,
                                     .first_failure = call,
                                     .end_of_failures = once ? call + 1 : INT64_MAX});
      ASSERT_TRUE(WIFEXITED(status));
      if (WEXITSTATUS(status) == Writer::ALL_CALLS_TRIED) break;
      ASSERT_EQ(WEXITSTATUS(status), 0);  // the next one looks at what this one left
    }
  }
  ASSERT_EQ(run_writer({.commits_per_lane = 0}), 0);
}

}  // namespace
}  // namespace peladb
