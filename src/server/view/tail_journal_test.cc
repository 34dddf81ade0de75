/*
 * Runs the journal against a real database in a temporary directory. Records go in through one
 * journal, and the documents are read back through a new one on the same database, so the checks
 * see what was stored and not what the first journal remembers.
 */
#include "server/view/tail_journal.h"

#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "server/testing/must.h"
#include "storage/database/storage_db.h"

namespace korvel::server {
namespace {

using namespace std::string_literals;
using Seqs = std::vector<uint64_t>;
constexpr uint64_t ANY = TailJournal::ANY;

class TailJournalTest : public ::testing::Test {
 protected:
  void append(std::string_view name, uint64_t epoch, const Seqs& seqs) {
    std::vector<TailDoc> docs(seqs.size());
    for (size_t i = 0; i < seqs.size(); ++i) docs[i].identity = {epoch, seqs[i]};
    must(journal_.append(name, docs, encode_tail_record(name, docs)));
  }

  // As the next process would find them.
  Seqs stored(std::string_view name) {
    Seqs seqs;
    for (const TailDoc& doc : must(TailJournal(*db_).read(name))) seqs.push_back(seq_of(doc));
    return seqs;
  }

  // The journal refers to the database, whose files lie in the directory, so they are declared in
  // this order and destroyed in reverse.
  base::TempDir directory_;
  std::shared_ptr<storage::StorageDb> db_ =
      must(storage::StorageDb::open({.directory = directory_.path()}));
  TailJournal journal_{*db_};
};

TEST_F(TailJournalTest, KeepsARecordUnderItsNamespaceAndFirstSeq) {
  append("ab", 1, {258, 259});
  append("a", 1, {1});
  append("a", 1, {2, 3});
  append("a", 1, {2});
  append("b", 1, {});
  // The key is the name's length in two bytes, the name, then the first seq in eight bytes,
  // highest first: 258 is 1 * 256 + 2.
  EXPECT_TRUE(must(db_->read(db_->cf().w_tail, "\0\2ab\0\0\0\0\0\0\1\2"s)));
  EXPECT_EQ(must(journal_.namespaces()), (std::vector{"a"s, "ab"s}));
  EXPECT_EQ(stored("a"), (Seqs{1, 2}));
}

TEST_F(TailJournalTest, PrunesWholeRecordsOfItsOwnNamespaceAndEpochs) {
  append("a", 1, {5, 6, 9});
  append("a", 2, {7});
  append("ab", 1, {1});
  // The first record ends at 9, which the exclusive end leaves out, so it stays whole. The record
  // of 7 would fit, but its epoch is 2.
  must(journal_.prune("a", {.seq_end = 9, .epoch_max = 1}));
  EXPECT_EQ(stored("a"), (Seqs{5, 6, 9, 7}));
  must(journal_.prune("a", {.seq_end = 10, .epoch_max = 1}));
  EXPECT_EQ(stored("a"), Seqs{7});

  TailJournal reopened(*db_);
  // What can be pruned is known from memory, which a new journal fills by reading.
  must(reopened.read("a"));
  must(reopened.prune("a", {.seq_end = 8}));
  EXPECT_EQ(stored("a"), Seqs{});
  EXPECT_EQ(stored("ab"), Seqs{1});
}

TEST_F(TailJournalTest, IsCompactedOnlyOnceMoreIsDeadThanLives) {
  for (const uint64_t seq : {1, 2, 3}) append("a", 1, {seq});
  must(journal_.prune("a", {.seq_end = 2}));
  must(journal_.compact_if_mostly_dead());
  EXPECT_EQ(db_->disk_usage().table_bytes, 0);

  must(journal_.prune("a", {.seq_end = 3}));
  must(journal_.compact_if_mostly_dead());
  const uint64_t compacted_bytes = db_->disk_usage().table_bytes;
  EXPECT_GT(compacted_bytes, 0);

  append("b", 1, {1});
  // Now one record is dead and two will live, 3 and 4. If the two removed earlier still counted,
  // three would be dead and it would compact again.
  must(journal_.prune("b", {.seq_end = 2}));
  append("a", 1, {4});
  must(journal_.compact_if_mostly_dead());
  EXPECT_EQ(db_->disk_usage().table_bytes, compacted_bytes) << "the dead are counted anew";
  EXPECT_EQ(stored("a"), (Seqs{3, 4}));
}

TEST_F(TailJournalTest, ADamagedRecordIsAnErrorUntilItIsCleared) {
  append("a", 1, {1});
  // Stored without append(), so clear() has to find it in the database.
  must(db_->write(db_->cf().w_tail, "\0\1a\0\0\0\0\0\0\0\2"s, "\7"));
  const auto read = journal_.read("a");
  ASSERT_FALSE(read);
  EXPECT_TRUE(read.error().message().ends_with("w_tail journal record corrupt: unknown version"));
  must(journal_.clear("a"));
  EXPECT_TRUE(must(journal_.namespaces()).empty());
}

}  // namespace
}  // namespace korvel::server
