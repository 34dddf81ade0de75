#include "peladb/compaction.h"

#include <filesystem>
#include <map>
#include <set>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/temp_dir.h"
#include "peladb/column_family.h"
#include "peladb/compaction_job.h"
#include "peladb/db.h"
#include "peladb/db_internal.h"
#include "peladb/mem_table.h"
#include "peladb/table_iterator.h"

namespace peladb {
namespace {

namespace fs = std::filesystem;

constexpr int64_t LONG_GONE = 1;

// A database whose worker never finds anything to do, so that the tests choose the jobs.
class CompactionTest : public testing::Test {
 protected:
  CompactionTest() {
    config_.l0_compaction_trigger = 1000;
    db_ = DbCore::open(Options(dir_.path())).value();
  }
  ~CompactionTest() override { db_->close(); }

  ColumnFamily& create() {
    family_ = db_->create_families({{"a", config_}}).value().front();
    return *family_;
  }

  // Writes with sequences of the test's choice may come late: the commits they stand for began
  // before others and reached the memtable after them.
  void write(WriteRecord record) {
    if (record.sequence == 0) record.sequence = reserve();
    ASSERT_TRUE(family_->write_batch({&record, 1}));
  }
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
    family_->rotate_memtable(true);
    db_->shared->flush_queue.wait_until_idle();
    return family_->own_tables(0).front();
  }
  Status compact(uint32_t source, uint32_t target, TableList tables) {
    auto job = CompactionJob::reserve(*family_, source, target, std::move(tables));
    if (!job) return std::unexpected(DbError::busy("refused"));
    return job->run(*db_);
  }

  std::string get(std::string_view key, uint64_t sequence = UINT64_MAX) const {
    std::string value;
    const Status found = family_->get(*family_->state(), key, sequence, value);
    return found ? value : found.error().to_string();
  }
  // "key@sequence" for every version in the tables of `level`, a deletion with a "-" before it and
  // a "|" between tables.
  std::string content(uint32_t level) const {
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
      if (name.ends_with("klog") || name.ends_with("vlog")) names.insert(name);
    }
    return names;
  }

  korvel::base::TempDir dir_;
  ColumnFamilyConfig config_;
  std::shared_ptr<DbCore> db_;
  ColumnFamilyRef family_;
};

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
  ASSERT_TRUE(compaction::run_fully(*db_, family_));
  EXPECT_EQ(content(1), "a@6 ");
}

TEST_F(CompactionTest, DropsADeletionOnlyWhenItHidesNothing) {
  create();
  const auto deleted = [&] { return get("k") + content(1); };
  const uint64_t late = reserve();
  remove("k");
  const TableRef table = flush();

  // An older value that reached its memtable after the deletion had been flushed.
  put("k", "old", late);
  ASSERT_TRUE(compact(0, 1, {table}));
  EXPECT_EQ(deleted(), "not found-k@2 ");

  // The same value in a table outside the job.
  const TableRef old = flush();
  ASSERT_TRUE(CompactionJob::explicit_job(*family_, 1, 1, family_->own_tables(1)).run(*db_));
  EXPECT_EQ(deleted(), "not found-k@2 ");

  // With both in the job, or only newer versions outside, nothing is left to hide.
  put("k", "new");
  ASSERT_TRUE(compact(0, 1, {old}));
  EXPECT_EQ(deleted(), "new");
  EXPECT_EQ(family_->own_tables(1).size(), 0U);
}

}  // namespace
}  // namespace peladb
