/*
 * Runs transactions against a real database in a temporary directory, with two families that have
 * small write buffers. The first tests go through staging, bounds, finishing and the isolation
 * levels step by step in one thread. Later ones let several threads commit and read at once, count
 * what went wrong in atomics and join the threads before looking at the counts. One holds back a
 * disk sync to keep an early commit unfinished.
 */
#include <atomic>
#include <chrono>
#include <optional>
#include <thread>

#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/db.h"
#include "peladb/family/column_family.h"
#include "peladb/staged_writes.h"
#include "peladb/testing/disk_calls.h"

namespace peladb {
namespace {

using korvel::base::TempDir;
using enum IsolationLevel;

class Transactions : public testing::Test {
 protected:
  void SetUp() override {
    auto opened = Db::open(Options(directory_.path()));
    ASSERT_TRUE(opened) << opened.error().to_string();
    db_ = *opened;
    ColumnFamilyConfig small;
    small.write_buffer_size = 20'000;
    auto families = db_->create_column_families({{"a", small}, {"b", small}});
    ASSERT_TRUE(families) << families.error().to_string();
    a_ = families->front();
    b_ = families->back();
  }

  // Takes the iterator by value, so a scan can be read after the transaction it came from has
  // ended.
  static std::string contents(DbIterator scan) {
    std::string text;
    for (scan.seek_to_first(); scan.valid(); scan.next()) {
      text += std::string(scan.key()) + "=" + std::string(scan.value()) + " ";
    }
    EXPECT_FALSE(scan.status());
    return text;
  }

  TempDir directory_;
  std::shared_ptr<Db> db_;
  ColumnFamilyRef a_;
  ColumnFamilyRef b_;
};

TEST_F(Transactions, TheLastWriteOfAKeyIsCommittedInThePlaceOfItsFirst) {
  Txn txn = db_->begin_txn(ReadCommitted);
  ASSERT_TRUE(txn.put(a_, "k", "1"));
  ASSERT_TRUE(txn.put(a_, "l", "2"));
  ASSERT_TRUE(txn.put(b_, "k", "3"));
  ASSERT_TRUE(txn.put(a_, "k", "4"));
  ASSERT_TRUE(txn.commit());
  // Four writes but three distinct keys: "k" in a_ keeps the first place with its last value, "l"
  // comes second and "k" in b_ third. The next commit therefore gets 4.
  EXPECT_EQ(a_->latest_seq("k"), 1u);
  EXPECT_EQ(a_->latest_seq("l"), 2u);
  EXPECT_EQ(b_->latest_seq("k"), 3u);
  EXPECT_EQ(db_->get(a_, "k"), "4");
  EXPECT_EQ(db_->get(b_, "k"), "3");
  ASSERT_TRUE(db_->begin_txn(Snapshot).commit());  // without writes it takes no sequence
  ASSERT_TRUE(db_->put(a_, "m", ""));
  EXPECT_EQ(a_->latest_seq("m"), 4u);
}

TEST_F(Transactions, ReadsSeeTheStagedWrites) {
  ASSERT_TRUE(db_->put(a_, "b", "committed"));
  ASSERT_TRUE(db_->put(a_, "c", "committed"));
  Txn txn = db_->begin_txn(Snapshot);
  ASSERT_TRUE(txn.put(a_, "a", "new"));
  ASSERT_TRUE(txn.put(a_, "b", "changed"));
  txn.stage_write(a_, "c", "", 0, true);
  // An expiry of 1 is long past. get() returns a staged value whatever its expiry, while the scan
  // below leaves it out.
  txn.stage_write(a_, "d", "expired", 1);
  ASSERT_TRUE(txn.put(b_, "a", "other family"));
  EXPECT_EQ(txn.get(a_, "b"), "changed");
  EXPECT_EQ(txn.get(a_, "c"), std::unexpected(DbError::not_found()));
  EXPECT_EQ(txn.get(a_, "d"), "expired");
  DbIterator scan = txn.range(a_, Bound::unbounded(), Bound::unbounded());
  // The scan is read only after the rollback, so it has to keep the staged writes alive by itself.
  ASSERT_TRUE(txn.rollback());
  EXPECT_EQ(contents(std::move(scan)), "a=new b=changed ");
  // With the staged writes gone, the read falls through to the snapshot.
  EXPECT_EQ(txn.get(a_, "b"), "committed");
}

TEST_F(Transactions, BoundsHoldForWritesStagedOnAnEmptyDatabase) {
  Txn txn = db_->begin_txn(Snapshot);
  // Nothing is committed, so the staged writes are the only source that the bounds can apply to.
  for (const char* key : {"a", "b", "c"}) ASSERT_TRUE(txn.put(a_, key, "1"));
  EXPECT_EQ(contents(txn.range(a_, Bound::excluded("a"), Bound::excluded("c"))), "b=1 ");
  EXPECT_EQ(contents(txn.range(a_, Bound::included("a"), Bound::included("c"))), "a=1 b=1 c=1 ");
}

TEST_F(Transactions, AFinishedOneRefusesToGoOn) {
  const auto refused = std::unexpected(DbError::invalid_args("transaction already finished"));
  // Both ways to finish must leave the same state: writes and commits are refused, while another
  // rollback succeeds and does nothing.
  for (const bool commit : {true, false}) {
    Txn txn = db_->begin_txn(ReadCommitted);
    ASSERT_TRUE(txn.put(a_, "k", "v"));
    ASSERT_TRUE(commit ? txn.commit() : txn.rollback());
    EXPECT_EQ(txn.put(a_, "k", "w"), refused);
    EXPECT_EQ(txn.commit(), refused);
    EXPECT_TRUE(txn.rollback());
  }
}

TEST_F(Transactions, IsolationLevels) {
  struct Case {
    IsolationLevel level;
    bool sees_later_commits;
    // What the commit fails with after another commit has overwritten the key it writes, or in the
    // next field a key it has only read. Empty means that the commit goes through.
    std::optional<std::string> overwriting;
    std::optional<std::string> having_read;
  };
  const std::string conflict = "write-write conflict on key [97, 98]";
  for (const Case& expected :
       {Case{ReadUncommitted, true, {}, {}}, Case{ReadCommitted, true, {}, {}},
        Case{RepeatableRead, false, {}, {}}, Case{Snapshot, false, conflict, {}},
        Case{Serializable, false, conflict, "read-set changed"}}) {
    SCOPED_TRACE(static_cast<int>(expected.level));
    // Each round starts with a fresh commit, so the versions left by the round before lie within
    // the new snapshots and cause no conflict.
    ASSERT_TRUE(db_->put(a_, "ab", "old"));
    Txn writer = db_->begin_txn(expected.level);
    Txn reader = db_->begin_txn(expected.level);
    Txn scanner = db_->begin_txn(expected.level);
    EXPECT_EQ(reader.get(a_, "ab"), "old");
    // Committed after the three transactions have begun, so it is newer than any snapshot they
    // hold.
    ASSERT_TRUE(db_->put(a_, "ab", "new"));
    const std::string seen = expected.sees_later_commits ? "new" : "old";
    EXPECT_EQ(writer.get(a_, "ab"), seen);
    EXPECT_EQ(contents(scanner.range(a_, Bound::included("ab"), Bound::included("ab"))),
              "ab=" + seen + " ");

    const auto result = [](Txn& txn) {
      const Status status = txn.commit();
      return status ? std::nullopt : std::optional(status.error().message());
    };
    ASSERT_TRUE(writer.put(a_, "ab", "mine"));
    // The writer has read "ab" as well, yet Serializable reports the write conflict, because
    // written keys are checked before read ones.
    EXPECT_EQ(result(writer), expected.overwriting);
    EXPECT_EQ(db_->get(a_, "ab"), expected.overwriting ? "new" : "mine");
    // Writes a key that nobody else has touched since the snapshot, so only the earlier read of
    // "ab" can make this commit fail.
    ASSERT_TRUE(reader.put(a_, "x", ""));
    EXPECT_EQ(result(reader), expected.having_read);
    ASSERT_TRUE(scanner.put(a_, "y", ""));
    EXPECT_EQ(result(scanner), std::nullopt);
  }
}

TEST_F(Transactions, AFailedDatabaseLeavesThemOpen) {
  Txn txn = db_->begin_txn(Snapshot);
  ASSERT_TRUE(txn.put(a_, "k", "v"));
  // The latch is shared by the whole database. Commit looks at it before it marks the transaction
  // finished, which is why the staged value can still be read and the rollback still works.
  a_->shared()->latch->poison("the disk is gone");
  const auto refused = std::unexpected(DbError::poisoned("the disk is gone"));
  EXPECT_EQ(txn.commit(), refused);
  EXPECT_EQ(txn.get(a_, "k"), "v");
  EXPECT_EQ(db_->remove(a_, "k"), refused);
  EXPECT_EQ(db_->flush_column_family(a_), refused);
  EXPECT_TRUE(txn.rollback());
}

// The visible sequence waits for the slowest commit; one's own commits may not.
TEST_F(Transactions, EveryThreadSeesItsOwnCommits) {
  std::atomic<int> missed = 0;
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    // The key is built into the closure, since the loop's counter changes and ends while the
    // thread runs.
    threads.emplace_back([&, key = "thread " + std::to_string(thread)] {
      for (int i = 0; i < 2'000; ++i) {
        const std::string value = std::to_string(i);
        if (!db_->put(i % 2 == 0 ? a_ : b_, key, value)) ++missed;
        // Goes through the five levels in turn, so both snapshot reads and current reads follow
        // directly on a put. The value is the thread's latest, as no other thread uses its key.
        Txn txn = db_->begin_txn(static_cast<IsolationLevel>(i % 5));
        if (txn.get(i % 2 == 0 ? a_ : b_, key) != value) ++missed;
      }
    });
  }
  // Clearing joins the threads, so the count is final when it is compared.
  threads.clear();
  EXPECT_EQ(missed, 0);
}

// For longer than a snapshot would wait.
TEST_F(Transactions, AwaitedCommitsAreVisibleToAllHoweverSlowTheDiskIs) {
  ColumnFamilyConfig config;
  config.sync_mode = SyncMode::Full;
  const auto synced = db_->create_column_families({{"synced", config}});
  ASSERT_TRUE(synced);
  // Declared before the two threads, which are joined first on the way out and still use it.
  std::optional<disk_calls::HeldSync> slow_disk(std::in_place);
  const std::jthread earlier([&] { EXPECT_TRUE(db_->put(synced->front(), "k", "v")); });
  slow_disk->await();
  const std::jthread release([&] {
    // Longer than the one second that a snapshot waits for its thread's own commits, so passing
    // that deadline can't be what ends the wait.
    std::this_thread::sleep_for(std::chrono::milliseconds(1'200));
    slow_disk.reset();
  });
  ASSERT_TRUE(db_->put(a_, "k", "v"));
  db_->await_visible_commits();
  // A new thread has no commits of its own, so it sees only what is visible to all.
  std::jthread([&] { EXPECT_EQ(db_->get(a_, "k"), "v"); }).join();
}

TEST_F(Transactions, NobodySeesHalfACommit) {
  std::atomic<bool> stop = false;
  std::atomic<int> torn = 0;
  std::vector<std::jthread> writers;
  for (int writer = 0; writer < 2; ++writer) {
    writers.emplace_back([&, writer] {
      for (int i = 0; i < 3'000; ++i) {
        Txn txn = db_->begin_txn(ReadCommitted);
        // All three keys get the same value in one commit. A scan that finds two different values
        // has seen part of a commit.
        for (const char* key : {"x", "y", "z"}) {
          (void)txn.put(a_, key, std::to_string(writer) + " " + std::to_string(i));
        }
        if (!txn.commit()) ++torn;
      }
    });
  }
  std::vector<std::jthread> readers;
  // The two levels reach the scan by different ways: one registers a snapshot for it, the other
  // uses the one from the beginning.
  for (const IsolationLevel level : {ReadCommitted, Snapshot}) {
    readers.emplace_back([&, level] {
      while (!stop) {
        Txn txn = db_->begin_txn(level);
        DbIterator scan = txn.range(a_, Bound::unbounded(), Bound::unbounded());
        std::string first;
        for (scan.seek_to_first(); scan.valid(); scan.next()) {
          // Values are never empty here, so an empty `first` means that no entry has been seen. A
          // scan before the first commit finds nothing and passes.
          if (first.empty()) first = scan.value();
          if (scan.value() != first) ++torn;
        }
      }
    });
  }
  // The writers are joined before the readers are told to stop, so that scans run during all the
  // commits.
  writers.clear();
  stop = true;
  readers.clear();
  EXPECT_EQ(torn, 0);
}

TEST_F(Transactions, ManyStagedWritesKeepTheirNewestValues) {
  Txn txn = db_->begin_txn(Snapshot);
  for (int i = 0; i < 20'000; ++i) {
    // Each key is staged four times. As 5'000 is even, all four go to the same family: 7, 5'007,
    // 10'007 and 15'007 are written to "7" in b_.
    const std::string key = std::to_string(i % 5'000);
    ASSERT_TRUE(txn.put(i % 2 == 0 ? a_ : b_, key, std::to_string(i)));
    if (i % 100 == 0) {
      ASSERT_EQ(txn.get(a_, key), std::to_string(i));
    }
  }
  ASSERT_TRUE(txn.commit());
  // The last 5'000 writes cover every key once and hold the values that must win.
  for (int i = 15'000; i < 20'000; ++i) {
    ASSERT_EQ(db_->get(i % 2 == 0 ? a_ : b_, std::to_string(i % 5'000)), std::to_string(i));
  }
}

}  // namespace
}  // namespace peladb
