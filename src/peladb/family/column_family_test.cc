/*
 * Drives a column family against real files in a temporary directory and checks what it returns,
 * which files it leaves and which figures it reports. The fixture takes the place of the
 * surrounding database: it builds the shared services, does the flush worker's work when a test
 * asks for it, and hands out table ids from 1, so that a test can name a file such as 1.klog in
 * advance. Entries go in with sequences chosen by the test, move to a waiting memtable by rotation
 * and to a table by flush_waiting(), and are read back by lookup and scan.
 */
#include "peladb/family/column_family.h"

#include <barrier>
#include <filesystem>
#include <thread>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/clock.h"
#include "base/testing/temp_dir.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/log/write_ahead_log.h"
#include "peladb/memtable/mem_table.h"
#include "peladb/table/block_cache.h"
#include "peladb/table/table_cache.h"
#include "peladb/table/table_writer.h"
#include "peladb/tier/local_tier.h"

namespace peladb {
namespace {

namespace fs = std::filesystem;

class ColumnFamilyTest : public testing::Test {
 protected:
  ColumnFamilyTest() : shared_(make_shared_services()) {}
  ~ColumnFamilyTest() override {
    // A waiting job holds its family, which holds the queue.
    while (shared_->flush_queue.pending() != 0) {
      // Finishing a job as failed drops it without writing a table, which is enough to release the
      // family.
      shared_->flush_queue.finish(*shared_->flush_queue.take(), false);
    }
  }

  std::shared_ptr<DbShared> make_shared_services() {
    auto shared = std::make_shared<DbShared>();
    auto storage = std::make_shared<LocalStorage>(std::make_shared<OpenFileCache>(64), true);
    std::vector<Tier> tiers;
    tiers.push_back({"cold", dir_.file("cold"), storage});
    shared->tiers = std::make_shared<TierRegistry>(
        TierRegistry::create(dir_.path(), std::move(tiers), storage).value());
    shared->block_cache = std::make_shared<BlockCache>(1 << 20);
    shared->table_cache = std::make_shared<TableCache>(64, 1 << 20);
    shared->latch = std::make_shared<FailStopLatch>();
    shared->wal_sync_count = std::make_shared<std::atomic<uint64_t>>(0);
    return shared;
  }

  std::shared_ptr<ColumnFamily> create(ColumnFamilyConfig config = {}) {
    return ColumnFamily::create(shared_, "a", path(""), std::move(config), comparator_).value();
  }
  // Opens the directory that an earlier create() or the test itself has left. The tables stand for
  // what the manifest lists; anything else the family knows must come from its logs.
  ColumnFamily::Opened open(std::vector<TableMeta> tables = {}, ColumnFamilyConfig config = {}) {
    return ColumnFamily::open(shared_, "a", path(""), std::move(config), comparator_,
                              std::move(tables))
        .value();
  }

  // The empty name gives the family's directory itself.
  std::string path(std::string_view name) const {
    return name.empty() ? dir_.file("cf-a") : fmt::format("{}/{}", dir_.file("cf-a"), name);
  }
  std::set<std::string> files() const {
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(path("")))
      names.insert(entry.path().filename());
    return names;
  }

  // The expiry is a wall clock time in nanoseconds, and an entry with the default of 0 does not
  // expire. A failed write is reported but ends only this helper, not the test.
  static void put(ColumnFamily& family, std::string_view key, uint64_t seq, std::string_view value,
                  int64_t expiry = 0) {
    const WriteRecord record{.key = key, .value = value, .sequence = seq, .expiry = expiry};
    ASSERT_TRUE(family.write_batch({&record, 1}));
  }
  static void remove(ColumnFamily& family, std::string_view key, uint64_t seq) {
    const WriteRecord record{.key = key, .value = {}, .sequence = seq, .tombstone = true};
    ASSERT_TRUE(family.write_batch({&record, 1}));
  }
  // The value, or the error's text.
  static std::string get(const ColumnFamily& family, std::string_view key,
                         uint64_t seq = UINT64_MAX) {
    std::string value;
    const Status found = family.get(*family.state(), key, seq, value);
    return found ? value : found.error().to_string();
  }
  // Gives each entry as "key=value " with a space at its end. An error also ends the loop, so its
  // text comes after the entries that were read before it.
  static std::string scan(const ColumnFamily& family, Bound lower = {}, Bound upper = {},
                          uint64_t seq = UINT64_MAX) {
    std::string found;
    DbIterator it = family.new_iterator(family.state(), seq, nullptr, lower, upper);
    for (it.seek_to_first(); it.valid(); it.next())
      found += fmt::format("{}={} ", it.key(), it.value());
    if (it.status()) found += it.status()->to_string();
    return found;
  }

  // Does the flush worker's work for everything that waits.
  Status flush_waiting() {
    while (shared_->flush_queue.pending() != 0) {
      const FlushJob job = *shared_->flush_queue.take();
      const auto tables = job.write_tables([&] { return next_table_id_++; });
      if (tables) {
        // The table must be in place before the logs go, or the entries would for a moment be on
        // disk in neither. After a failure both steps are left out, and the logs stay for the next
        // open.
        job.install(*tables);
        job.remove_logs();
      }
      // A failed job has to be finished as well. The first failure ends the loop and leaves later
      // jobs waiting.
      shared_->flush_queue.finish(job, tables.has_value());
      if (!tables) return std::unexpected(tables.error());
    }
    return {};
  }
  void flush(ColumnFamily& family) {
    family.rotate_memtable();
    ASSERT_TRUE(flush_waiting());
  }

  // Writes the entries as a table that is in no level yet.
  TableRef write_table(const ColumnFamily& family, std::vector<WriteRecord> records) {
    const uint64_t id = next_table_id_++;
    auto writer = family.new_table_writer(id, records.size()).value();
    for (const WriteRecord& record : records) EXPECT_TRUE(writer->add(record));
    return family.finish_table(*writer, id).value();
  }

  // Declared before shared_, because make_shared_services() already uses it while shared_ is being
  // initialised.
  korvel::base::TempDir dir_;
  std::shared_ptr<DbShared> shared_;
  std::shared_ptr<const Comparator> comparator_ = comparator_by_name("memcmp");
  uint64_t next_table_id_ = 1;
};

TEST_F(ColumnFamilyTest, ReadsTheNewestVisibleVersionWhereverItLies) {
  const auto family = create();
  EXPECT_EQ(family->name_hash(), 0x44bd8ad473cd9906U);
  put(*family, "k", 5, "five");
  remove(*family, "k", 7);
  put(*family, "empty", 8, "");
  put(*family, "old", 9, "still there");
  // An expiry of 1 lies long in the past. The expired version still hides the older one: a read at
  // 10 or later finds nothing, while a read at 9 finds "still there".
  put(*family, "old", 10, "expired", 1);
  // Expires an hour from now, which the test does not live to see.
  put(*family, "young", 11, "here", korvel::base::wall_clock_ns() + 3'600'000'000'000);

  // The answers must be the same wherever the versions lie. For "k", written at 5 and removed at
  // 7, a read at 4 sees nothing, at 6 the value and at 7 the removal; latest_seq() reports the
  // removal's 7.
  const auto check = [&] {
    EXPECT_EQ(get(*family, "k", 4), "not found");
    EXPECT_EQ(get(*family, "k", 6), "five");
    EXPECT_EQ(get(*family, "k", 7), "not found");
    EXPECT_EQ(family->latest_seq("k"), 7U);
    EXPECT_EQ(get(*family, "empty"), "");
    EXPECT_EQ(get(*family, "old"), "not found");
    EXPECT_EQ(get(*family, "old", 9), "still there");
    EXPECT_EQ(family->latest_seq("old"), 10U);
    EXPECT_EQ(get(*family, "young"), "here");
    EXPECT_EQ(get(*family, "none"), "not found");
    EXPECT_EQ(family->latest_seq("none"), 0U);
    EXPECT_EQ(scan(*family), "empty= young=here ");
    EXPECT_EQ(scan(*family, {}, {}, 6), "k=five ");
  };
  check();                    // in the active memtable
  family->rotate_memtable();  // in one that waits to be flushed
  check();
  ASSERT_TRUE(flush_waiting());  // in a table
  check();
  put(*family, "k", 12, "twelve");
  EXPECT_EQ(get(*family, "k"), "twelve");
  // Sequence 12 is not visible at 11, so the removal at 7, by now in a table, is the newest
  // version.
  EXPECT_EQ(get(*family, "k", 11), "not found");
  EXPECT_EQ(scan(*family, Bound::excluded("empty"), Bound::excluded("young")), "k=twelve ");
  EXPECT_GT(family->stats().gets, 0U);
  EXPECT_GT(family->stats().table_probes, 0U);
  // The lookup of "none" leads to the filter: the key sorts between "k" and "old", so the table's
  // key range alone cannot rule it out.
  EXPECT_GT(family->stats().bloom_negatives, 0U);
}

TEST_F(ColumnFamilyTest, PrefersTheHigherSequenceToTheNewerSource) {
  const auto family = create();
  put(*family, "k", 5, "memtable");
  // Puts a table with sequence 9 beneath a memtable that holds 5, as an ingestion can. Stopping at
  // the first source with the key would return "memtable".
  family->install_level0({write_table(*family, {{.key = "k", .value = "table", .sequence = 9}})});
  EXPECT_EQ(get(*family, "k"), "table");
  EXPECT_EQ(get(*family, "k", 8), "memtable");
  EXPECT_EQ(family->latest_seq("k"), 9U);
  EXPECT_EQ(scan(*family), "k=table ");
}

TEST_F(ColumnFamilyTest, KeepsLevelZeroNewestFirst) {
  const auto family = create();
  put(*family, "a", 1, "");
  flush(*family);
  TableList tables;
  for (const char* key : {"b", "c", "d"}) {
    tables.push_back(write_table(*family, {{.key = key, .value = "", .sequence = 2}}));
  }
  // Within one call the last table counts as the newest, so b, c, d go in front of the flushed a
  // one after the other and give "dcba".
  family->install_level0(tables);
  std::string order;
  for (const TableMeta& meta : family->table_metas()) order += meta.smallest;
  EXPECT_EQ(order, "dcba");
  EXPECT_EQ(family->level0_count(), 4U);
}

TEST_F(ColumnFamilyTest, RotatesAFullMemtableAndDropsItsLogOnceItIsFlushed) {
  ColumnFamilyConfig config;
  // Each entry is charged 64 bytes plus its key and value, here 64 + 1 + 9 = 74. Two entries make
  // 148 and stay; the third reaches 222 exactly, and reaching the limit is enough to rotate.
  config.write_buffer_size = 3 * (64 + 1 + 9);
  config.sync_mode = SyncMode::Full;
  const auto family = create(config);
  family->rotate_memtable();  // nothing to flush
  EXPECT_EQ(files(), (std::set<std::string>{"wal-0.log"}));
  put(*family, "a", 1, "123456789");
  put(*family, "b", 2, "123456789");
  EXPECT_EQ(shared_->flush_queue.pending(), 0U);
  put(*family, "c", 3, "123456789");
  EXPECT_EQ(shared_->flush_queue.pending(), 1U);
  EXPECT_EQ(files(), (std::set<std::string>{"wal-0.log", "wal-1.log"}));
  EXPECT_GE(*shared_->wal_sync_count, 3U);
  ASSERT_TRUE(flush_waiting());
  // The table took id 1. The log of the flushed memtable is gone, and wal-1.log belongs to the
  // memtable now being written.
  EXPECT_EQ(files(), (std::set<std::string>{"1.klog", "wal-1.log"}));
  EXPECT_EQ(family->stats().flushes, 1U);

  const std::vector<TableMeta> metas = family->table_metas();
  ASSERT_EQ(metas.size(), 1U);
  EXPECT_EQ(metas[0].smallest, "a");
  EXPECT_EQ(metas[0].largest, "c");
  EXPECT_EQ(metas[0].entries, 3U);
  EXPECT_EQ(metas[0].max_seq, 3U);
  EXPECT_EQ(metas[0].klog_bytes, fs::file_size(path("1.klog")));
  EXPECT_TRUE(metas[0].created_at);
  EXPECT_EQ(metas[0].level, 0U);
}

// Merged away while a log still holds what it deleted, a deletion would be undone by a replay.
TEST_F(ColumnFamilyTest, KeepsATableFromCompactionUntilItsLogIsGone) {
  const auto family = create();
  put(*family, "a", 1, "one");
  family->rotate_memtable();
  const FlushJob job = *shared_->flush_queue.take();
  // Takes the job's steps one by one, to look at the family between the installing of the table
  // and the removal of its log. Reads find the table at once, but own_tables() leaves it out until
  // the log is gone.
  job.install(job.write_tables([&] { return next_table_id_++; }).value());
  EXPECT_EQ(family->level0_count(), 1U);
  EXPECT_EQ(family->own_tables(0).size(), 0U);
  job.remove_logs();
  EXPECT_EQ(family->own_tables(0).size(), 1U);
  shared_->flush_queue.finish(job, true);
}

TEST_F(ColumnFamilyTest, GoesOnWithTheOldLogWhileNoNewOneCanBeCreated) {
  const auto family = create();
  put(*family, "a", 1, "one");
  // A directory under the name of the next log makes its creation fail.
  fs::create_directory(path("wal-1.log"));
  EXPECT_FALSE(family->rotate_memtable());
  EXPECT_EQ(shared_->flush_queue.pending(), 0U);
  // Goes to wal-0.log and the same memtable as "a", so the later flush writes both entries into
  // one table.
  put(*family, "b", 2, "two");
  fs::remove(path("wal-1.log"));
  flush(*family);
  EXPECT_EQ(scan(*family), "a=one b=two ");
  EXPECT_EQ(family->level0_count(), 1U);
}

// Or all that is written would stay in memory, until there is none left.
TEST_F(ColumnFamilyTest, RefusesWritersOnceAMemtableThatCannotBeRotatedIsFarTooLarge) {
  ColumnFamilyConfig config;
  config.write_buffer_size = 1'000;
  const auto family = create(config);
  fs::create_directory(path("wal-1.log"));
  uint64_t writes = 0;
  Status room = family->wait_for_room();
  // Each put must still succeed although the memtable is past its size and cannot be rotated; only
  // wait_for_room() refuses. The bound of 1'000 ends the loop if it never does.
  while (room && writes < 1'000) {
    put(*family, "a", ++writes, "one");
    room = family->wait_for_room();
  }
  ASSERT_FALSE(room);
  EXPECT_EQ(room.error().message(), "Is a directory (os error 21)");
  // An entry is charged 64 + 1 + 3 = 68 bytes, and writers are refused at four times the buffer
  // size. 58 entries make 3'944 bytes and 59 make 4'012, so the refusal comes after 58 or 59
  // writes.
  EXPECT_GE(writes, 4'000 / 68);
  EXPECT_LE(writes, 4'000 / 68 + 1);

  // One of those who wait rotates it, and none of them a memtable that the others have just begun.
  fs::remove(path("wal-1.log"));
  // Lets all eight threads ask for room at the same moment, so that they compete for the one
  // rotation.
  std::barrier together(8);
  std::vector<std::thread> writers;
  for (uint64_t i = 1; i <= 8; ++i) {
    writers.emplace_back([&, i] {
      together.arrive_and_wait();
      EXPECT_TRUE(family->wait_for_room());
      put(*family, "b", writes + i, "two");
    });
  }
  for (std::thread& writer : writers) writer.join();
  // The eight new entries make 544 bytes, below the limit of 1'000, so a second job could only
  // come from a thread that rotated the fresh memtable.
  EXPECT_EQ(shared_->flush_queue.pending(), 1U);
  EXPECT_EQ(get(*family, "a", writes), "one");
}

TEST_F(ColumnFamilyTest, KeepsTheMemtableWhenItsFlushFails) {
  const auto family = create();
  put(*family, "a", 1, "one");
  // Blocks the file name of the first table, so the flush fails before anything is installed.
  fs::create_directory(path("1.klog"));
  family->rotate_memtable();
  EXPECT_FALSE(flush_waiting());
  EXPECT_EQ(family->stats().flushes, 0U);
  EXPECT_EQ(family->level0_count(), 0U);
  EXPECT_EQ(get(*family, "a"), "one");
  EXPECT_TRUE(files().contains("wal-0.log"));
  family->close();

  // No tables are passed, so the entry can only come from the replay of the log that the failed
  // flush left in place.
  const auto reopened = open();
  EXPECT_EQ(get(*reopened.family, "a"), "one");
}

TEST_F(ColumnFamilyTest, FailsAReadOfATableThatIsGone) {
  const auto family = create();
  put(*family, "a", 1, "one");
  flush(*family);
  fs::remove(path("1.klog"));
  EXPECT_EQ(get(*family, "a"), "io error: No such file or directory (os error 2)");
  // It has to be an error and not 0, which would say that the key was never written.
  EXPECT_FALSE(family->latest_seq("a"));
  EXPECT_EQ(scan(*family), "io error: No such file or directory (os error 2)");
  // The table's only key is "a", so its key range rules "b" out and the missing file is never
  // opened.
  EXPECT_EQ(get(*family, "b"), "not found");
}

TEST_F(ColumnFamilyTest, ReplaysItsLogsInOrder) {
  fs::create_directory(path(""));
  const auto write_log = [&](std::string_view name, std::vector<WriteRecord> records) {
    const auto log = Wal::open(path(name), SyncMode::None, {}, nullptr, nullptr).value();
    if (!records.empty()) {
      ASSERT_TRUE(log->wal()->append(records));
    }
  };
  // As text, wal-10.log would sort before wal-3.log.
  write_log("wal-3.log", {{.key = "a", .value = "three", .sequence = 3}});
  write_log("wal-10.log", {{.key = "a", .value = "ten", .sequence = 10}});
  write_log("wal-7.log", {});
  // Not a numbered log. Were it read, its sequence 99 would show in max_seq and its value in the
  // scan.
  write_log("wal-x.log", {{.key = "a", .value = "x", .sequence = 99}});
  // The removal of this one was cut short: what it still holds has been a table for long.
  write_log("wal-4.log", {{.key = "gone", .value = "back", .sequence = 4}});
  fs::remove(path("wal-4.log"));

  shared_->read_only = true;
  // Compared with the files after the family is gone: a read-only open replays the logs but must
  // neither create nor delete a file.
  const auto before = files();
  {
    const auto opened = open();
    EXPECT_EQ(opened.max_seq, 10U);
    EXPECT_EQ(scan(*opened.family), "a=ten ");
    const WriteRecord record{.key = "b", .value = {}, .sequence = 11};
    EXPECT_EQ(opened.family->write_batch({&record, 1}).error().to_string(),
              "read-only: wal unavailable");
    opened.family->rotate_memtable();
    EXPECT_EQ(shared_->flush_queue.pending(), 0U);
  }
  EXPECT_EQ(files(), before);

  shared_->read_only = false;
  const auto opened = open();
  EXPECT_EQ(opened.max_seq, 10U);
  EXPECT_EQ(scan(*opened.family), "a=ten ");
  const auto has = [&](std::string_view name) { return fs::exists(path(name)); };
  // Replayed entries are only in memory, so their logs stay until a flush. The new log takes the
  // number after the highest, 11, and the file without a number is left alone; the empty log and
  // the remains of wal-4.log go.
  EXPECT_TRUE(has("wal-3.log") && has("wal-10.log") && has("wal-11.log") && has("wal-x.log"));
  EXPECT_FALSE(has("wal-7.log") || has("wal-7.log.s1") || has("wal-4.log.s1"));
  flush(*opened.family);
  // The replayed entries share one memtable, so a single flush makes both old logs and the current
  // one needless. The rotation before it has begun wal-12.log.
  EXPECT_FALSE(has("wal-3.log") || has("wal-10.log") || has("wal-11.log"));
  EXPECT_TRUE(has("wal-12.log"));
}

TEST_F(ColumnFamilyTest, StartsAtLogZeroAndRefusesWritesOnceClosed) {
  create()->close();
  fs::remove_all(path(""));
  fs::create_directory(path(""));
  const auto opened = open();
  EXPECT_EQ(opened.max_seq, 0U);
  EXPECT_TRUE(fs::exists(path("wal-0.log")));
  put(*opened.family, "a", 1, "one");
  opened.family->close();
  const WriteRecord record{.key = "b", .value = {}, .sequence = 2};
  EXPECT_EQ(opened.family->write_batch({&record, 1}).error().kind(), DbError::Kind::ReadOnly);
  // Closing ends writes, not reads.
  EXPECT_EQ(get(*opened.family, "a"), "one");
  EXPECT_FALSE(
      ColumnFamily::open(shared_, "b", dir_.file("missing"), {}, comparator_, {}).has_value());
}

TEST_F(ColumnFamilyTest, IsCreatedWithoutWhatALostFamilyOfItsNameHasLogged) {
  // The family goes at the end of the statement without being closed, and its log stays behind.
  // With sequence 9, "old" would win over "new" at 1 if the second create() had kept that log.
  put(*create(), "a", 9, "old");
  put(*create(), "a", 1, "new");
  EXPECT_EQ(get(*open().family, "a"), "new");
}

TEST_F(ColumnFamilyTest, PlacesTheTablesOfTheManifest) {
  fs::create_directory(path(""));
  // No files exist for these tables, so opening must place them by their metas alone.
  const auto meta = [](uint64_t id, uint32_t level, std::string smallest) {
    TableMeta made;
    made.id = id;
    made.level = level;
    made.smallest = made.largest = std::move(smallest);
    return made;
  };
  std::vector<TableMeta> tables = {meta(9, 0, "m"), meta(8, 0, "a"), meta(3, 6, "q"),
                                   meta(4, 6, "b")};
  tables[2].tier = "cold";
  tables[3].tier = "cold";
  tables[3].object = "cf-a/00ff-4";
  // A table of a tier that nobody registered is looked for in the family's own directory.
  tables[1].tier = "unknown";
  const auto family = open(tables).family;
  const CfStateRef state = family->state();
  ASSERT_EQ(state->levels.size(), 7U);
  EXPECT_EQ(family->bottom_level(), 6U);
  // Level 0 keeps the given order, 9 before 8. Level 6 is sorted by smallest key, so "b" comes
  // before "q" although it was given after it. A cold table without an object name gets one from
  // the family's directory and its id.
  EXPECT_EQ(state->level(0)[0]->id(), 9U);
  EXPECT_EQ(state->level(0)[0]->klog_path(), path("9.klog"));
  EXPECT_EQ(state->level(0)[1]->klog_path(), path("8.klog"));
  EXPECT_EQ(state->level(6)[0]->klog_path(), dir_.file("cold/cf-a/00ff-4.klog"));
  EXPECT_EQ(state->level(6)[1]->klog_path(), dir_.file("cold/cf-a/3.klog"));
  // A level this high must be refused, not answered by making room for all levels below it.
  EXPECT_FALSE(
      ColumnFamily::open(shared_, "a", path(""), {}, comparator_, {meta(1, 1U << 31, "a")}));
}

TEST_F(ColumnFamilyTest, SearchesSortedLevels) {
  fs::create_directory(path(""));
  std::vector<TableMeta> metas;
  {
    const auto family = open().family;
    for (const auto& [first, last] :
         {std::pair("b", "d"), std::pair("f", "h"), std::pair("j", "l")}) {
      metas.push_back(write_table(*family, {{.key = first, .value = first, .sequence = 1},
                                            {.key = last, .value = last, .sequence = 2}})
                          ->meta());
      // write_table() puts the table in no level, so the meta is changed here and the second open
      // places the tables in level 2.
      metas.back().level = 2;
    }
    family->close();
  }
  const auto family = open(metas).family;
  EXPECT_EQ(scan(*family), "b=b d=d f=f h=h j=j l=l ");
  // The bounds are the largest key of the first table and the smallest of the third, so leaving
  // them out leaves only the table in the middle.
  EXPECT_EQ(scan(*family, Bound::excluded("d"), Bound::excluded("j")), "f=f h=h ");
  EXPECT_EQ(scan(*family, Bound::included("d"), Bound::included("f")), "d=d f=f ");
  EXPECT_EQ(scan(*family, Bound::included("h"), Bound::included("c")), "");
  for (const char* key : {"b", "d", "f", "l"}) EXPECT_EQ(get(*family, key), key);
  // Below all tables, inside the first without being in it, in the gap between two, and above all.
  for (const char* key : {"a", "c", "e", "m"}) EXPECT_EQ(get(*family, key), "not found");

  DbIterator it = family->new_iterator(family->state(), UINT64_MAX, nullptr, {}, {});
  // One iterator is moved back and forth: into gaps, back to before the first key, to a missing
  // key inside a table and to the last key of one.
  for (const auto& [from, found] : {std::pair("e", "f"), std::pair("i", "j"), std::pair("a", "b"),
                                    std::pair("c", "d"), std::pair("h", "h")}) {
    it.seek(from);
    it.settle();
    ASSERT_TRUE(it.valid()) << from;
    EXPECT_EQ(it.key(), found);
  }
  it.seek("m");
  it.settle();
  EXPECT_FALSE(it.valid());

  fs::remove(path("2.klog"));
  // Without this the table could go on reading through the reader it has already opened, and the
  // missing file would not be noticed.
  family->state()->level(2)[1]->evict_reader();
  EXPECT_EQ(scan(*family), "b=b d=d io error: No such file or directory (os error 2)");
}

TEST_F(ColumnFamilyTest, DeletesAReplacedTableWithItsLastReference) {
  const auto family = create();
  // Long enough to be stored apart from its key, in 1.vlog, so that two files have to disappear
  // with the table.
  const std::string long_value(1000, 'v');
  TableRef table = write_table(*family, {{.key = "a", .value = long_value, .sequence = 1}});
  TableRef reading = table;
  table->mark_obsolete();
  table.reset();
  std::string value;
  ASSERT_TRUE((*reading->reader())->get("a", 1, 0, value));
  EXPECT_EQ(value, long_value);
  EXPECT_TRUE(files().contains("1.vlog"));
  // The mark alone deletes nothing; the files go when the last reference does. The table written
  // next is never marked, so it keeps its file although its reference is dropped at once.
  reading.reset();
  EXPECT_FALSE(files().contains("1.klog") || files().contains("1.vlog"));

  write_table(*family, {{.key = "a", .value = "kept", .sequence = 1}});
  EXPECT_TRUE(files().contains("2.klog"));
}

TEST_F(ColumnFamilyTest, StallsWritersUntilAFlushOrTheEnd) {
  ColumnFamilyConfig config;
  config.max_immutable_memtables = 0;  // acts as 1
  const auto family = create(config);
  const auto fill = [&] {
    put(*family, "a", 1, "one");
    family->rotate_memtable();
  };
  ASSERT_TRUE(family->wait_for_room());
  fill();
  {
    // The thread is joined at the end of the block, so the test would hang if the flush did not
    // let the writer go on. It passes as well if the flush comes first.
    std::jthread writer([&] { EXPECT_TRUE(family->wait_for_room()); });
    ASSERT_TRUE(flush_waiting());
  }
  fill();
  {
    std::jthread writer([&] { EXPECT_TRUE(family->wait_for_room()); });
    // Nothing is notified here, so a waiting writer has to notice the flag by itself. Closing lets
    // it go on without an error.
    shared_->closing = true;
  }
  // The second memtable still waits to be flushed, so the next writer has to wait again until the
  // latch is poisoned.
  shared_->closing = false;
  {
    std::jthread writer([&] {
      EXPECT_EQ(family->wait_for_room().error().to_string(),
                "poisoned (fail-stop after durability failure): disk gone");
    });
    shared_->latch->poison("disk gone");
  }
  const WriteRecord record{.key = "b", .value = {}, .sequence = 2};
  EXPECT_EQ(family->write_batch({&record, 1}).error().kind(), DbError::Kind::Poisoned);
}

TEST_F(ColumnFamilyTest, StopsWritersWhileCompactionOwesTooMuch) {
  ColumnFamilyConfig config;
  config.l0_compaction_trigger = 1;
  config.soft_pending_compaction_bytes = 0;
  config.hard_pending_compaction_bytes = 1;
  const auto family = create(config);
  CompactionEdit edit;
  for (const char* key : {"a", "b"}) {
    const TableRef table = write_table(*family, {{.key = key, .value = "", .sequence = 1}});
    family->install_level0({table});
    edit.removed.insert(table->id());
  }
  family->update_compaction_debt();
  EXPECT_GT(family->stats().pending_compaction_bytes, 0U);
  std::atomic<bool> stopped = true;
  std::jthread writer([&] {
    EXPECT_TRUE(family->wait_for_room());
    EXPECT_FALSE(stopped);
  });
  family->apply_compaction(edit);
  // Must come before the debt is updated: removing the tables does not yet release the writer, but
  // the update does, and the writer then expects to see false.
  stopped = false;
  family->update_compaction_debt();
}

TEST(WritePause, GrowsFromTheSoftToTheHardLimit) {
  // The pause grows in a line from 0 at the soft limit to 1000 microseconds at the hard one: 150
  // lies halfway from 100 to 200 and gives 500. Beyond the hard limit it stays at 1000. A soft
  // limit of 0 means no pause, and a hard limit not above the soft one gives 100 once the debt
  // exceeds the soft limit.
  const struct {
    uint64_t debt, soft, hard;
    int64_t pause_us;
  } cases[] = {
      {100, 100, 200, 0},    {150, 100, 200, 500},
      {200, 100, 200, 1000}, {UINT64_MAX, 100, 200, 1000},
      {101, 100, 100, 100},  {101, 100, 0, 100},
      {1000, 0, 200, 0},     {100, 100, 0, 0},
  };
  for (const auto& given : cases) {
    EXPECT_EQ(write_pause(given.debt, given.soft, given.hard).count(), given.pause_us)
        << given.debt << ' ' << given.soft << ' ' << given.hard;
  }
}

// Every write that returned is found by everybody, whatever is rotated and flushed meanwhile, and
// by the next open.
TEST_F(ColumnFamilyTest, LosesNothingBetweenWritersRotationsAndFlushes) {
  constexpr int WRITERS = 4;
  constexpr int WRITES = 2000;
  ColumnFamilyConfig config;
  // The 8'000 entries are charged at least 70 bytes each, 560'000 in all, so the memtable is
  // rotated many times while the writers run.
  config.write_buffer_size = 20'000;
  const auto family = create(config);
  std::atomic<uint64_t> sequence{0};
  {
    std::atomic<int> writing = WRITERS;
    std::jthread flusher([&] {
      while (writing != 0 || shared_->flush_queue.pending() != 0) {
        ASSERT_TRUE(flush_waiting());
        std::this_thread::yield();
      }
    });
    // Declared after the flusher and so joined before it; the flusher goes on until no writer is
    // left and the queue is empty.
    std::vector<std::jthread> writers;
    for (int writer = 0; writer < WRITERS; ++writer) {
      writers.emplace_back([&, writer] {
        for (int i = 0; i < WRITES; ++i) {
          const std::string key = fmt::format("{}-{}", writer, i);
          ASSERT_TRUE(family->wait_for_room());
          put(*family, key, ++sequence, key);
          // Half the way back, so that as the writer advances these keys come to lie in waiting
          // memtables and tables too.
          const std::string earlier = fmt::format("{}-{}", writer, i / 2);
          ASSERT_EQ(get(*family, earlier), earlier);
        }
        --writing;
      });
    }
  }
  EXPECT_GT(family->stats().flushes, 0U);
  const auto count = [](const ColumnFamily& counted) {
    int found = 0;
    DbIterator it = counted.new_iterator(counted.state(), UINT64_MAX, nullptr, {}, {});
    // Counts only entries whose value equals the key, so a mixed-up value is missed just like a
    // lost entry.
    for (it.seek_to_first(); it.valid(); it.next()) found += it.key() == it.value();
    return found;
  };
  EXPECT_EQ(count(*family), WRITERS * WRITES);
  const std::vector<TableMeta> tables = family->table_metas();
  family->close();
  // The metas were taken before closing. What had not been flushed by then must come back from the
  // logs.
  EXPECT_EQ(count(*open(tables).family), WRITERS * WRITES);
}

TEST_F(ColumnFamilyTest, SummarisesAndChangesPartitionsInEveryLevel) {
  fs::create_directory(path(""));
  struct Given {
    const char* smallest;
    const char* largest;
    std::optional<std::string> partition;
    std::optional<std::string> tier;
    std::optional<uint64_t> created_at;
  };
  const std::vector<Given> given = {
      {"a", "b", "p", "cold", 5},          {"c", "d", "p", "cold", 9},
      {"e", "f", "q", "cold", 5},          {"g", "h", "q", std::nullopt, std::nullopt},
      {"i", "j", std::nullopt, "cold", 5}, {"k", "l", "q", "cold", 7},
  };
  std::vector<TableMeta> metas;
  for (const Given& table : given) {
    TableMeta meta;
    meta.id = metas.size() + 1;
    // Puts the first table of "p" in level 1 and the second in level 2, so its summary has to be
    // gathered across levels.
    meta.level = meta.id == 1 ? 1 : 2;
    meta.smallest = table.smallest;
    meta.largest = table.largest;
    meta.partition = table.partition;
    meta.tier = table.tier;
    meta.created_at = table.created_at;
    metas.push_back(std::move(meta));
  }
  const auto family = open(metas).family;

  const auto partitions = family->partitions();
  ASSERT_EQ(partitions.size(), 2U);
  // The order of the summaries is left open.
  const bool p_first = partitions[0].partition == "p";
  const PartitionSummary& p = partitions[p_first ? 0 : 1];
  const PartitionSummary& q = partitions[p_first ? 1 : 0];
  EXPECT_EQ(p.smallest, "a");
  EXPECT_EQ(p.tier, "cold");
  EXPECT_EQ(p.newest, 9U);
  EXPECT_EQ(q.smallest, "e");
  // One table of "q" has neither tier nor time, which leaves both unknown for the whole partition,
  // although its other two tables have them.
  EXPECT_EQ(q.tier, std::nullopt);
  EXPECT_EQ(q.newest, std::nullopt);
  EXPECT_EQ(family->partition_tables("q").size(), 3U);
  // The table without a partition does not count as one with an empty name.
  EXPECT_EQ(family->partition_tables("").size(), 0U);

  TableMeta moved = metas[0];
  moved.tier.reset();
  family->replace_tables({{family->partition_tables("p")[0], family->make_table(moved)}});
  TableList attached;
  for (const char* key : {"dd", "dd", "d"}) {
    TableMeta meta;
    meta.id = 77 + attached.size();
    meta.smallest = meta.largest = key;
    attached.push_back(family->make_table(meta));
  }
  family->attach_tables(attached);
  std::string ids;
  for (const TableMeta& meta : family->table_metas())
    ids += fmt::format("{}@{} ", meta.id, meta.level);
  // Table 77, with key "dd", fits between c to d and e to f and goes to the bottom level. 78 has
  // the same key and 79 the key "d", where the first of these ends, so both go to level 0, the
  // later one first. 78 is not put in level 1, though it would fit there.
  EXPECT_EQ(ids, "79@0 78@0 1@1 2@2 77@2 3@2 4@2 5@2 6@2 ");
  EXPECT_EQ(family->partition_tables("p")[0]->meta().tier, std::nullopt);
}

TEST_F(ColumnFamilyTest, NeedsItsDerivedPartitionScheme) {
  ColumnFamilyConfig config;
  config.partition_rules = {{"a", "A"}};
  EXPECT_EQ(create(config)->partition_scheme()->partition_name("ab"), "A");
  config.partition_fn = "other.v1";
  // The family can still be created; only asking for its scheme fails, with the name of the
  // function that is missing.
  EXPECT_EQ(
      create(config)->partition_scheme().error().to_string(),
      "invalid arguments: column family a uses derived partition scheme other.v1, which was not "
      "registered in Options::partition_fns");
}

}  // namespace
}  // namespace peladb
