/*
 * Checks the stored dedup state and the region manifests against a model that is kept in the test
 * and hashed from scratch. Tests write through the dedup functions or commit_meta_batch(), then
 * compare what they read back, as records, as the root in memory and as the stored root key. The
 * fixture holds one database in a temporary directory and can reopen it in the middle of a test,
 * so that the same expectations also run on what was stored. A manifest takes its root from the
 * database as it stands, so the order of writing, building a manifest and committing it matters.
 */
#include "storage/database/metadata_batch.h"

#include <atomic>
#include <map>
#include <random>
#include <thread>

#include <gtest/gtest.h>

#include "base/hash.h"
#include "base/testing/temp_dir.h"
#include "storage/database/mutation_dedup.h"
#include "storage/database/namespace_records.h"
#include "storage/format/metadata_keys.h"

namespace korvel::storage {
namespace {

using std::string_literals::operator""s;

// An odd position marks a sealed segment: record("m", 3, 2) is sealed, starts at 3 and has the
// versions {7, 3} and {7, 4}. Without documents the position becomes 0, but the seal still follows
// the argument.
DedupRecord record(const std::string& id, uint64_t position, size_t documents = 1) {
  DedupRecord made{.mutation_id = id,
                   .first_log_position = documents == 0 ? 0 : position,
                   .documents_written = static_cast<uint32_t>(documents),
                   .sealed_segment = position % 2 == 1};
  for (size_t i = 0; i < documents; ++i) made.doc_versions.push_back({7, position + i});
  return made;
}

// The root as its definition spells it out.
base::ContentDigest expected_root(const std::string& namespace_name,
                                  const std::map<std::string, DedupRecord>& records,
                                  const std::optional<std::string>& watermark) {
  // Names and ids go in with their lengths, so that no byte can move from one field to the next
  // and give the same input. The map yields the ids in byte order, which the root depends on.
  std::string bytes = "korvel.dedup.state.v2";
  base::put_be64(bytes, namespace_name.size());
  bytes += namespace_name;
  base::put_be64(bytes, records.size());
  for (const auto& [id, r] : records) {
    base::put_be64(bytes, id.size());
    bytes += id;
    base::put_be64(bytes, r.first_log_position);
    base::put_be32(bytes, r.documents_written);
    bytes += r.sealed_segment ? '\x01' : '\0';
    // The count takes eight bytes here and four in the stored record: the root hashes a layout of
    // its own, not the stored value.
    base::put_be64(bytes, r.doc_versions.size());
    for (const index::DocVersionId& version : r.doc_versions) {
      base::put_be64(bytes, version.region_id);
      base::put_be64(bytes, version.log_position);
    }
  }
  // This byte tells no watermark from an empty one: after 1 comes a length, which may be 0.
  bytes += watermark ? '\x01' : '\0';
  if (watermark) {
    base::put_be64(bytes, watermark->size());
    bytes += *watermark;
  }
  return base::blake3(bytes);
}

class MetadataBatchTest : public ::testing::Test {
 protected:
  void SetUp() override { open(); }

  // Lets go of the old handle before the directory is opened again. The new database has none of
  // the states and roots that the old one had loaded, so later reads start from the stored keys.
  void open() {
    db_.reset();
    auto db = StorageDb::open({.directory = directory_.path()});
    ASSERT_TRUE(db) << db.error().message();
    db_ = *db;
  }

  // Reads the key itself, past the root held in memory. An absent root comes back as an empty
  // string.
  std::string stored_root(const std::string& namespace_name) {
    return db_->read(db_->cf().m_meta, keys::dedup_root_key(namespace_name)).value().value_or("");
  }

  // Binds the root as it is at this call, with `changes` on top. A write to "a" or "b" between
  // here and the commit makes it stale, and a commit with changes needs a manifest built with the
  // same ones.
  RegionManifest manifest(uint64_t generation, uint64_t applied_index,
                          const DedupChanges& changes = {}) {
    RegionManifest made{
        .namespaces = {{.name = "a", .next_position = 1}, {.name = "b", .next_position = 1}},
        .checkpoint_generation = generation,
        .applied_index = applied_index,
    };
    made.dedup_root = region_manifest::dedup_root_digest(*db_, made, changes).value();
    return made;
  }

  Status commit(const RegionManifest& manifest, DedupChanges changes = {}) {
    return commit_meta_batch(
        *db_, {.dedup = std::move(changes), .manifest = std::pair(REGION, manifest)});
  }

  static constexpr uint64_t REGION = UINT64_MAX;
  const base::TempDir directory_;
  std::shared_ptr<StorageDb> db_;
};

// Random changes against a map, with restarts in between.
TEST_F(MetadataBatchTest, DedupRootFollowsEveryChange) {
  // Three bytes with a zero in the middle: a key or hash that stopped at the zero would give
  // another root.
  const std::string name = "a\0b"s;
  std::map<std::string, DedupRecord> records;
  std::optional<std::string> watermark;
  EXPECT_EQ(dedup::state_root(*db_, name), expected_root(name, {}, {}));

  // The fixed seed repeats the same changes in each run. Ids are up to three m's and a number
  // below 12, such as "mm7": 48 in all, few enough that later rounds hit the records of earlier
  // ones.
  std::mt19937 random(7);
  const auto any_id = [&] {
    return std::string(random() % 4, 'm') + std::to_string(random() % 12);
  };
  for (int round = 0; round < 60; ++round) {
    DedupChange change;
    for (size_t i = random() % 4; i > 0; --i) {
      change.puts.push_back(record(any_id(), round, random() % 3));
    }
    for (size_t i = random() % 3; i > 0; --i) change.deletes.push_back(any_id());
    // Half of the new watermarks are empty strings, which still count as watermarks.
    if (random() % 4 == 0) change.watermark = random() % 2 == 0 ? "" : any_id();

    // The model fixes the order within a change: of two puts with one id the last wins, and an id
    // that is both put and deleted ends up deleted. A change without a watermark keeps the old
    // one.
    for (const DedupRecord& put : change.puts) records.insert_or_assign(put.mutation_id, put);
    for (const std::string& id : change.deletes) records.erase(id);
    if (change.watermark) watermark = change.watermark;
    const base::ContentDigest root = expected_root(name, records, watermark);

    // The root is predicted before the change is applied, then taken from memory, then from the
    // stored key.
    ASSERT_EQ(dedup::state_root(*db_, name, change), root);
    ASSERT_TRUE(dedup::apply(*db_, name, change));
    ASSERT_EQ(dedup::state_root(*db_, name), root);
    ASSERT_EQ(stored_root(name), root.view());
    // Reopens after rounds 19, 39 and 59, so the comparison after the loop also reads a fresh
    // database.
    if (round % 20 == 19) open();
  }

  std::vector<DedupRecord> expected;
  for (const auto& [id, r] : records) expected.push_back(r);
  EXPECT_EQ(dedup::load_records(*db_, name), expected);
  EXPECT_EQ(dedup::load_watermark(*db_, name).value(), watermark);
}

TEST_F(MetadataBatchTest, DedupRecordsAreCheckedWhenRead) {
  const std::string prefix = keys::dedup_record_prefix("a");
  ASSERT_TRUE(dedup::record_mutation(*db_, "a", record("m", 0, 0)));
  // The value is 8 bytes of position, 4 of document count, 1 for the seal and 4 of version count,
  // all zero here.
  EXPECT_EQ(db_->read(db_->cf().m_meta, prefix + "m").value(), std::string(17, '\0'));

  const std::string truncated = "malformed value in m_meta: truncated dedup record";
  // The first value ends inside the head, and the second has a byte too many for a count of 0. The
  // others set the count, which follows 13 bytes: 0x01000000 is 16777216 and just allowed, but no
  // versions follow it; 0x01000001 is one over the limit, which is checked before the length.
  const std::pair<std::string, std::string> cases[] = {
      {std::string(16, '\0'), truncated},
      {std::string(18, '\0'), truncated},
      {std::string(13, '\0') + "\x01\0\0\0"s, truncated},
      {std::string(13, '\0') + "\x01\0\0\x01"s,
       "mutation_dedup/v1: doc versions is 16777217, exceeding the decode limit 16777216"},
  };
  for (const auto& [value, message] : cases) {
    ASSERT_TRUE(db_->write(db_->cf().m_meta, prefix + "n", value));
    EXPECT_EQ(dedup::load_records(*db_, "a").error().message(), message);
  }
  // With the bad value gone, the id is the one fault left: 0xC3 opens a two-byte UTF-8 character
  // whose second byte is absent.
  ASSERT_TRUE(db_->remove(db_->cf().m_meta, prefix + "n"));
  ASSERT_TRUE(db_->write(db_->cf().m_meta, prefix + "\xC3", std::string(17, '\0')));
  EXPECT_EQ(dedup::load_records(*db_, "a").error().message(),
            "malformed value in m_meta: dedup mutation id is not UTF-8");
}

// Else the first one after a restart would read and hash the records of all namespaces, and one
// damaged record would stop every checkpoint.
TEST_F(MetadataBatchTest, CheckpointsTakeTheStoredRoots) {
  ASSERT_TRUE(dedup::record_mutation(*db_, "a", record("m", 1)));
  open();
  // Written past the dedup functions, so the stored root does not change. The reopening matters: a
  // state loaded before would hide the damage.
  ASSERT_TRUE(db_->write(db_->cf().m_meta, keys::dedup_record_prefix("a") + "m", "damaged"));
  EXPECT_EQ(dedup::state_root(*db_, "a"), expected_root("a", {{"m", record("m", 1)}}, {}));
  // An empty change is treated like none and does not load the records. The write after it needs
  // all of them for its new root, so it meets the damaged one and fails.
  EXPECT_TRUE(commit(manifest(1, 1), {{"a", DedupChange()}}));
  EXPECT_FALSE(dedup::record_mutation(*db_, "a", record("n", 2)));
}

TEST_F(MetadataBatchTest, ConcurrentWritesKeepTheRootTrue) {
  constexpr int WRITES = 12;
  std::vector<std::thread> writers;
  for (int writer = 0; writer < 4; ++writer) {
    writers.emplace_back([this, writer] {
      for (int i = 0; i < WRITES; ++i) {
        const std::string id = std::to_string(writer) + "-" + std::to_string(i);
        // Writers 0 and 2 share "a", 1 and 3 share "b", each with ids of its own such as "3-11".
        EXPECT_TRUE(dedup::record_mutation(*db_, writer % 2 == 0 ? "a" : "b", record(id, i)));
      }
    });
  }
  for (std::thread& writer : writers) writer.join();

  for (const char* name : {"a", "b"}) {
    std::map<std::string, DedupRecord> records;
    const std::vector<DedupRecord> stored = dedup::load_records(*db_, name).value();
    for (const DedupRecord& r : stored) records.emplace(r.mutation_id, r);
    // Two writers with 12 records each. Had two writes computed their roots from the same state,
    // the stored root would miss one of the records.
    EXPECT_EQ(records.size(), 2U * WRITES);
    EXPECT_EQ(stored_root(name), expected_root(name, records, {}).view());
  }
}

TEST_F(MetadataBatchTest, ManifestsOnlyMoveForward) {
  EXPECT_EQ(region_manifest::load(*db_, REGION).value(), std::nullopt);
  ASSERT_TRUE(commit(manifest(5, 10)));
  // The generation has to grow, while the applied index may stay but not fall: (6, 10) is accepted
  // after (5, 10).
  const auto error_of = [&](uint64_t generation, uint64_t index) {
    return commit(manifest(generation, index)).error().message();
  };
  const std::string head = "checkpoint regression for region 18446744073709551615: ";
  EXPECT_EQ(error_of(5, 11), head + "checkpoint_generation would move from 5 to 5");
  EXPECT_EQ(error_of(6, 9), head + "applied_index would move from 10 to 9");
  EXPECT_EQ(region_manifest::load(*db_, REGION).value(), manifest(5, 10));
  EXPECT_TRUE(commit(manifest(6, 10)));
  open();
  EXPECT_EQ(region_manifest::load(*db_, REGION).value(), manifest(6, 10));

  // Checkpoints of several threads: each succeeds or is refused as too old, and none is lost.
  std::vector<std::thread> threads;
  std::atomic<uint64_t> highest = 6;
  for (uint64_t thread = 0; thread < 3; ++thread) {
    threads.emplace_back([&, thread] {
      // The threads interleave: 7, 10 to 28, then 8, 11 to 29, then 9, 12 to 27, so each
      // generation from 7 to 29 is tried once.
      for (uint64_t generation = 7 + thread; generation < 30; generation += 3) {
        // The manifest lists "a" and "b", so these writes commit next to the checkpoints without
        // making their roots stale.
        ASSERT_TRUE(dedup::record_mutation(*db_, "other", record("m", generation)));
        const Status status = commit(manifest(generation, 10));
        if (!status) {
          EXPECT_NE(status.error().as<StorageError::CheckpointRegression>(), nullptr);
          continue;
        }
        // Raises `highest` unless another thread has put it higher. A failed exchange reloads
        // `seen`, so the condition is tested again with the newer value.
        uint64_t seen = highest;
        while (seen < generation && !highest.compare_exchange_weak(seen, generation)) {
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(region_manifest::load(*db_, REGION).value()->checkpoint_generation, highest);

  RegionManifest twice = manifest(70, 10);
  twice.namespaces[1].name = "a";
  EXPECT_EQ(commit(twice).error().message(),
            "corrupt region manifest: v2 region manifest: namespaces are not strictly ascending by "
            "name");
}

// A node whose manifest exceeds what decoders accept would not start any more.
TEST_F(MetadataBatchTest, ManifestsThatCannotBeReadAreNotStored) {
  ASSERT_TRUE(commit(manifest(1, 1)));
  RegionManifest unreadable = manifest(2, 1);
  unreadable.namespaces[1].name.assign(65'537, 'b');
  // The root covers the names, so it is computed again for the long one; otherwise the commit
  // could be refused for a wrong root instead.
  unreadable.dedup_root = region_manifest::dedup_root_digest(*db_, unreadable).value();
  const Status refused = commit(unreadable);
  ASSERT_FALSE(refused);
  EXPECT_NE(refused.error().as<StorageError::LimitExceeded>(), nullptr);
  EXPECT_EQ(region_manifest::load(*db_, REGION).value(), manifest(1, 1));
}

TEST_F(MetadataBatchTest, ManifestBindsTheDedupStateThatTheBatchLeaves) {
  ASSERT_TRUE(dedup::record_mutation(*db_, "a", record("old", 1)));
  // "gone" is put and deleted in one change and leaves no trace in root_a. "elsewhere" is not in
  // the manifest: its watermark is committed, but the manifest's root does not cover it.
  const DedupChanges changes = {
      {"a", {.puts = {record("new", 2), record("gone", 3)}, .deletes = {"old", "gone"}}},
      {"elsewhere", {.watermark = "w"}}};
  const base::ContentDigest root_a = expected_root("a", {{"new", record("new", 2)}}, {});

  std::string bytes = "korvel.manifest.dedup-root.v2";
  // The number of namespaces, then for each its name with the length before it and the raw bytes
  // of its root.
  base::put_be64(bytes, 2);
  base::put_be64(bytes, 1);
  bytes.append("a").append(root_a.view());
  base::put_be64(bytes, 1);
  bytes.append("b").append(expected_root("b", {}, {}).view());
  const RegionManifest good = manifest(1, 1, changes);
  EXPECT_EQ(good.dedup_root, base::blake3(bytes));

  // A root that misses the batch's own changes: nothing of the batch is stored.
  const RegionManifest stale = manifest(1, 1);
  const Status refused = commit(stale, changes);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().message(),
            "dedup state root mismatch at commit (manifest generation 1): manifest binds " +
                stale.dedup_root.to_hex() + ", dedup state recomputes to " +
                good.dedup_root.to_hex());
  EXPECT_EQ(dedup::load_records(*db_, "a"), std::vector{record("old", 1)});
  EXPECT_EQ(dedup::load_watermark(*db_, "elsewhere").value(), std::nullopt);

  ASSERT_TRUE(commit(good, changes));
  EXPECT_EQ(dedup::load_records(*db_, "a"), std::vector{record("new", 2)});
  EXPECT_EQ(dedup::load_watermark(*db_, "elsewhere").value(), "w");
  EXPECT_EQ(stored_root("a"), root_a.view());
  EXPECT_EQ(dedup::state_root(*db_, "a"), root_a);
}

TEST_F(MetadataBatchTest, DroppedNamespacesForgetAllButTheirAnalyzer) {
  ASSERT_TRUE(dedup::apply(*db_, "a", {.puts = {record("m", 1)}, .watermark = "w"}));
  // "a" is a prefix of "ab", so a drop that matched keys by the bare name would take this record
  // along.
  ASSERT_TRUE(dedup::record_mutation(*db_, "ab", record("m", 1)));
  ASSERT_TRUE(meta::store_schema(*db_, "a", "schema"));
  ASSERT_TRUE(meta::store_analyzer_version(*db_, "a", 5));

  ASSERT_TRUE(commit_meta_batch(*db_, {}));
  ASSERT_TRUE(commit_meta_batch(*db_, {.dropped_namespaces = {"a", "unknown"}}));
  // The first pass asks the database that did the drop, the second one that was reopened.
  for (int pass = 0; pass < 2; ++pass) {
    EXPECT_EQ(dedup::load_records(*db_, "a"), std::vector<DedupRecord>());
    EXPECT_EQ(dedup::load_watermark(*db_, "a").value(), std::nullopt);
    // The root key is removed and not replaced by the root of an empty state, which state_root()
    // computes when asked.
    EXPECT_EQ(stored_root("a"), "");
    EXPECT_EQ(meta::load_schema(*db_, "a").value(), std::nullopt);
    EXPECT_EQ(meta::load_analyzer_version(*db_, "a").value(), 5U);
    EXPECT_EQ(dedup::state_root(*db_, "a"), expected_root("a", {}, {}));
    EXPECT_EQ(dedup::load_records(*db_, "ab")->size(), 1U);
    open();
  }
}

}  // namespace
}  // namespace korvel::storage
