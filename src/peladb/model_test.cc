// Random operations on a database beside std::map, which knows what every read has to give. Two
// partitions move between tiers meanwhile, and are mounted by further databases that go on from
// there with random operations of their own.

#include <algorithm>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <tuple>
#include <vector>

#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "peladb/common/comparator.h"
#include "peladb/db.h"
#include "peladb/family/column_family.h"
#include "peladb/ingestion.h"
#include "peladb/part.h"
#include "peladb/testing/test_environment.h"
#include "peladb/testing/test_layouts.h"

namespace peladb {
namespace {

using korvel::base::TempDir;

// Shares ownership of the comparator, so every copy of a map keeps it alive. Keys that the
// comparator calls equal are one entry of the map.
struct KeyLess {
  std::shared_ptr<const Comparator> comparator;
  bool operator()(const std::string& a, const std::string& b) const {
    return comparator->compare(a, b) < 0;
  }
};
using Content = std::map<std::string, std::string, KeyLess>;

// Drives one database and keeps what it should contain in content_. Each step draws an operation,
// applies it to both and compares what comes back. Operations are numbered by now_, and changed_
// holds the number at which each key was last written; from these numbers follow the conflicts
// that a commit must report and the ingested entries that newer writes hide.
class ModelRun {
 public:
  // `heirs` is how many databases in a row may take a partition over from this one.
  ModelRun(std::string comparator, WalLayout layout, uint64_t seed, std::string shared_tier,
           int heirs)
      : layout_(layout), random_(seed), shared_tier_(std::move(shared_tier)), heirs_(heirs) {
    config_.comparator = std::move(comparator);
    config_.partition_rules = {{"a", "a"}, {"B", "B"}};
    config_.tier_rules = {{"a", below(2) == 0 ? "cold" : "shared", {}}};
    // Sizes are drawn small, so a few thousand operations can fill them many times: the write
    // buffer, for instance, has 32,768 to 524,288 bytes. The value log threshold lies between 64
    // and 2,048, within the range of random_value().
    config_.write_buffer_size = 32'768 << below(5);
    config_.data_block_size = 128 << below(6);
    config_.value_log_threshold = 64 << below(6);
    config_.compression = static_cast<Compression>(below(6));
    config_.bloom_filter = below(4) != 0;
    config_.btree_index = below(2) == 0;
    config_.max_immutable_memtables = 1 + static_cast<uint32_t>(below(4));
    config_.l0_compaction_trigger = 2 + static_cast<uint32_t>(below(4));
    config_.l1_base_bytes = 64'000 << below(4);
    config_.level_size_ratio = 2 + below(4);
    config_.target_file_size = 50'000 << below(5);
    config_.sync_mode = below(2) == 0 ? SyncMode::None : SyncMode::Interval;
    // The member initialisers leave both maps with a null comparator. They have to be replaced
    // before the first key is compared.
    const KeyLess less{comparator_by_name(config_.comparator)};
    content_ = Content(less);
    changed_ = decltype(changed_)(less);
    open();
  }

  void run(uint64_t operations) {
    // Counting starts at 1, which leaves 0 in changed_ for a key that was never written.
    for (now_ = 1; now_ <= operations && !testing::Test::HasFailure(); ++now_) {
      SCOPED_TRACE("operation " + std::to_string(now_));
      step();
    }
    // A last close and open shows that everything written is still there.
    if (!testing::Test::HasFailure()) reopen();
  }

 private:
  struct Write {
    std::string key;
    std::optional<std::string> value;  // none when the key reads as absent afterwards
  };

  // A transaction that stays open while others write, and the state that it has to see.
  struct Reader {
    Txn txn;
    IsolationLevel isolation;
    // A copy of the model at the beginning, to which the transaction's own staged writes are
    // applied as well.
    Content content;
    uint64_t began;
    std::vector<Write> written;
  };

  // The limit must not be 0. All choices draw from one generator, so a draw added anywhere changes
  // what the same seed does from there on.
  uint64_t below(uint64_t limit) { return random_() % limit; }

  // A few thousand keys, many of them prefixes of others, with the smallest and largest bytes.
  std::string random_key() {
    static constexpr char LETTERS[] = {'\0', 'a', 'B', '\xff'};
    std::string key;
    // Up to 6 of 4 letters give 5,461 different keys, the empty one among them, so operations
    // often meet a key that was written before.
    for (uint64_t length = below(7); length > 0; --length) key += LETTERS[below(4)];
    if (below(8) == 0) key += "a tail long enough to leave the first bytes behind";
    return key;
  }

  std::string random_value() {
    const uint64_t length = below(20) == 0 ? below(5'000) : below(120);
    return std::string(length, static_cast<char>('a' + below(26)));
  }

  Bound random_bound(const std::string& key) {
    switch (below(3)) {
      case 0:
        return Bound::unbounded();
      case 1:
        return Bound::included(key);
      default:
        return Bound::excluded(key);
    }
  }

  void open() {
    // These options are drawn afresh at each opening, so the same files are read on with another
    // cache, another number of threads or another way of reading the cold tier. The family's own
    // configuration stays as the constructor drew it.
    Options options = test_layouts::options(dir_.file("db"), layout_, config_.sync_mode);
    options.unified_write_buffer_size = config_.write_buffer_size;
    options.tiers = {
        {.name = "cold",
         .prefix = dir_.file("cold"),
         .backend = LocalTier(),
         .mmap = below(2) == 0},
        {.name = "shared", .prefix = shared_tier_, .backend = LocalTier(), .shared = true}};
    options.tier_move_interval = std::chrono::milliseconds(below(20));
    options.flush_threads = 1 + below(3);
    options.block_cache_bytes = below(2) == 0 ? 0 : 100'000;
    options.max_open_readers = 1 + below(40);
    auto opened = Db::open(std::move(options));
    ASSERT_TRUE(opened) << opened.error().to_string();
    db_ = std::move(*opened);
    family_ = db_->cf_handle("model");
    // After a reopening the family is already there. It is created only the first time, together
    // with a second one that commit_several() writes to.
    if (family_ != nullptr) return;
    auto created = db_->create_column_families({{"model", config_}, {"other", {}}});
    ASSERT_TRUE(created) << created.error().to_string();
    family_ = created->front();
  }

  void reopen() {
    // Everything that belongs to the old database goes before the database itself, and that goes
    // before open() uses the same directory again. Open transactions and an unfinished ingestion
    // are dropped, so the model takes nothing from them.
    readers_.clear();
    ingestion_.reset();
    family_.reset();
    db_.reset();
    open();
    if (testing::Test::HasFatalFailure()) return;
    Txn txn = db_->begin_txn(IsolationLevel::Snapshot);
    expect_scan(txn, content_, Bound::unbounded(), Bound::unbounded(), SIZE_MAX);
  }

  void step() {
    // The bounds are shares of 10,000. In 7,000 operations, puts come up about 1,750 times, but a
    // reopening only about 7 times and a handover about 10 times.
    const uint64_t choice = below(10'000);
    if (choice < 2'500) {
      put();
    } else if (choice < 4'000) {
      remove();
    } else if (choice < 5'000) {
      commit_several();
    } else if (choice < 8'000) {
      const std::string key = random_key();
      expect_value(db_->get(family_, key), content_, key);
    } else if (choice < 9'000) {
      // Nothing is written between the beginning of this transaction and its scan, so every
      // isolation level has to show the current content.
      Txn txn = db_->begin_txn(static_cast<IsolationLevel>(below(5)));
      scan(txn, content_);
    } else if (choice < 9'200) {
      begin_reader();
    } else if (choice < 9'860) {
      use_reader();
    } else if (choice < 9'885) {
      publish_part();
    } else if (choice < 9'900) {
      hand_over_partition();
    } else if (choice < 9'940) {
      if (ingestion_) {
        finish_ingestion();
      } else {
        begin_ingestion();
      }
    } else if (choice < 9'980) {
      ASSERT_TRUE(db_->flush_column_family(family_));
    } else if (choice < 9'990) {
      ASSERT_TRUE(db_->compact_column_family(family_));
    } else {
      reopen();
    }
  }

  // The engine keeps the bytes of the newest key where several are the same to the comparator.
  static void apply(const Write& write, Content& content) {
    content.erase(write.key);
    if (write.value) content.emplace(write.key, *write.value);
  }

  void committed(const std::vector<Write>& writes) {
    for (const Write& write : writes) {
      apply(write, content_);
      // Deletions are recorded too, because a transaction conflicts with them as with any other
      // write.
      changed_[write.key] = now_;
    }
  }

  void put() {
    const std::string key = random_key();
    const std::string value = random_value();
    // One put in four gets a lifetime that does not end during the run, so the model needs no
    // notion of time.
    ASSERT_TRUE(db_->put(family_, key, value, below(4) == 0 ? Duration(1'000'000, 0) : Duration()));
    committed({{key, value}});
  }

  void remove() {
    const std::string key = random_key();
    ASSERT_TRUE(db_->remove(family_, key));
    committed({{key, std::nullopt}});
  }

  // Stages 1 to 20 writes and returns them in the same order. A key may come up twice, so they
  // must be applied in that order for the last one to win. The model's content is left to the
  // caller, since the transaction may still be rolled back or fail.
  std::vector<Write> write(Txn& txn) {
    static constexpr int64_t LONG_GONE = 1;
    static constexpr int64_t FAR_AWAY = INT64_MAX;
    std::vector<Write> writes;
    for (uint64_t count = 1 + below(20); count > 0; --count) {
      Write write{random_key(), std::nullopt};
      if (below(3) == 0) {
        txn.stage_write(family_, write.key, "", 0, true);
      } else {
        std::string value = random_value();
        const uint64_t choice = below(10);
        const int64_t expiry = choice == 0 ? LONG_GONE : choice == 1 ? FAR_AWAY : 0;
        txn.stage_write(family_, write.key, value, expiry);
        // A value that expired long ago is written but reads as absent, so it goes into the model
        // as a deletion would.
        if (expiry != LONG_GONE) write.value = std::move(value);
      }
      writes.push_back(std::move(write));
    }
    return writes;
  }

  void commit_several() {
    Txn txn = db_->begin_txn(static_cast<IsolationLevel>(below(5)));
    const std::vector<Write> writes = write(txn);
    txn.stage_write(db_->cf_handle("other"), random_key(), "never seen in the model's family");
    if (below(20) == 0) {
      // The transaction must see its own staged writes before they are committed, so they are
      // applied to a copy of the content.
      Content content = content_;
      for (const Write& write : writes) apply(write, content);
      scan(txn, content);
    }
    if (below(5) == 0) {
      ASSERT_TRUE(txn.rollback());
      return;
    }
    // No other write came between the beginning and this commit, so it may not fail at any
    // isolation level.
    const Status status = txn.commit();
    ASSERT_TRUE(status) << status.error().to_string();
    committed(writes);
  }

  void begin_ingestion() {
    auto begun = db_->begin_ingestion(family_);
    ASSERT_TRUE(begun) << begun.error().to_string();
    ingestion_.emplace(std::move(*begun));
    ingestion_began_ = now_;
    ingested_.clear();
    // Used as a sorted set: the keys reach the ingestion in the family's order and without
    // duplicates. Half of the ingestions stay empty, because the first factor of the count is 0.
    Content keys(content_.key_comp());
    for (uint64_t count = below(2) * below(3'000); count > 0; --count)
      keys.emplace(random_key(), "");
    for (const auto& [key, unused] : keys) {
      Write write{key, std::nullopt};
      if (below(4) != 0) write.value = random_value();
      ASSERT_TRUE(ingestion_->put(key, write.value.value_or(""), {}, !write.value));
      ingested_.push_back(std::move(write));
    }
  }

  // The entries are as old as the beginning: what was written since is newer, and transactions that
  // began since see them appear.
  void finish_ingestion() {
    // One ingestion in four is given up unfinished, and nothing of it may appear.
    if (below(4) == 0) {
      ingestion_.reset();
      return;
    }
    const auto finished = ingestion_->finish();
    ingestion_.reset();
    ASSERT_TRUE(finished) << finished.error().to_string();
    EXPECT_EQ(*finished, ingested_.size());
    // The model of these transactions was copied without the ingested entries, which they now see.
    // Those that began earlier stay and must not see them.
    std::erase_if(readers_, [&](const Reader& reader) { return reader.began > ingestion_began_; });
    for (const Write& write : ingested_) {
      uint64_t& changed = changed_[write.key];
      // With an ingestion begun at 40, a key written at 55 keeps that value, while one last
      // written at 30 takes the ingested one and counts as changed at 40. A transaction from 35
      // that wrote the same key then conflicts.
      if (changed > ingestion_began_) continue;
      changed = ingestion_began_;
      apply(write, content_);
    }
  }

  PartitionRange random_partition() {
    const char first = below(2) == 0 ? 'a' : 'B';
    const std::string name(1, first);
    // In ascending order the partition of 'a' reaches from "a" up to "b", which is excluded. In
    // reverse order the largest key comes first, so the range starts at "a" with eight \xff behind
    // it, ahead of every random key with that letter, and ends before the character below 'a'.
    if (config_.comparator != "reverse") return {name, name, std::string(1, first + 1)};
    return {name, name + std::string(8, '\xff'), std::string(1, first - 1)};
  }

  void publish_part() {
    const Status moved =
        db_->publish_part(family_, random_partition().name, below(2) == 0 ? "cold" : "shared");
    // The partition may have nothing to move. The model stays as it is, since a move must not
    // change what reads give.
    ASSERT_TRUE(moved || moved.error().is_not_found()) << moved.error().to_string();
  }

  void hand_over_partition() {
    const PartitionRange partition = random_partition();
    Content content = content_;
    std::erase_if(content,
                  [&](const auto& entry) { return !entry.first.starts_with(partition.name); });
    const auto manifest = db_->publish_partition(family_, partition, "shared");
    if (!manifest) {
      // "Not found" is right only if the model has no key in the partition either.
      ASSERT_TRUE(manifest.error().is_not_found() && content.empty())
          << manifest.error().to_string();
    } else if (heirs_ > 0) {
      // The heir has its own directory and seed but the same shared tier. It inherits the
      // partition's content, runs 300 operations and may hand over in turn; with 2 heirs at the
      // start, three databases can follow one another. This one then goes on, and its later reads
      // show whether the heir disturbed it.
      ModelRun heir(config_.comparator, layout_, random_(), shared_tier_, heirs_ - 1);
      heir.inherit(*manifest, std::move(content));
      heir.run(300);
    }
  }

  void inherit(const PartManifest& manifest, Content content) {
    if (below(2) == 0) {
      family_->apply_compaction(
          {.output_level = 1, .removed = {}, .added = {}});  // a sorted bottom
    }
    const Status attached = db_->attach_part_by_ref(family_, manifest, "shared");
    ASSERT_TRUE(attached) << attached.error().to_string();
    // The heir was empty until now, so the partition is all that it may contain.
    content_ = std::move(content);
    Txn txn = db_->begin_txn(IsolationLevel::Snapshot);
    expect_scan(txn, content_, Bound::unbounded(), Bound::unbounded(), SIZE_MAX);
  }

  void begin_reader() {
    // At most five stay open; a further one takes the place of a random one, which ends without a
    // commit.
    if (readers_.size() >= 5) readers_.erase(readers_.begin() + static_cast<ptrdiff_t>(below(5)));
    // Only the levels from 2 up are drawn, as the comparison needs a view that stays the same
    // while others write.
    const auto isolation = static_cast<IsolationLevel>(2 + below(3));
    readers_.push_back({db_->begin_txn(isolation), isolation, content_, now_, {}});
  }

  void use_reader() {
    if (readers_.empty()) return;
    const auto chosen = readers_.begin() + static_cast<ptrdiff_t>(below(readers_.size()));
    Reader& reader = *chosen;
    const uint64_t choice = below(20);
    if (choice < 12) {
      scan(reader.txn, reader.content);
    } else if (choice < 19) {
      for (Write& write : write(reader.txn)) {
        apply(write, reader.content);
        reader.written.push_back(std::move(write));
      }
    } else {
      finish(reader);
      readers_.erase(chosen);
    }
  }

  // Commits a transaction that others may have overtaken.
  void finish(Reader& reader) {
    // A transaction that began at 10 conflicts if a key that it wrote was changed at 12. Keys that
    // it only read do not count, and below Snapshot it overwrites the later change.
    const bool conflicts = reader.isolation >= IsolationLevel::Snapshot &&
                           std::ranges::any_of(reader.written, [&](const Write& write) {
                             const auto changed = changed_.find(write.key);
                             return changed != changed_.end() && changed->second > reader.began;
                           });
    const Status status = reader.txn.commit();
    if (conflicts) {
      ASSERT_FALSE(status);
      EXPECT_TRUE(status.error().is(DbError::Kind::Conflict)) << status.error().to_string();
      // A refused commit leaves no trace, so the model is not touched.
      return;
    }
    ASSERT_TRUE(status) << status.error().to_string();
    committed(reader.written);
  }

  void expect_value(const Result<std::string>& found, const Content& content,
                    const std::string& key) {
    const auto expected = content.find(key);
    if (expected == content.end()) {
      ASSERT_FALSE(found) << testing::PrintToString(key);
      EXPECT_TRUE(found.error().is_not_found()) << found.error().to_string();
    } else {
      ASSERT_TRUE(found) << testing::PrintToString(key) << found.error().to_string();
      EXPECT_EQ(*found, expected->second) << testing::PrintToString(key);
    }
  }

  void scan(Txn& txn, const Content& content) {
    const std::string low = random_key();
    const std::string high = random_key();
    // The two keys are drawn independently, so the bounds may well be the wrong way round; such a
    // range has to be empty.
    expect_scan(txn, content, random_bound(low), random_bound(high),
                below(20) == 0 ? SIZE_MAX : below(60));
  }

  void expect_scan(Txn& txn, const Content& content, Bound lower, Bound upper, size_t limit) {
    const auto end_of = [&](const Bound& bound, bool is_lower) {
      if (bound.kind == Bound::Kind::Unbounded) return is_lower ? content.begin() : content.end();
      const std::string key(bound.key);
      // An included lower bound and an excluded upper bound both stand at the first key not before
      // the bound, the other two at the first key behind it. With keys a and c, an upper bound
      // including a ends at c.
      return (bound.kind == Bound::Kind::Included) == is_lower ? content.lower_bound(key)
                                                               : content.upper_bound(key);
    };
    auto expected = end_of(lower, true);
    const auto end = end_of(upper, false);
    // With crossed bounds the start lies at or behind the end, and stepping forward would never
    // meet it. The flag therefore replaces the comparison with the end.
    const bool empty = expected == content.end() ||
                       (end != content.end() && !content.key_comp()(expected->first, end->first));
    DbIterator scan = txn.range(family_, lower, upper);
    scan.seek_to_first();
    for (; scan.valid(); scan.next(), ++expected) {
      // A limited scan stops here, without asking whether more was to come.
      if (limit-- == 0) return;
      ASSERT_TRUE(!empty && expected != end) << "extra " << testing::PrintToString(scan.key());
      ASSERT_EQ(scan.key(), expected->first);
      ASSERT_EQ(scan.value(), expected->second) << testing::PrintToString(scan.key());
    }
    // An iterator also becomes invalid on an error, which would otherwise look like missing keys.
    ASSERT_FALSE(scan.status()) << scan.status()->to_string();
    ASSERT_TRUE(empty || expected == end) << "missing " << testing::PrintToString(expected->first);
  }

  const WalLayout layout_;
  // Members are destroyed from the last to the first: transactions and ingestion, then the family
  // and the database, and only then the directory with its files.
  TempDir dir_;
  std::mt19937_64 random_;
  const std::string shared_tier_;
  const int heirs_;
  ColumnFamilyConfig config_;
  uint64_t now_ = 0;
  Content content_{KeyLess{nullptr}};
  std::map<std::string, uint64_t, KeyLess> changed_{
      KeyLess{nullptr}};  // when each was last written
  std::shared_ptr<Db> db_;
  ColumnFamilyRef family_;
  std::vector<Reader> readers_;
  std::optional<Ingestion> ingestion_;
  uint64_t ingestion_began_ = 0;
  std::vector<Write> ingested_;
};

class Model : public testing::TestWithParam<std::tuple<const char*, WalLayout>> {};

TEST_P(Model, EveryReadGivesWhatAMapWouldGive) {
  const uint64_t seed = test_seed();
  SCOPED_TRACE("KORVEL_TEST_SEED=" + std::to_string(seed));
  // Outlives the run and all its heirs, which read tables from it.
  const TempDir shared_tier;
  const auto [comparator, layout] = GetParam();
  ModelRun(comparator, layout, seed, shared_tier.path(), 2).run(7'000 * test_scale());
}

INSTANTIATE_TEST_SUITE_P(OrdersAndLayouts, Model,
                         testing::Combine(testing::Values("memcmp", "reverse", "case_insensitive"),
                                          test_layouts::both()),
                         [](const auto& run) {
                           // GoogleTest accepts only letters, digits and underscores in these
                           // names.
                           return std::get<0>(run.param) +
                                  ('_' + std::string(to_string(std::get<1>(run.param))));
                         });

}  // namespace
}  // namespace peladb
