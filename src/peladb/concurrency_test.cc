// Several threads write, read, flush and compact at once, until the database is closed under them
// and opened again. Each thread owns its keys, so it knows at any moment what reads have to give.

#include <map>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/result.h"
#include "base/testing/temp_dir.h"
#include "peladb/db.h"
#include "peladb/ingestion.h"
#include "peladb/testing/test_environment.h"
#include "peladb/testing/test_lanes.h"
#include "peladb/testing/test_layouts.h"

namespace peladb {
namespace {

using test_lanes::Content;
using test_lanes::Write;

constexpr size_t LANES = 6;
constexpr size_t FAMILIES = 2;

// One thread's keys, the same in every family.
class Lane {
 public:
  // Gives every lane its own random sequence, also across neighbouring seeds: seed 3 yields 18 to
  // 23, seed 4 yields 24 to 29.
  Lane(size_t number, uint64_t seed) : number_(number), random_(seed * LANES + number) {}

  // Starts each round on the lane's own thread. What the lane knows of its content outlives the
  // database, and is compared with what the new one has read from disk.
  void open(std::shared_ptr<Db> db, WalLayout layout) {
    db_ = std::move(db);
    families_.clear();
    for (size_t i = 0; i < FAMILIES; ++i) families_.push_back(db_->cf_handle(fmt::format("{}", i)));
    if (!uncertain_) {
      for (const ColumnFamilyRef& family : families_) expect(read(family), content_);
      return;
    }
    // The commit that met the end of the database has happened in a family or not; an ingestion,
    // and anything with the unified log, has happened in all or in none.
    Content after = content_;
    // The content as it must be where the commit did happen. A family may hold this or content_,
    // but no mixture of the two.
    test_lanes::apply(number_, commit_, after);
    size_t happened = 0;
    for (const ColumnFamilyRef& family : families_) {
      const Content found = read(family);
      if (found == content_) continue;
      expect(found, after);
      ++happened;
    }
    const bool is_atomic = is_ingestion() || layout == WalLayout::Unified;
    // With two families, 0 or 2 may have the commit. A count of 1 is allowed only for a plain
    // commit with separate logs.
    EXPECT_TRUE(!is_atomic || happened % FAMILIES == 0) << "half of commit " << commit_;
    // From here on both hold the same again.
    uncertain_ = false;
    // write() counts up again, so the same commit is repeated: 17 becomes 16 and then 17. Its
    // writes are the same, which brings a family that missed it level with the other and changes
    // nothing in one that has it. The number also keeps an ingestion an ingestion. If this attempt
    // fails too, the next round settles it.
    --commit_;
    write();
  }

  // Until the database is closed.
  void run() {
    while (!uncertain_ && !testing::Test::HasFailure()) step();
  }

  // Ends what was begun before the database was opened again.
  void forget() { snapshots_.clear(); }

 private:
  // The content is a copy from the moment the transaction began, and later writes do not touch it.
  struct Snapshot {
    Txn txn;
    Content content;
  };

  uint64_t below(uint64_t limit) { return random_() % limit; }
  const ColumnFamilyRef& any_family() { return families_[below(FAMILIES)]; }
  // Goes by commit_, so write() counts up before it asks, and open() asks before it counts down.
  bool is_ingestion() const { return commit_ % 8 == 0; }

  // Of 100 steps about 60 write, 25 read the present content, 3 take a snapshot, 10 read an old
  // one, and one each flushes and compacts. Reads may come after the database was closed, since
  // only a failed write ends the loop, and they must still be right.
  void step() {
    const uint64_t choice = below(100);
    if (choice < 60) {
      write();
    } else if (choice < 75) {
      read_key(content_, nullptr);
    } else if (choice < 85) {
      expect(read(any_family()), content_);
    } else if (choice < 88) {
      // At most three snapshots are held, and the oldest makes room.
      if (snapshots_.size() >= 3) snapshots_.erase(snapshots_.begin());
      // Only levels that keep one view for the whole transaction will do, as the lane goes on
      // writing.
      const auto isolation =
          below(2) == 0 ? IsolationLevel::RepeatableRead : IsolationLevel::Snapshot;
      snapshots_.push_back({db_->begin_txn(isolation), content_});
    } else if (choice < 98) {
      if (snapshots_.empty()) return;
      Snapshot& snapshot = snapshots_[below(snapshots_.size())];
      read_key(snapshot.content, &snapshot.txn);
      expect(read(any_family(), &snapshot.txn), snapshot.content);
    } else if (choice < 99) {
      (void)db_->flush_column_family(any_family());
    } else {
      (void)db_->compact_column_family(any_family());
    }
  }

  void write() {
    ++commit_;
    const std::vector<Write> writes = test_lanes::writes_of(number_, commit_);
    if (!(is_ingestion() ? ingest(writes) : commit(writes))) {
      // An error does not say that nothing was written. content_ stays as it was, and open() finds
      // out in the next round.
      uncertain_ = true;
      return;
    }
    test_lanes::apply(number_, commit_, content_);
  }

  Status commit(const std::vector<Write>& writes) {
    Txn txn = db_->begin_txn(static_cast<IsolationLevel>(below(5)));
    for (const ColumnFamilyRef& family : families_) {
      for (const Write& write : writes) {
        txn.stage_write(family, write.key, write.value.value_or(""), 0, !write.value);
      }
    }
    return txn.commit();
  }

  Status ingest(const std::vector<Write>& writes) {
    // One commit may write a key twice. The map keeps the last write, as a transaction would, and
    // hands the keys over in order.
    std::map<std::string, std::optional<std::string>> newest;
    for (const Write& write : writes) newest.insert_or_assign(write.key, write.value);
    std::vector<Ingestion> ingestions;
    for (const ColumnFamilyRef& family : families_) {
      KORVEL_TRY(ingestion, db_->begin_ingestion(family));
      for (const auto& [key, value] : newest) {
        KORVEL_TRY_VOID(ingestion.put(key, value.value_or(""), {}, !value));
      }
      ingestions.push_back(std::move(ingestion));
    }
    // Finished together, so that the families get all or nothing, which open() relies on.
    return Ingestion::finish_all(ingestions);
  }

  void read_key(const Content& content, Txn* txn) {
    const std::string key = fmt::format("{}/{:03}", number_, below(150));
    const ColumnFamilyRef& family = any_family();
    const auto found = txn == nullptr ? db_->get(family, key) : txn->get(family, key);
    const auto expected = content.find(key);
    // The lane alone writes these keys, so a missing one has to be reported as not found, and any
    // other error is a failure.
    if (expected == content.end()) {
      ASSERT_FALSE(found) << key << " came back with " << *found;
      ASSERT_TRUE(found.error().is_not_found()) << found.error().to_string();
    } else {
      ASSERT_TRUE(found) << key << ": " << found.error().to_string();
      ASSERT_EQ(*found, expected->second) << key;
    }
  }

  Content read(const ColumnFamilyRef& family, Txn* txn = nullptr) {
    // Holds the transaction begun here, so that it outlives the scan. Any isolation level will do,
    // because nobody else changes these keys while the lane reads.
    std::optional<Txn> own;
    if (txn == nullptr) txn = &own.emplace(db_->begin_txn(static_cast<IsolationLevel>(below(5))));
    const std::string low = fmt::format("{}/", number_);
    const std::string high = fmt::format("{}0", number_);  // '0' follows '/'
    DbIterator scan = txn->range(family, Bound::included(low), Bound::excluded(high));
    Content content;
    for (scan.seek_to_first(); scan.valid(); scan.next()) content.emplace(scan.key(), scan.value());
    EXPECT_FALSE(scan.status()) << scan.status()->to_string();
    return content;
  }

  void expect(const Content& found, const Content& expected) {
    EXPECT_TRUE(found == expected) << "lane " << number_ << " at commit " << commit_ << ": "
                                   << test_lanes::first_difference(found, expected);
  }

  const size_t number_;
  std::mt19937_64 random_;
  std::shared_ptr<Db> db_;
  std::vector<ColumnFamilyRef> families_;
  // What every family holds for this lane as long as uncertain_ is false.
  Content content_;
  uint64_t commit_ = 0;     // the last one tried
  bool uncertain_ = false;  // whether it has happened
  std::vector<Snapshot> snapshots_;
};

class Concurrency : public testing::TestWithParam<WalLayout> {};

INSTANTIATE_TEST_SUITE_P(Layouts, Concurrency, test_layouts::both(), test_layouts::name);

TEST_P(Concurrency, EveryThreadReadsWhatItWroteUntilTheDatabaseCloses) {
  const uint64_t seed = test_seed();
  SCOPED_TRACE("KORVEL_TEST_SEED=" + std::to_string(seed));
  std::mt19937_64 random(seed);
  const korvel::base::TempDir directory;
  std::vector<std::unique_ptr<Lane>> lanes;
  // The lanes live through all rounds, while the database is opened anew in each.
  for (size_t i = 0; i < LANES; ++i) lanes.push_back(std::make_unique<Lane>(i, seed));
  for (uint64_t round = 0; round < 4 * test_scale() && !HasFailure(); ++round) {
    SCOPED_TRACE(fmt::format("round {}", round));
    Options options =
        test_layouts::options(directory.path(), GetParam(), static_cast<SyncMode>(random() % 3));
    options.flush_threads = 1 + random() % 3;
    options.max_open_readers = 1 + random() % 20;
    auto opened = Db::open(std::move(options));
    ASSERT_TRUE(opened) << opened.error().to_string();
    const std::shared_ptr<Db> db = std::move(*opened);
    // Later rounds find both families on disk.
    if (round == 0) {
      ASSERT_TRUE(db->create_column_families(
          {{"0", test_lanes::small_config(SyncMode::Full)},
           {"1",
            test_lanes::small_config(random() % 2 == 0 ? SyncMode::None : SyncMode::Interval)}}));
    }
    // Declared after db, so the threads are joined at the end of the round before this reference
    // goes.
    std::vector<std::jthread> threads;
    for (const auto& lane : lanes) {
      threads.emplace_back([&lane, db] {
        lane->open(db, GetParam());
        // Comes after open(), so transactions of the closed database are still alive while the new
        // one is in use.
        lane->forget();
        lane->run();
      });
    }
    // Up to 99 ms, so the close can meet a lane at any step, even while it is still checking what
    // it found.
    std::this_thread::sleep_for(std::chrono::milliseconds(random() % 100));
    EXPECT_TRUE(db->close());
  }
}

}  // namespace
}  // namespace peladb
