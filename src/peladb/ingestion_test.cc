/*
 * Runs bulk ingestions against a real database in a temporary directory and judges them by what
 * readers see, by the table files on disk and by the table metadata. The fixture keeps the
 * directory, the database and one family, and the tests work through these. A test begins an
 * ingestion, feeds it ascending keys and then finishes or drops it; some also write, reopen or
 * close the database around that.
 */
#include "peladb/ingestion.h"

#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "peladb/db.h"
#include "peladb/family/column_family.h"

namespace peladb {
namespace {

namespace fs = std::filesystem;

class IngestionTest : public testing::Test {
 protected:
  IngestionTest() { open(); }

  // Serves a reopen too: the family is then found by its name, and is created only when it is
  // missing.
  void open() {
    db_ = Db::open(Options(dir_.path())).value();
    family_ = db_->cf_handle("a");
    if (family_ != nullptr) return;
    ColumnFamilyConfig config;
    config.write_buffer_size = 1000;  // tables of an ingestion are never cut below 1 MiB
    config.l0_compaction_trigger = 1000;
    family_ = db_->create_column_families({{"a", config}}).value().front();
  }

  Ingestion begin() { return db_->begin_ingestion(family_).value(); }
  // Any error reads as "nothing", not just a missing key.
  std::string get(std::string_view key) { return db_->get(family_, key).value_or("nothing"); }
  size_t table_files() const {
    size_t count = 0;
    for (const auto& entry : fs::directory_iterator(family_->dir())) {
      const std::string name = entry.path().filename();
      count += name.ends_with("klog") || name.ends_with("vlog");
    }
    return count;
  }

  // Declared first and so destroyed last, after the family and the database whose files lie in it.
  korvel::base::TempDir dir_;
  std::shared_ptr<Db> db_;
  ColumnFamilyRef family_;
};

TEST_F(IngestionTest, AppearsAtOnceUnderTheSequenceOfItsBeginning) {
  for (const char* key : {"a", "b", "c"}) ASSERT_TRUE(db_->put(family_, key, "before"));
  Txn snapshot = db_->begin_txn(IsolationLevel::Snapshot);
  Ingestion ingestion = begin();
  ASSERT_TRUE(ingestion.put("a", "ingested"));
  ASSERT_TRUE(ingestion.put("b", "ingested"));
  ASSERT_TRUE(ingestion.put("c", "", {}, true));
  ASSERT_TRUE(ingestion.put("d", "ingested", std::chrono::hours(1)));
  // Written after the ingestion reserved its sequence, so it is newer and still wins once the
  // ingestion is finished.
  ASSERT_TRUE(db_->put(family_, "b", "meanwhile"));
  EXPECT_EQ(get("a") + get("b"), "beforemeanwhile");

  EXPECT_EQ(ingestion.finish(), 4U);
  const auto expect_all = [&] {
    EXPECT_EQ(get("a") + " " + get("b") + " " + get("c") + " " + get("d"),
              "ingested meanwhile nothing ingested");
  };
  expect_all();
  EXPECT_EQ(snapshot.get(family_, "a"), "before");
  EXPECT_EQ(ingestion.put("e", "").error().message(), "ingestion already finished");
  EXPECT_EQ(ingestion.finish().error().message(), "ingestion already finished");

  snapshot.rollback().value();
  // The fixture lets go of the family and the database before it opens the directory again, so
  // that the second check reads what was made durable.
  family_.reset();
  db_.reset();
  open();
  expect_all();
}

TEST_F(IngestionTest, RefusesKeysOutOfOrderAndGoesOn) {
  Ingestion ingestion = begin();
  ASSERT_TRUE(ingestion.put("b", "first"));
  // "b" repeats the last key and "a" lies before it. Neither may count or replace the value
  // "first".
  for (const char* key : {"b", "a"}) {
    EXPECT_EQ(ingestion.put(key, "").error().message(),
              "ingestion keys must be strictly ascending");
  }
  ASSERT_TRUE(ingestion.put("c", ""));
  EXPECT_EQ(ingestion.finish(), 2U);
  EXPECT_EQ(get("b"), "first");
}

// 1 KiB an entry: tables end with every 1024th.
TEST_F(IngestionTest, CutsTablesAndLeavesNothingWhenDropped) {
  // Zero padding gives the keys the order of their numbers. With 8 bytes of key and 1016 of value,
  // 2049 entries fill two tables and put one entry into a third.
  const auto fill = [](Ingestion& ingestion) {
    const std::string value(1016, 'v');
    for (int i = 0; i < 2049; ++i) {
      ASSERT_TRUE(ingestion.put(fmt::format("{:08}", i), value));
    }
  };
  {
    Ingestion dropped = begin();
    fill(dropped);
    // Three tables with a klog and a vlog each, on disk although finish() was not called.
    EXPECT_EQ(table_files(), 6U);
  }
  EXPECT_EQ(table_files(), 0U);

  Ingestion kept = begin();
  fill(kept);
  ASSERT_TRUE(kept.finish());
  std::vector<std::string> tables;
  for (const TableMeta& meta : family_->table_metas()) {
    tables.push_back(fmt::format("{} {} {}", meta.smallest, meta.entries, meta.max_seq));
  }
  // The table cut last is listed first. The highest sequence is the same in each, since the
  // entries share the one reserved at the beginning.
  EXPECT_EQ(tables,
            (std::vector<std::string>{"00002048 1 2", "00001024 1024 2", "00000000 1024 2"}));
}

TEST_F(IngestionTest, FinishesSeveralTogetherOrNone) {
  std::vector<ColumnFamilyRef> families =
      db_->create_column_families({{"b", {}}, {"c", {}}}).value();
  families.push_back(family_);
  const auto begin_all = [&](const char* value) {
    std::vector<Ingestion> ingestions;
    for (const ColumnFamilyRef& family : families) {
      ingestions.push_back(db_->begin_ingestion(family).value());
      // ASSERT_TRUE returns without a value, which a lambda returning a vector cannot do.
      EXPECT_TRUE(ingestions.back().put("k", value));
    }
    return ingestions;
  };
  auto ingestions = begin_all("one");
  ASSERT_TRUE(Ingestion::finish_all(ingestions));
  for (const ColumnFamilyRef& family : families) EXPECT_EQ(db_->get(family, "k"), "one");

  // One that is incomplete because a directory was in the way of its table.
  ingestions = begin_all("two");
  Ingestion blocked = begin();
  // The blocked ingestion has begun but has no table yet, so its first put() takes the number
  // behind the highest in use. The search covers the directories of the three families because
  // they draw on the same numbers.
  uint64_t next_id = 0;
  for (const ColumnFamilyRef& family : families) {
    for (const auto& entry : fs::directory_iterator(family->dir())) {
      if (entry.path().extension() == ".klog") {
        next_id = std::max<uint64_t>(next_id, std::stoul(entry.path().stem()) + 1);
      }
    }
  }
  const std::string obstacle = fmt::format("{}/{}.klog", family_->dir(), next_id);
  fs::create_directory(obstacle);
  const DbError error = blocked.put("k", "two").error();
  EXPECT_EQ(blocked.put("l", "two").error(), error);
  // With the obstacle gone, finish_all() can fail only by the error that the ingestion remembers.
  // The directory would also be counted by table_files().
  fs::remove(obstacle);
  ingestions.push_back(std::move(blocked));
  EXPECT_EQ(Ingestion::finish_all(ingestions).error(), error);
  for (const ColumnFamilyRef& family : families) EXPECT_EQ(db_->get(family, "k"), "one");
  // What remains is the table from the first round; a table with one short value has a single
  // file.
  EXPECT_EQ(table_files(), 1U);
}

TEST_F(IngestionTest, TouchesNothingOnceTheDatabaseIsClosed) {
  Ingestion empty = begin();
  EXPECT_EQ(empty.finish(), 0U);
  Ingestion begun = begin();
  ASSERT_TRUE(begun.put("a", ""));
  Ingestion late = begin();
  ASSERT_TRUE(db_->close());
  // Taken after close(), so that a change can only come from the calls below.
  const fs::file_time_type written = fs::last_write_time(dir_.file("MANIFEST"));
  EXPECT_EQ(begun.finish().error().to_string(), "read-only: database is closed");
  EXPECT_EQ(late.put("a", "").error().to_string(), "read-only: database is closed");
  EXPECT_EQ(fs::last_write_time(dir_.file("MANIFEST")), written);
}

}  // namespace
}  // namespace peladb
