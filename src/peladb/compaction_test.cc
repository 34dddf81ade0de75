/*
 * Checks what a compaction may drop, where it cuts its output, what it leaves behind when it
 * fails, and what readers see meanwhile. Most tests use one fixture: they write versions with
 * known sequences, flush them into level 0, run a chosen job with compact(), and compare
 * content(1) and get() with strings worked out by hand. Settings have to be changed before
 * create(), which hands them to the family. The tests of failures damage files or block the
 * manifest and then look at errors and files. The last ones let threads read, compact and close
 * beside each other.
 */
#include "peladb/compaction.h"

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <thread>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/log.h"
#include "base/testing/temp_dir.h"
#include "peladb/common/key_range_lock.h"
#include "peladb/compaction_job.h"
#include "peladb/db.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/ingestion.h"
#include "peladb/table/table_iterator.h"
#include "peladb/testing/disk_calls.h"

namespace peladb {
namespace {

namespace fs = std::filesystem;

// An expiry that has passed whenever the tests run. The default of 0 in put() leaves a value
// readable.
constexpr int64_t LONG_GONE = 1;

// A database whose worker never finds anything to do, so that the tests choose the jobs.
class CompactionTest : public testing::Test {
 protected:
  // No test here flushes anywhere near 1000 tables. Tests that want level 0 to count as full set a
  // lower trigger before create().
  CompactionTest() {
    config_.l0_compaction_trigger = 1000;
    db_ = DbCore::open(Options(dir_.path())).value();
  }
  // Runs before the members go, so the files are closed while dir_ still exists.
  ~CompactionTest() override { db_->close(); }

  // The family takes config_ as it stands at this moment, so a change made later has no effect on
  // it.
  ColumnFamily& create() {
    family_ = db_->create_families({{"a", config_}}).value().front();
    return *family_;
  }

  // Writes with sequences of the test's choice may come late: the commits they stand for began
  // before others and reached the memtable after them.
  void write(WriteRecord record) {
    // Zero means the next free sequence. In a new database the first write gets 1, which is why
    // the expected strings can name sequences.
    if (record.sequence == 0) record.sequence = reserve();
    ASSERT_TRUE(family_->write_batch({&record, 1}));
  }
  // The number is published at once, before any write carries it. A test can therefore take a low
  // number, write others, and let the low one arrive last.
  uint64_t reserve() {
    const uint64_t sequence = db_->sequences.reserve(1);
    db_->sequences.publish(sequence, sequence + 1);
    return sequence;
  }
  void put(std::string_view key, std::string_view value, uint64_t sequence = 0,
           int64_t expiry = 0) {
    write({.key = key, .value = value, .sequence = sequence, .expiry = expiry});
  }
  void remove(std::string_view key) { write({.key = key, .value = {}, .tombstone = true}); }

  // The newest table of level 0.
  TableRef flush() {
    // The rotated memtable is written elsewhere, so the wait is needed before level 0 holds its
    // table. The front is then the newest.
    family_->rotate_memtable();
    db_->shared->flush_queue.wait_for_pushed();
    return family_->own_tables(0).front();
  }
  // The reservation can fail before anything has run, and shows up as a busy error. Tables of the
  // target level that overlap need not be named: the tests pass the source tables only and still
  // find old and new entries merged.
  Status compact(uint32_t source, uint32_t target, TableList tables) {
    auto job = CompactionJob::reserve(*family_, source, target, std::move(tables));
    if (!job) return std::unexpected(DbError::busy("refused"));
    return job->run(*db_);
  }

  // An error becomes its text, so one comparison covers a value, "not found" or a failure. A lower
  // sequence reads as a snapshot taken then would.
  std::string get(std::string_view key, uint64_t sequence = UINT64_MAX) const {
    std::string value;
    const Status found = family_->get(*family_->state(), key, sequence, value);
    return found ? value : found.error().to_string();
  }
  // "key@sequence" for every version in the tables of `level`, a deletion with a "-" before it and
  // a "|" between tables.
  std::string content(uint32_t level) const {
    // Goes through the raw entries of each table, so it also shows versions and deletions that
    // get() hides. Tables of other databases are left out, since own_tables() does not list them.
    std::string text;
    for (const TableRef& table : family_->own_tables(level)) {
      if (!text.empty()) text += "| ";
      TableIter entries(table->reader().value());
      for (entries.seek_to_first(); entries.valid(); entries.next()) {
        const InternalEntry& entry = entries.entry();
        text += fmt::format("{}{}@{} ", entry.tombstone() ? "-" : "", entry.key, entry.sequence);
      }
    }
    return text;
  }
  std::set<std::string> table_files() const {
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(family_->dir())) {
      const std::string name = entry.path().filename();
      // Logs and other files of the family are left out, so that comparing two sets tells only
      // whether tables came or went.
      if (name.ends_with("klog") || name.ends_with("vlog")) names.insert(name);
    }
    return names;
  }

  // Declared first and so destroyed last, after the database and the family that have files in it.
  korvel::base::TempDir dir_;
  ColumnFamilyConfig config_;
  std::shared_ptr<DbCore> db_;
  ColumnFamilyRef family_;
};

// The writes are a@1, a@2, b@3, then the snapshot, then a@4, the deletion b@5 and a@6. Only a@1
// goes: the snapshot sees a@2 in its place. a@4 stays although a@6 covers it, because it is newer
// than the snapshot.
TEST_F(CompactionTest, KeepsWhatTheOldestSnapshotSeesAndWhatIsNewer) {
  create();
  for (const char* value : {"1", "2"}) put("a", value);
  put("b", "3");
  const auto snapshot = db_->snapshots.acquire();
  put("a", "4");
  remove("b");
  put("a", "6");
  ASSERT_TRUE(compact(0, 1, {flush()}));
  EXPECT_EQ(content(1), "a@6 a@4 a@2 -b@5 b@3 ");
  EXPECT_EQ(get("a", snapshot.sequence) + get("b", snapshot.sequence), "23");
  db_->snapshots.release(snapshot);
  // With the snapshot gone only the newest versions count. The deletion b@5 goes together with the
  // b@3 it hid, which leaves a@6.
  ASSERT_TRUE(compaction::compact_column_family(*db_, family_));
  EXPECT_EQ(content(1), "a@6 ");
}

// Sequence 1 is set aside for the late value, and the deletion gets 2. An older version can thus
// turn up first in the memtable, then in level 0, and at last inside the job.
TEST_F(CompactionTest, DropsADeletionOnlyWhenItHidesNothing) {
  create();
  const auto found = [&] { return get("k") + " " + content(1); };
  const uint64_t late = reserve();
  remove("k");
  const TableRef table = flush();

  // An older value that reached its memtable after the deletion had been flushed.
  put("k", "old", late);
  // The job sees nothing but k@2, yet k@1 lies in the memtable. Without the deletion a read would
  // find "old".
  ASSERT_TRUE(compact(0, 1, {table}));
  EXPECT_EQ(found(), "not found -k@2 ");

  // The same value in a table outside the job.
  const TableRef old = flush();
  // Rewrites level 1 by itself, with k@1 now in a table of level 0 that the job does not include.
  ASSERT_TRUE(CompactionJob::explicit_job(*family_, 1, family_->own_tables(1)).run(*db_));
  EXPECT_EQ(found(), "not found -k@2 ");

  // With both in the job, and only newer versions outside, nothing is left to hide.
  put("k", "new");
  // The job takes k@1 from level 0 and the deletion k@2 from level 1, and both vanish. The
  // memtable holds k@3, which is newer and needs no deletion, so level 1 ends empty.
  ASSERT_TRUE(compact(0, 1, {old}));
  EXPECT_EQ(found(), "new ");
}

TEST_F(CompactionTest, KeepsADeletionWhileALogWithTheOldValueCannotBeRemoved) {
  create();
  // Set before the first flush, since the log that holds "old" would otherwise be removed once its
  // memtable is in a table.
  disk_calls::refuse_removal_of(family_->dir() + "/wal-0.log");
  put("k", "old");
  flush();
  remove("k");
  flush();
  // Both the value and its deletion are in this job, so the log that stayed on disk is the only
  // reason to keep the deletion.
  ASSERT_TRUE(compaction::compact_column_family(*db_, family_));
  db_->close();
  // Opening finds the old log again. Were its value to return to a memtable with its old sequence,
  // the deletion in the table would still have to hide it.
  db_ = DbCore::open(Options(dir_.path())).value();
  family_ = db_->find_family("a");
  EXPECT_EQ(get("k"), "not found");
  disk_calls::refuse_removal_of("");
}

TEST_F(CompactionTest, KeepsADeletionThatAnUnfinishedIngestionNeeds) {
  create();
  // Taken before the deletion, so the ingested value will be older than it, though no table or
  // memtable shows that value yet. The compaction can learn of it only from this registration.
  const uint64_t ingested = db_->snapshots.acquire_ingestion(family_.get());
  remove("k");
  ASSERT_TRUE(compact(0, 1, {flush()}));
  put("k", "old", ingested);  // stands for the installation of its table
  db_->snapshots.release_ingestion(family_.get(), ingested);
  EXPECT_EQ(get("k"), "not found");
}

// The expired version may not simply be left out while "old" is kept for the snapshot, or newer
// readers would get "old" back. Once the snapshot is released, both versions can go and level 1 is
// empty.
TEST_F(CompactionTest, DropsExpiredValuesOnlyWhenNobodySeesWhatTheyReplaced) {
  create();
  put("k", "old");
  const auto snapshot = db_->snapshots.acquire();
  put("k", "gone", 0, LONG_GONE);
  ASSERT_TRUE(compact(0, 1, {flush()}));
  EXPECT_EQ(get("k") + " " + get("k", snapshot.sequence), "not found old");
  db_->snapshots.release(snapshot);
  ASSERT_TRUE(compaction::compact_column_family(*db_, family_));
  EXPECT_EQ(get("k") + " " + content(1), "not found ");
}

// Three spellings are used: one for the value, one for the deletion and one for the read. If the
// merge compared bytes, it would see two keys and leave entries in level 1.
TEST_F(CompactionTest, TakesKeysThatTheOrderCallsEqualForOne) {
  config_.comparator = "case_insensitive";
  create();
  put("Key", "old");
  remove("kEY");
  ASSERT_TRUE(compact(0, 1, {flush()}));
  EXPECT_EQ(get("key") + " " + content(1), "not found ");
}

// A point read looks into one table of a level, so all versions of a key have to be there.
TEST_F(CompactionTest, KeepsTheVersionsOfAKeyInOneTable) {
  config_.target_file_size = 500;
  create();
  // Taken before the first write, so every version is newer than the oldest snapshot and none may
  // be dropped.
  const auto snapshot = db_->snapshots.acquire();
  std::map<uint64_t, std::string> versions;
  for (int i = 0; i < 40; ++i) {
    const uint64_t sequence = reserve();
    versions[sequence] = fmt::format("{:0100}", i);
    put("k", versions[sequence], sequence);
    put(fmt::format("{:03}", i), versions[sequence]);
  }
  ASSERT_TRUE(compact(0, 1, {flush()}));
  for (const auto& [sequence, value] : versions) EXPECT_EQ(get("k", sequence), value);
  const TableList tables = family_->own_tables(1);
  // Five values of 100 bytes reach the target of 500, so the 40 numbered keys fill 8 tables. "k"
  // sorts after the digits and gets the ninth, which grows to 40 versions, far beyond the target,
  // rather than being split.
  EXPECT_EQ(tables.size(), 9U);  // of five entries each, and one for "k"
  for (size_t i = 1; i < tables.size(); ++i) {
    // Strictly less: equal bounds would mean that one key lies in two tables.
    EXPECT_LT(tables[i - 1]->meta().largest, tables[i]->meta().smallest);
  }
  db_->snapshots.release(snapshot);
}

// The keys alone come to 4000 bytes, eight times the target, and the values are empty. Cutting at
// 500 bytes would give tables of about five keys.
TEST_F(CompactionTest, PutsManyLongKeysIntoOneTable) {
  config_.target_file_size = 500;
  create();
  for (int i = 0; i < 40; ++i) put(fmt::format("{:0100}", i), "");
  ASSERT_TRUE(compact(0, 1, {flush()}));
  EXPECT_EQ(family_->own_tables(1).size(), 1U);
}

// The longest matching prefix decides: "bb" fits both "b" and "bb" and goes to "third", while "b1"
// goes to "second". "c" fits no rule and gets a table without a partition. Level 1 is the bottom
// here, as nothing lies deeper.
TEST_F(CompactionTest, CutsTheBottomLevelByPartition) {
  config_.partition_rules = {{"a", "first"}, {"b", "second"}, {"bb", "third"}};
  create();
  for (const char* key : {"a1", "a2", "b1", "bb", "c"}) put(key, "");
  const TableRef input = flush();
  ASSERT_TRUE(compact(0, 1, {input}));
  std::string partitions;
  for (const TableRef& table : family_->own_tables(1)) {
    partitions +=
        fmt::format("{}:{} ", table->meta().largest, table->meta().partition.value_or(""));
    EXPECT_EQ(table->meta().created_at, input->meta().created_at);
  }
  EXPECT_EQ(partitions, "a2:first b1:second bb:third c: ");
}

// Whoever reads the replaced tables goes on, value log included; the files go with the last reader.
TEST_F(CompactionTest, LeavesReplacedTablesToTheirReaders) {
  create();
  const std::string long_value(1000, 'v');
  for (int i = 0; i < 100; ++i) put(fmt::format("{:03}", i), long_value);
  TableRef input = flush();
  const std::string name = fmt::format("{}.klog", input->id());
  {
    // Opened on the state before the compaction, so it goes on reading the input, while the family
    // has already moved to the new table.
    DbIterator scan = family_->new_iterator(family_->state(), UINT64_MAX, nullptr, {}, {});
    ASSERT_TRUE(compact(0, 1, {input}));
    EXPECT_TRUE(table_files().contains(name));
    int found = 0;
    for (scan.seek_to_first(); scan.valid(); scan.next()) found += scan.value() == long_value;
    EXPECT_EQ(found, 100);
  }
  // The scan ended with its block, so this is the last reference to the input, and dropping it
  // removes the files.
  input.reset();
  EXPECT_FALSE(table_files().contains(name));
  // The key log and the value log of the new table.
  EXPECT_EQ(table_files().size(), 2U);
}

TEST_F(CompactionTest, ChangesNothingWhenAnInputIsDamaged) {
  config_.target_file_size = 500;
  create();
  for (int i = 0; i < 300; ++i) put(fmt::format("{:03}", i), std::string(100, 'v'));
  const TableRef input = flush();
  std::fstream file(input->klog_path(), std::ios::in | std::ios::out);
  // The middle of the file, so that a good part of the entries, at about five to an output table,
  // has been written out before the job meets the damage.
  file.seekp(static_cast<std::streamoff>(input->meta().klog_bytes / 2));
  file.write("damage", 6);
  file.close();
  const std::set<std::string> files = table_files();
  EXPECT_EQ(compact(0, 1, {input}).error().kind(), DbError::Kind::Corruption);
  // The output tables finished before the error must be gone again, and the input must still be
  // there.
  EXPECT_EQ(table_files(), files);
  EXPECT_EQ(family_->own_tables(0).size(), 1U);
}

// Readers verify a block or a value only the first time.
TEST_F(CompactionTest, GivesNoFreshChecksumToWhatWasDamagedAfterItsFirstRead) {
  struct Case {
    const char* family;
    Compression compression;
    size_t padding;
    const char* ending;
  };
  // The fixture opened the database with the default cache. It is opened anew without one, so that
  // the compaction has to read the damaged bytes from the file.
  db_->close();
  Options options(dir_.path());
  options.block_cache_bytes = 0;
  db_ = DbCore::open(options).value();
  // The first two cases keep the value in the table, plain and compressed. The third is long
  // enough to go to the value log, so the damage goes there.
  for (const Case& c : {Case{"plain", Compression::None, 200, "klog"},
                        Case{"compressed", Compression::Lz4, 200, "klog"},
                        Case{"separated", Compression::None, 2000, "vlog"}}) {
    config_.compression = c.compression;
    family_ = db_->create_families({{c.family, config_}}).value().front();
    const std::string value = "0123456789abcdefghijklmnopqrstuvwxyz" + std::string(c.padding, 'v');
    put("k", value);
    const TableRef input = flush();
    // This first read passes the check. The compaction then uses the same table, and must check
    // again rather than copy the bad bytes under a new checksum.
    ASSERT_EQ(get("k"), value);
    std::fstream file(fs::path(input->klog_path()).replace_extension(c.ending),
                      std::ios::in | std::ios::out);
    file.seekp(30).put('!').flush();
    const Status compacted = compact(0, 1, {input});
    ASSERT_FALSE(compacted) << c.family;
    EXPECT_EQ(compacted.error().kind(), DbError::Kind::Corruption) << c.family;
  }
}

void compact_damaged_tables() {
  korvel::base::start_logging(korvel::base::LogFilter::parse("error"));
  const korvel::base::TempDir directory;
  Options options(directory.path());
  options.compact_after_stop = true;
  const std::shared_ptr<Db> db = Db::open(std::move(options)).value();
  ColumnFamilyConfig config;
  config.l0_compaction_trigger = 2;
  const ColumnFamilyRef family = db->create_column_families({{"a", config}}).value().front();
  const auto write_table = [&] {
    ASSERT_TRUE(db->put(family, "k", std::string(100, 'v')));
    ASSERT_TRUE(db->flush_column_family(family));
  };
  write_table();
  // Damaged while one table lies below the trigger of 2, so the worker has not touched it. The
  // three tables written afterwards each give it cause to try.
  std::fstream file(family->own_tables(0).front()->klog_path(), std::ios::in | std::ios::out);
  file.seekp(50);
  file.write("damage", 6);
  file.close();
  for (int i = 0; i < 3; ++i) write_table();
}

// It tries again for ever, and nobody else learns of it until writers are stopped.
TEST(CompactionDeathTest, TheWorkerLogsAFailureOnce) {
  // The child process starts the test program afresh instead of only forking it, which matters
  // since the database runs threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The pattern spans the whole error output from ^ to $, so a second line from a later attempt
  // would fail the test.
  EXPECT_EXIT((compact_damaged_tables(), std::exit(0)), testing::ExitedWithCode(0),
              "^[^\n]*peladb: compaction of a failed: corruption: block: checksum mismatch\n$");
}

TEST_F(CompactionTest, KeepsTheInputsOnDiskWhenTheManifestCannotBeWritten) {
  create();
  put("k", "value");
  const TableRef input = flush();
  // A directory under this name keeps the new manifest from being written, while the tables
  // themselves can be.
  const std::string obstacle = dir_.file("MANIFEST.tmp");
  fs::create_directory(obstacle);
  EXPECT_EQ(compact(0, 1, {input}).error().kind(), DbError::Kind::Io);
  EXPECT_EQ(get("k"), "value");
  // After such a failure the database refuses further compactions, while reads still work.
  EXPECT_EQ(compaction::compact_column_family(*db_, family_).error().kind(),
            DbError::Kind::Poisoned);
  db_->close();
  fs::remove(obstacle);
  db_ = DbCore::open(Options(dir_.path())).value();
  family_ = db_->find_family("a");
  EXPECT_EQ(get("k"), "value");
  // The input alone is left: the output that no manifest names is gone.
  EXPECT_EQ(table_files(), std::set<std::string>{fmt::format("{}.klog", input->id())});
}

// Its files are not there, so the jobs would fail if they read it.
TEST_F(CompactionTest, MovesATableOfAnotherDatabaseOutOfTheWay) {
  create();
  put("a", "");
  ASSERT_TRUE(compact(0, 1, {flush()}));
  TableMeta meta;
  meta.id = db_->take_table_id();
  meta.smallest = meta.largest = "m";
  meta.tier = "shared";
  meta.object = "parts/ff-1";
  const TableRef foreign = family_->make_table(meta);
  // Now "m" lies in a table that no job may read, yet the level has to stay sorted around it.
  family_->attach_tables({foreign});

  put("b", "");
  put("z", "");
  ASSERT_TRUE(compact(0, 1, {flush()}));
  ASSERT_TRUE(compaction::compact_column_family(*db_, family_));
  // "b" and "z" would fit into one table, but it would overlap the foreign one at "m". The output
  // is cut there, and the foreign table takes the place between the two, at index 1.
  EXPECT_EQ(content(1), "a@1 b@2 | z@3 ");
  EXPECT_EQ(family_->state()->level(1)[1], foreign);

  remove("m");
  ASSERT_TRUE(compact(0, 1, {flush()}));
  ASSERT_TRUE(compaction::compact_column_family(*db_, family_));
  // The deletion of "m" belongs where the foreign table lies, which therefore moves up to level 0.
  // The deletion has to stay, as the value it hides was not in the job. Without a neighbour, one
  // table holds all keys.
  EXPECT_EQ(content(1), "a@1 b@2 -m@4 z@3 ");
  EXPECT_EQ(family_->state()->level(0), TableList{foreign});
  EXPECT_EQ(family_->table_metas().front().level, 0U);
}

TEST_F(CompactionTest, TakesMoreOfALevel0ThatHasFallenBehind) {
  config_.l0_compaction_trigger = 2;
  create();
  const auto jobs_for = [&](int tables) {
    const uint64_t before = family_->stats().compactions;
    for (int i = 0; i < tables; ++i) {
      put(fmt::format("{}", i), "");
      flush();
    }
    EXPECT_EQ(compaction::run_pending_compactions(*db_, family_), compaction::Outcome::Done);
    EXPECT_EQ(family_->level0_count(), 0U);
    return family_->stats().compactions - before;
  };
  // Keeps the worker from taking jobs that are to be counted here.
  db_->shared->compaction_queue.stop(false);
  // With a trigger of 2, eight tables go two at a time in 4 jobs, while nine are taken all at once
  // in 1.
  EXPECT_EQ(jobs_for(8), 4U);
  EXPECT_EQ(jobs_for(9), 1U);
}

TEST_F(CompactionTest, BringsEveryLevelBelowItsTarget) {
  config_.l0_compaction_trigger = 4;
  config_.l1_base_bytes = 4000;
  config_.level_size_ratio = 2;
  config_.target_file_size = 1000;
  create();
  const auto compact_now = [&] {
    while (true) {  // the worker may be at it as well
      const auto outcome = compaction::run_pending_compactions(*db_, family_);
      ASSERT_TRUE(outcome);
      if (*outcome == compaction::Outcome::Done) return;
      std::this_thread::yield();
    }
  };
  std::map<std::string, std::string> expected;
  for (int round = 0; round < 11; ++round) {
    for (int i = 0; i < 50; ++i) {
      // Each round writes 50 distinct keys, as 7 and 400 share no factor. The 11 rounds reach all
      // 400 keys, and 150 of them twice: "037" comes in rounds 1 and 5. Old and new versions thus
      // meet across the levels.
      const std::string key = fmt::format("{:03}", (round * 37 + i * 7) % 400);
      put(key, expected[key] = fmt::format("{:050}", round));
    }
    flush();
  }
  {
    // Stands for a job that is busy with these keys. The four tables with "150" reach the trigger
    // but cannot be merged, and the call has to report that instead of waiting. The guard must end
    // with this block, or compact_now() would never see Done.
    const KeyRangeGuard range = family_->range_lock().lock({"100", "200"});
    for (int i = 0; i < 4; ++i) {
      put("150", expected["150"] = "last");
      flush();
    }
    EXPECT_EQ(compaction::run_pending_compactions(*db_, family_), compaction::Outcome::Blocked);
  }
  compact_now();
  EXPECT_LT(family_->own_tables(0).size(), 4U);
  EXPECT_GT(family_->bottom_level(), 1U);
  for (uint32_t level = 1; level <= family_->bottom_level(); ++level) {
    EXPECT_LE(family_->level_bytes(level), family_->level_target(level)) << level;
  }
  EXPECT_EQ(family_->stats().pending_compaction_bytes, 0U);
  for (const auto& [key, value] : expected) EXPECT_EQ(get(key), value);
}

TEST_F(CompactionTest, DropsTheOldestTablesOfFifoFamilies) {
  config_.compaction_style = CompactionStyle::Fifo;
  config_.l0_compaction_trigger = 1;
  config_.fifo_max_age = std::chrono::hours(1);
  create();
  std::vector<TableRef> tables;
  for (const char* key : {"a", "b", "c", "d"}) {
    put(key, std::string(400, 'v'));
    tables.push_back(flush());
  }
  family_->update_compaction_debt();
  // Four tables exceed the trigger of 1, but that makes no debt in a family of this style.
  EXPECT_EQ(family_->stats().pending_compaction_bytes, 0U);
  // The age is taken from the file's time. Only the second table is older than an hour, so it goes
  // although the first was written before it.
  fs::last_write_time(tables[1]->klog_path(),
                      fs::file_time_type::clock::now() - std::chrono::hours(2));
  ASSERT_TRUE(compaction::run_pending_compactions(*db_, family_));
  EXPECT_EQ(family_->own_tables(0), (TableList{tables[3], tables[2], tables[0]}));

  const uint64_t table_bytes = tables[0]->meta().size_bytes();
  // Three tables of one size remain. A limit of exactly three drops nothing, and one byte less
  // gives up the oldest.
  EXPECT_EQ(family_->fifo_drop(3 * table_bytes, {}), TableList());
  EXPECT_EQ(family_->fifo_drop(3 * table_bytes - 1, {}), TableList{tables[0]});
  EXPECT_EQ(family_->stats().compactions, 1U);
}

// Each commit writes all keys with one value, or deletes them all. Whatever is flushed, merged and
// ingested meanwhile, a snapshot sees one commit whole, by scans and by point reads.
TEST(CompactionBesideReaders, ChangesNothingThatTheySee) {
  constexpr int KEYS = 40;
  korvel::base::TempDir directory;
  const auto db = Db::open(Options(directory.path())).value();
  ColumnFamilyConfig config;
  config.l0_compaction_trigger = 2;
  config.l1_base_bytes = 10'000;
  config.target_file_size = 4000;
  config.write_buffer_size = 20'000;
  config.value_log_threshold = 20;
  const ColumnFamilyRef family = db->create_column_families({{"a", config}}).value().front();
  const auto key_of = [](int i) { return fmt::format("{:02}", i); };

  std::atomic<bool> writing = true;
  std::vector<std::jthread> threads;
  for (int reader = 0; reader < 3; ++reader) {
    threads.emplace_back([&] {
      while (writing) {
        Txn txn = db->begin_txn(IsolationLevel::Snapshot);
        std::set<std::string> values;
        for (int i = 0; i < KEYS; ++i) {
          const auto value = txn.get(family, key_of(i));
          ASSERT_TRUE(value || value.error().is_not_found()) << value.error().to_string();
          // The gets and the scan below fill one set. A single element at the end means that all
          // 80 looks saw the same commit.
          values.insert(value.value_or("none"));
        }
        int scanned = 0;
        // The bound leaves out "x", which the ingestions write outside the commits.
        DbIterator scan = txn.range(family, Bound::unbounded(), Bound::included("99"));
        for (scan.seek_to_first(); scan.valid(); scan.next(), ++scanned)
          values.emplace(scan.value());
        ASSERT_FALSE(scan.status()) << scan.status()->to_string();
        ASSERT_EQ(values.size(), 1U) << *values.begin() << " and " << *values.rbegin();
        ASSERT_EQ(scanned, values.contains("none") ? 0 : KEYS);
      }
    });
  }
  threads.emplace_back([&] {
    while (writing) ASSERT_TRUE(db->compact_column_family(family));
  });
  for (int commit = 0; commit < 600; ++commit) {
    Txn txn = db->begin_txn(IsolationLevel::ReadCommitted);
    for (int i = 0; i < KEYS; ++i) {
      // Every third commit deletes all keys. The values of the others have 30 bytes, above the
      // threshold of 20, so they go through the value log.
      txn.stage_write(family, key_of(i), commit % 3 == 0 ? "" : fmt::format("{:030}", commit), 0,
                      commit % 3 == 0);
    }
    ASSERT_TRUE(txn.commit());
    if (commit % 100 == 0) {
      Ingestion ingestion = db->begin_ingestion(family).value();
      ASSERT_TRUE(ingestion.put("x", ""));
      ASSERT_TRUE(ingestion.finish());
    }
  }
  // Has to come before clear(), which joins the threads: they loop until they see this.
  writing = false;
  threads.clear();
  // Makes sure that the readers really had compactions beside them.
  EXPECT_GT(db->column_family_stats(family).compactions, 10U);
}

// The caller's own compaction ends with the database, and nothing is touched afterwards.
TEST(CompactionBesideReaders, EndsWithTheDatabase) {
  korvel::base::TempDir directory;
  const auto db = Db::open(Options(directory.path())).value();
  const ColumnFamilyRef family = db->create_column_families({{"a", {}}}).value().front();
  ASSERT_TRUE(db->put(family, "a", ""));
  ASSERT_TRUE(db->flush_column_family(family));
  std::jthread compacting([&] {
    // Ends with the first error, which the close below brings about, perhaps in the middle of a
    // job.
    while (db->compact_column_family(family)) {
    }
  });
  ASSERT_TRUE(db->close());
  // Read after close() has returned. The thread may still be calling, so the equal time below
  // covers its last attempts too.
  const fs::file_time_type written = fs::last_write_time(directory.file("MANIFEST"));
  EXPECT_EQ(db->compact_column_family(family).error().message(), "database is closed");
  EXPECT_EQ(fs::last_write_time(directory.file("MANIFEST")), written);
}

}  // namespace
}  // namespace peladb
