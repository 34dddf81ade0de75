// What is particular to the unified layout. The model, concurrency, crash and power-cut tests run
// with it too.

#include <filesystem>
#include <fstream>
#include <functional>
#include <set>
#include <thread>

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/file.h"
#include "base/testing/temp_dir.h"
#include "peladb/db.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/log/write_ahead_log.h"
#include "peladb/testing/disk_calls.h"
#include "peladb/testing/test_layouts.h"

namespace peladb {
namespace {

namespace fs = std::filesystem;
using Names = std::set<std::string>;

// Spelled out as the log holds it, where the id of "b" is computed from its name's hash in the
// frame test. Hand-written logs put it before the key to address family "a".
const std::string ID_OF_A = "\x44\xbd\x8a\xd4\x73\xcd\x99\x06";

class UnifiedLog : public testing::Test {
 protected:
  ~UnifiedLog() override { disk_calls::refuse_removal_of(""); }

  // Family "a" ignores the case of its keys.
  void open() {
    // The old database is let go before the same directory is opened again.
    db_.reset();
    db_ = Db::open(options_).value();
    // The families exist already when a directory is reopened, so they are created only the first
    // time. This also lets a read-only open pass through here.
    if (db_->cf_handle("a") == nullptr) {
      ColumnFamilyConfig config;
      config.comparator = "case_insensitive";
      ASSERT_TRUE(db_->create_column_families({{"a", config}, {"b", {}}}));
    }
    a_ = db_->cf_handle("a");
    b_ = db_->cf_handle("b");
  }

  // Opens what the end of the process would leave now.
  void kill_and_open(const std::function<void()>& meanwhile = [] {}) {
    // The directory is copied while the database is still open, so nothing that closing would
    // write gets into the copy. The options point to the copy before `meanwhile` runs, so path()
    // and refusal() work on it there. Each call adds another "+" to the name.
    const std::string remains = options_.path + "+";
    fs::copy(options_.path, remains, fs::copy_options::recursive);
    options_.path = remains;
    meanwhile();
    open();
  }

  std::string refusal() {
    // Has to be closed first, or the attempt would meet the open database. A database that does
    // open is closed again on return.
    db_.reset();
    const auto opened = Db::open(options_);
    return opened ? "opened" : opened.error().to_string();
  }

  Status put_in_both(std::string_view key, std::string_view value) {
    Txn txn = db_->begin_txn(IsolationLevel::Snapshot);
    txn.stage_write(a_, key, value);
    txn.stage_write(b_, key, value);
    return txn.commit();
  }
  std::string get_from_both(std::string_view key) {
    // Any error reads as "-", not only a missing key.
    return db_->get(a_, key).value_or("-") + ' ' + db_->get(b_, key).value_or("-");
  }

  std::string path(std::string_view name) const { return options_.path + '/' + std::string(name); }
  Names files_with(std::string_view part) const {
    // Only file names are collected, so equal names in different directories count once.
    Names names;
    for (const auto& entry : fs::recursive_directory_iterator(options_.path)) {
      if (entry.path().filename().string().contains(part)) names.insert(entry.path().filename());
    }
    return names;
  }
  void write_log(std::string_view name, std::vector<WriteRecord> records) const {
    // Writes a log without a database, which lets a test choose its number, the record order and
    // the sequences.
    const auto log = Wal::open(path(name), SyncMode::Full, {}, nullptr, nullptr).value();
    ASSERT_TRUE(log->wal()->append(records));
  }

  korvel::base::TempDir dir_;
  Options options_ = test_layouts::options(dir_.file("db"), WalLayout::Unified, SyncMode::Full);
  std::shared_ptr<Db> db_;
  ColumnFamilyRef a_;
  ColumnFamilyRef b_;
};

TEST_F(UnifiedLog, ACommitIsOneFrameWithFamilyIdsBeforeItsKeys) {
  open();
  ASSERT_TRUE(put_in_both("k", "v"));
  // Two families were written, but with one sync for both.
  EXPECT_EQ(*a_->shared()->wal_sync_count, 1u);
  EXPECT_EQ(files_with("wal"), Names{"unified-wal-0.log"});

  std::string expected =
      std::string("\0\x09\x01\x01", 4) + ID_OF_A + "kv" + std::string("\0\x09\x01\x02", 4);
  korvel::base::put_be64(expected, b_->name_hash());
  expected += "kv";
  // The frame's first four bytes give the length of its payload, so exactly the first frame is
  // compared.
  const std::string log = korvel::base::read_file(path("unified-wal-0.log")).value();
  EXPECT_EQ(log.substr(WAL_FRAME_HEADER_BYTES, korvel::base::load_le32(log.data())), expected);

  // The stored key is "k". It lies between "K" and "L" only because the family ignores case.
  EXPECT_EQ(a_->holds_entry_in("K", "L"), true);
  ASSERT_TRUE(db_->flush_column_family(a_));
  // Flushing one family flushes the other too, because they share the log: two tables, and a new
  // log in place of the old one.
  EXPECT_EQ(db_->table_stats().tables, 2u);
  EXPECT_EQ(files_with("wal"), Names{"unified-wal-1.log"});
}

TEST_F(UnifiedLog, ReplaysEveryLogUnderTheFamilysOrderAndKeepsThemUntilAFlush) {
  open();
  db_.reset();
  fs::remove(path("unified-wal-0.log"));
  // The lower-numbered log holds the newer version, so the sequence must decide, not the order of
  // the logs. "KEY" and "key" are one key in this family. The second record is the id alone, which
  // stands for the empty key.
  write_log("unified-wal-2.log", {{.key = ID_OF_A + "KEY", .value = "newer", .sequence = 7},
                                  {.key = ID_OF_A, .value = "of the empty key", .sequence = 1}});
  // The last two records belong to no family, the first of them being shorter than an id. They are
  // dropped, but their sequences still count: the next commit below gets 10, after 9.
  write_log("unified-wal-10.log", {{.key = ID_OF_A + "key", .value = "older", .sequence = 6},
                                   {.key = "short", .value = "", .sequence = 8},
                                   {.key = "no family's key", .value = "", .sequence = 9}});
  // Not a log's name. If it were read, its sequence 99 would win over the others.
  write_log("unified-wal-1x.log", {{.key = ID_OF_A + "key", .value = "no log", .sequence = 99}});
  Names logs{"unified-wal-2.log", "unified-wal-10.log", "unified-wal-1x.log"};

  options_.read_only = true;
  open();
  EXPECT_EQ(get_from_both("Key"), "newer -");
  EXPECT_EQ(get_from_both(""), "of the empty key -");
  EXPECT_EQ(put_in_both("k", "v").error().kind(), DbError::Kind::ReadOnly);
  EXPECT_EQ(files_with("wal"), logs);

  options_.read_only = false;
  open();
  // One above 10, the highest number found. The old logs stay, since what was replayed from them
  // is not yet in tables.
  logs.insert("unified-wal-11.log");
  EXPECT_EQ(files_with("wal"), logs);
  ASSERT_TRUE(db_->put(b_, "Key", "next"));
  EXPECT_EQ(b_->latest_seq("Key"), 10u);
  ASSERT_TRUE(db_->flush_column_family(b_));
  // The flush starts log 12 and removes 2, 10 and 11. The file that is no log is left alone.
  EXPECT_EQ(files_with("wal"), (Names{"unified-wal-12.log", "unified-wal-1x.log"}));
  EXPECT_EQ(get_from_both("Key"), "newer next");
}

TEST_F(UnifiedLog, IsKeptAsideWhenItIsDamaged) {
  open();
  for (const char* key : {"1", "2", "3"}) ASSERT_TRUE(put_in_both(key, key));
  kill_and_open([&] {
    // The last byte of the second frame: its write to "a" is whole.
    std::fstream(path("unified-wal-0.log"), std::ios::in | std::ios::out).seekp(71).put('!');
  });
  // Opened a second time, now without the damaged log under its old name, to show that the first
  // frame's writes were saved elsewhere.
  open();
  // The second commit is dropped in both families, although its write to "a" is readable, and so
  // is the third, which comes after the damage.
  EXPECT_EQ(get_from_both("1") + get_from_both("2") + get_from_both("3"), "1 1- -- -");
  EXPECT_EQ(files_with("wal-0"), Names{"unified-wal-0.log.damaged"});
}

TEST_F(UnifiedLog, IsNotTakenForANewDatabaseWhenTheManifestIsLost) {
  open();
  ASSERT_TRUE(put_in_both("k", "v"));
  kill_and_open([&] {
    fs::rename(path("MANIFEST"), path("elsewhere"));
    EXPECT_EQ(refusal(), "corruption: the unified log in " + options_.path +
                             " holds commits, but no MANIFEST lists a family");
    // The refused attempt must have left the log as it was, or the open that follows would not
    // find the commit.
    fs::rename(path("elsewhere"), path("MANIFEST"));
  });
  EXPECT_EQ(get_from_both("k"), "v v");
}

TEST_F(UnifiedLog, GoesOnWithTheOldLogWhileNoNewOneCanBeCreated) {
  // Small enough for the three commits to fill it, so that a new log is wanted while they are
  // still being made.
  options_.unified_write_buffer_size = 200;
  open();
  // A directory with the next log's name makes its creation fail.
  fs::create_directory(path("unified-wal-1.log"));
  for (const char* key : {"1", "2", "3"}) ASSERT_TRUE(put_in_both(key, key));
  EXPECT_FALSE(db_->flush_column_family(a_));
  fs::remove(path("unified-wal-1.log"));
  kill_and_open();
  EXPECT_EQ(get_from_both("3"), "3 3");
}

TEST_F(UnifiedLog, AFlushThatFailsForOneFamilyKeepsTheLogAndAllMemtables) {
  open();
  ASSERT_TRUE(put_in_both("k", "v"));
  // Stands where the table of "b" should go, so that only this family's part of the flush fails.
  fs::create_directory(path("cf-b/2.klog"));
  EXPECT_EQ(db_->flush_column_family(a_).error().message(),
            "unified flush failed: io error: Is a directory (os error 21)");
  // The one name left is that of the directory just made.
  EXPECT_EQ(files_with(".klog"), Names{"2.klog"});
  EXPECT_EQ(get_from_both("k"), "v v");
  EXPECT_EQ(put_in_both("k", "refused").error().kind(), DbError::Kind::Poisoned);
  fs::remove(path("cf-b/2.klog"));
  // Opening again replays the log, which the failed flush had to keep.
  open();
  EXPECT_EQ(get_from_both("k"), "v v");
}

TEST_F(UnifiedLog, KeepsDeletionsWhileALogThatCouldUndoThemIsLeft) {
  open();
  // Log 0 holds the put to both families and survives the flush that should end it.
  disk_calls::refuse_removal_of(path("unified-wal-0.log"));
  ASSERT_TRUE(put_in_both("k", "v"));
  ASSERT_TRUE(db_->flush_column_family(a_));
  ASSERT_TRUE(db_->remove(b_, "k"));
  ASSERT_TRUE(db_->flush_column_family(b_));
  // Were the compaction to drop the deletion, replaying log 0 at the next open would bring "k"
  // back in "b".
  ASSERT_TRUE(db_->compact_column_family(b_));
  open();
  EXPECT_EQ(get_from_both("k"), "v -");
}

TEST_F(UnifiedLog, ReadsTheHighestSequenceOfSixFrozenMemtablesAndThenStopsWriters) {
  open();
  db_.reset();
  const auto core = DbCore::open(options_).value();
  const ColumnFamilyRef family = core->find_family("a");
  // Makes room, writes one version and freezes the memtable that holds it.
  const auto freeze = [&](uint64_t sequence) {
    const WriteRecord record{.key = "k", .value = {}, .sequence = sequence};
    const FamilyWrites writes{family.get(), {&record, 1}};
    EXPECT_TRUE(family->wait_for_room() && core->write({&writes, 1}) && family->rotate_memtable());
  };
  auto no_manifest = core->hold_manifest();
  freeze(1);  // becomes a table, and then holds the later ones up
  while (family->stats().flushes == 0) std::this_thread::yield();
  // The highest sequence is in the middle, so neither the oldest nor the newest memtable gives the
  // right answer by its place.
  for (const uint64_t sequence : {3, 4, 7, 6, 5, 2}) freeze(sequence);
  EXPECT_EQ(family->latest_seq("k"), 7u);
  std::jthread writer([&] {
    // Waits through the other family, as the limit holds for the shared memtable. It may return
    // only after another flush, which can't finish before the manifest is let go.
    EXPECT_TRUE(core->find_family("b")->wait_for_room());
    EXPECT_GT(family->stats().flushes, 1u);
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // for a writer that is not stopped
  no_manifest.unlock();
  writer.join();
  core->close();
}

TEST_F(UnifiedLog, ADatabaseWithFamiliesChangesItsLayoutOnlyByAMigration) {
  // Creates a database without families, which may still change its layout.
  EXPECT_EQ(refusal(), "opened");
  options_.unified_memtable = false;
  open();
  ASSERT_TRUE(put_in_both("k", "v"));
  // A unified log that is no part of this layout. Its sequence 50 would beat the real commits if
  // the migration replayed it.
  write_log("unified-wal-5.log", {{.key = ID_OF_A + "k", .value = "stale", .sequence = 50}});
  kill_and_open([&] {
    options_.unified_memtable = true;
    EXPECT_EQ(refusal(),
              "invalid arguments: WAL layout mismatch: database is PerColumnFamily, requested "
              "Unified");
    // Set after the refusal has been checked, so that only the open at the end of kill_and_open()
    // migrates.
    options_.migrate_to_unified = true;
  });
  EXPECT_EQ(get_from_both("k"), "v v");
  EXPECT_EQ(files_with("wal"), Names{"unified-wal-0.log"});
  // The way back is refused as well, and the flag for migrating to the unified layout is off
  // again.
  options_.unified_memtable = options_.migrate_to_unified = false;
  EXPECT_EQ(
      refusal(),
      "invalid arguments: WAL layout mismatch: database is Unified, requested PerColumnFamily");
}

TEST_F(UnifiedLog, AFamilysLogThatOutlivesTheMigrationBringsNothingBack) {
  options_.unified_memtable = false;
  open();
  ASSERT_TRUE(put_in_both("k", "v"));
  kill_and_open([&] {
    // Makes the old log of "b" outlive the migration, with the put of "k" still in it.
    disk_calls::refuse_removal_of(path("cf-b/wal-0.log"));
    options_.unified_memtable = options_.migrate_to_unified = true;
  });
  ASSERT_TRUE(db_->remove(b_, "k"));
  ASSERT_TRUE(db_->flush_column_family(b_));
  // The compaction may drop the deletion for good. "k" then stays away only if the next open
  // ignores the old log.
  ASSERT_TRUE(db_->compact_column_family(b_));
  open();
  EXPECT_EQ(get_from_both("k"), "v -");
}

}  // namespace
}  // namespace peladb
