/*
 * Runs publishing, exporting, mounting, attaching, unmounting and tier moves against databases in
 * a temporary directory. A Node bundles an open database with its families docs and terms. The
 * Parts fixture opens nodes by name: they share the tier cas, while each has warm and cold
 * directories of its own. Typically node one writes and publishes, its manifests are mounted on
 * another node, and the keys found there are compared. The fixture's config_ and tiers_ take
 * effect when a node is opened, so a test changes them before that.
 */
#include "peladb/part.h"

#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/file.h"
#include "base/hash.h"
#include "base/testing/temp_dir.h"
#include "objstore/testing/s3_test_server.h"
#include "peladb/common/key_range_lock.h"
#include "peladb/db.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/table/object_name.h"
#include "peladb/table/table_format.h"
#include "peladb/testing/disk_calls.h"
#include "peladb/testing/s3_settings.h"
#include "peladb/tier_moves.h"

namespace peladb {
namespace {

namespace fs = std::filesystem;
namespace base = korvel::base;
using testing::HasSubstr;
using testing::IsEmpty;

// Long enough for the value log, so a table that holds it consists of two files, .klog and .vlog.
const std::string LONG_VALUE(600, 'v');

// The end is excluded: partition('a') runs from "a" up to "b", so it contains a1 and a99 but not
// b.
PartitionRange partition(char name) {
  return {std::string(1, name), std::string(1, name), std::string(1, static_cast<char>(name + 1))};
}

// The order of `families` matters: docs() and terms() go by index, and publish() returns its
// manifests in the same order, [0] for docs and [1] for terms.
struct Node {
  std::shared_ptr<Db> db;
  std::vector<ColumnFamilyRef> families;

  const ColumnFamilyRef& docs() const { return families[0]; }
  const ColumnFamilyRef& terms() const { return families[1]; }

  // Each key is written once per family, docs first, which also decides the sequences that the
  // entries get.
  void put(std::initializer_list<const char*> keys, std::string_view value = "v") const {
    for (const ColumnFamilyRef& family : families) {
      for (const char* key : keys) ASSERT_TRUE(db->put(family, key, value));
    }
  }
  void compact() const {
    ASSERT_TRUE(db->flush_column_family(docs()));
    ASSERT_TRUE(db->compact_column_family(docs()));
  }
  std::vector<PartManifest> publish(char name) const {
    std::vector<PartManifest> manifests;
    for (const ColumnFamilyRef& family : families) {
      manifests.push_back(db->publish_partition(family, partition(name), "cas").value());
    }
    return manifests;
  }
  Result<bool> mount(char name, const std::vector<PartManifest>& manifests) const {
    return db->mount_partition(families, partition(name), manifests, "cas");
  }
  // The keys of both families, or why they cannot be read.
  std::string keys() const {
    // One section per family, closed by a bar: a1 in both gives "a1 |a1 |", and two empty families
    // give "||". A scan that fails puts its error in place of the bar.
    std::string found;
    for (const ColumnFamilyRef& family : families) {
      DbIterator scan = db->begin_txn(IsolationLevel::Snapshot).range(family, {}, {});
      for (scan.seek_to_first(); scan.valid(); scan.next()) found += fmt::format("{} ", scan.key());
      found += scan.status() ? scan.status()->to_string() : "|";
    }
    return found;
  }
};

class Parts : public testing::Test {
 protected:
  Parts() {
    // The first letter of a key decides its partition, and the partition is named after it.
    for (const char* name : {"a", "b", "c"}) config_.partition_rules.push_back({name, name});
    tiers_ = {{.name = "cas", .prefix = dir_.file("cas"), .backend = LocalTier(), .shared = true}};
  }

  Options options(std::string_view name) const {
    Options options(dir_.file(name));
    options.tiers = tiers_;
    for (const char* tier : {"warm", "cold"}) {
      options.tiers.push_back(
          {.name = tier, .prefix = options.path + "-" + tier, .backend = LocalTier()});
    }
    return options;
  }
  Node open(Options options) const {
    const auto db = Db::open(std::move(options)).value();
    // A name that is opened again finds its families stored already, so they are created the first
    // time only.
    if (db->cf_handle("docs") == nullptr) {
      EXPECT_TRUE(db->create_column_families({{"docs", config_}, {"terms", config_}}));
    }
    return {db, {db->cf_handle("docs"), db->cf_handle("terms")}};
  }
  Node open(std::string_view name) const { return open(options(name)); }

  std::set<std::string> table_files(std::string_view folder) const {
    std::set<std::string> names;
    // With the error code a missing folder yields an empty set instead of an exception.
    std::error_code absent;
    for (const auto& file : fs::directory_iterator(dir_.file(folder), absent)) {
      const std::string name = file.path().filename();
      if (!name.starts_with("wal-")) names.insert(name);
    }
    return names;
  }
  static std::string tiers_of(const ColumnFamily& family) {
    // One word per partition, with "-" for a table on no named tier, so "- cold " means that only
    // the second has moved.
    std::string tiers;
    for (const PartitionSummary& each : family.partitions()) {
      tiers += each.tier.value_or("-") + " ";
    }
    return tiers;
  }
  std::string file_of(const PartTable& table, std::string_view ending) const {
    return dir_.file(fmt::format("cas/{}{}", *table.object, ending));
  }

  base::TempDir dir_;
  ColumnFamilyConfig config_;
  std::vector<TierDef> tiers_;
};

TEST(PartNames, AreFixed) {
  EXPECT_EQ(format_object_name("d_doc", 0xab, 7), "cf-d_doc/00000000000000ab-7");
  PartTable table;
  table.smallest = "abc";
  table.largest = "defgh";
  table.max_seq = 1;
  table.entries = 2;
  table.klog_bytes = 3;
  table.vlog_bytes = 4;
  table.id = 5;
  table.digest.fill('d');
  const auto number = [](char low) { return std::string(7, '\0') + low; };
  const std::string hashed = "peladb/part/v1" + number(1) + std::string(32, 'd') + number(1) +
                             number(2) + number(3) + number(4) + number(3) + "abc" + number(5) +
                             "defgh";
  // 14 bytes of prefix, 8 for a number, 32 of table digest, 4 * 8 for numbers, then the keys
  // behind their lengths, 8 + 3 and 8 + 5, make 110. Numbers are stored high byte first. A
  // different layout would no longer match the digests of manifests that exist already.
  ASSERT_EQ(hashed.size(), 110U);
  const PartDigest digest = part_manifest_digest({&table, 1});
  EXPECT_EQ(std::string(digest.begin(), digest.end()), base::sha256(hashed));
}

TEST_F(Parts, APublishedPartIsTheSameDataInAnotherPlace) {
  Node node = open("one");
  node.put({"a1", "a2", "b1"}, LONG_VALUE);
  node.compact();
  const PartManifest local = node.db->export_part(node.docs(), "a").value();
  EXPECT_EQ(node.db->attach_part_by_ref(node.docs(), local, "cas").error().message(),
            fmt::format("attach_part_by_ref: table id {} carries no object name — the part was not "
                        "published onto a shared tier",
                        local.tables[0].id));
  {
    // Has not opened the value log yet.
    DbIterator scan = node.db->begin_txn(IsolationLevel::Snapshot).range(node.docs(), {}, {});
    ASSERT_TRUE(node.db->publish_part(node.docs(), "a", "cas"));
    scan.seek_to_first();
    EXPECT_TRUE(scan.valid() && scan.value() == LONG_VALUE);
  }
  // What is left is the .klog and .vlog of b1's table. Those of partition a could go only after
  // the scan above had ended.
  EXPECT_EQ(table_files("one/cf-docs").size(), 2U);
  EXPECT_EQ(node.db->get(node.docs(), "a2"), LONG_VALUE);

  const PartManifest published = node.db->export_part(node.docs(), "a").value();
  const PartTable& table = published.tables.at(0);
  // The digest covers the data and not its place, so the move to cas and the new object name leave
  // it unchanged.
  EXPECT_EQ(published.digest, local.digest);
  EXPECT_EQ(published.tier + " " + local.tier, "cas ");
  // A table's digest is the hash of its key log followed directly by its value log.
  EXPECT_EQ(std::string(table.digest.begin(), table.digest.end()),
            base::sha256(*base::read_file(file_of(table, ".klog")) +
                         *base::read_file(file_of(table, ".vlog"))));
  EXPECT_TRUE(node.db->publish_part(node.docs(), "a", "cold"));  // it stays
  EXPECT_TRUE(node.db->publish_part(node.docs(), "c", "cas").error().is_not_found());
  EXPECT_EQ(node.db->publish_part(node.docs(), "b", "far").error().message(), "unknown tier far");

  // The database has to be closed before its directory is opened again, and this drops the last
  // handle.
  node = {};
  Options read_only = options("one");
  read_only.read_only = true;
  node = open(read_only);
  EXPECT_EQ(node.db->export_part(node.docs(), "a"), published);
  EXPECT_EQ(node.db->publish_part(node.docs(), "b", "cas").error().message(),
            "database is read-only");
}

TEST_F(Parts, ATableThatReturnsToATierOutlivesItsEarlierReaders) {
  const Node node = open("one");
  node.put({"a1"}, LONG_VALUE);
  node.compact();
  ASSERT_TRUE(node.db->publish_part(node.docs(), "a", "warm"));
  {
    // This state still refers to the table from its first stay on warm, so those files are there
    // when the table comes back. The second copy needs a new id, or the end of this reader would
    // delete its files.
    const CfStateRef reader = node.docs()->state();
    for (const char* tier : {"cold", "warm"})
      ASSERT_TRUE(node.db->publish_part(node.docs(), "a", tier));
  }
  EXPECT_EQ(node.db->get(node.docs(), "a1"), LONG_VALUE);
  // The .klog and .vlog of the second stay. The pair of the first stay went with the reader.
  EXPECT_EQ(table_files("one-warm/cf-docs").size(), 2U);
  EXPECT_THAT(table_files("one-cold/cf-docs"), IsEmpty());
}

// Neither its entries nor its index, which was in memory before the damage.
TEST_F(Parts, ADamagedTableIsNotPublished) {
  // So small that each entry gets a table of its own, which gives one good table and one to
  // damage.
  config_.target_file_size = 1;
  const Node node = open("one");
  const std::string value(200, 'v');  // enough for a table
  node.put({"a1", "a2"}, value);
  node.compact();
  ASSERT_EQ(node.db->get(node.docs(), "a2"), value);
  const TableList tables = node.docs()->partition_tables("a");
  ASSERT_EQ(tables.size(), 2U);
  const std::string path = tables[1]->klog_path();
  const std::string good = *base::read_file(path);
  // The first offset lies among the entries, the second is the last byte before the footer, in the
  // index. Each is tried against a shared and a private tier.
  for (const size_t at : {size_t{18}, good.size() - TABLE_FOOTER_BYTES - 1}) {
    std::fstream(path, std::ios::in | std::ios::out)
        .seekp(static_cast<std::streamoff>(at))
        .put('!');
    for (const char* tier : {"cas", "cold"}) {
      EXPECT_EQ(node.db->publish_part(node.docs(), "a", tier).error().kind(),
                DbError::Kind::Corruption);
    }
    // The copy of the good table went, too.
    EXPECT_THAT(table_files("one-cold/cf-docs"), IsEmpty());
    // Restores the file, so that the next offset is the only damage and the last publication can
    // succeed.
    std::fstream(path, std::ios::in | std::ios::out).write(good.data(), good.size());
  }
  EXPECT_TRUE(node.db->publish_part(node.docs(), "a", "cold"));
}

TEST_F(Parts, PublishingOnePartitionLeavesTheOthersAlone) {
  // With rounds of 2000-byte values this small limit soon pushes tables below level 1.
  config_.l1_base_bytes = 1000;
  config_.l0_compaction_trigger = 1;
  const Node node = open("one");
  node.put({"b1", "b2"}, LONG_VALUE);
  const std::vector<PartManifest> first = node.publish('b');
  // Around it on both sides, and enough to open deeper levels.
  for (int round = 0; round < 10; ++round) {
    // The temporary string behind c_str() lives until put() has returned, which is long enough.
    node.put({"a1", "c1", std::to_string(round).insert(0, "c").c_str()}, std::string(2000, 'v'));
    node.publish('a');
    node.compact();
  }
  EXPECT_GT(node.docs()->bottom_level(), 1U);
  // Equal manifests mean the same ids and objects: the compactions on both sides did not rewrite
  // b.
  EXPECT_EQ(node.publish('b'), first);
  node.put({"b11"});
  // b1, b2 and b11 in one table: what a node published itself is merged with later writes, unlike
  // the mounted table in the next test.
  EXPECT_EQ(node.publish('b')[0].tables.at(0).entries, 3U);
  // The merged table replaced this one, but another database may have mounted the object, so it
  // stays on the shared tier.
  EXPECT_TRUE(fs::exists(file_of(first[0].tables[0], ".klog")));
}

TEST_F(Parts, ANodeThatTakesOverPublishesWhatItMountedTogetherWithItsOwn) {
  const Node one = open("one");
  one.put({"a1", "a3", "a5", "b1"});
  const Node two = open("two");
  // Mounting advances the sequences of two beyond those of the tables. Without that the removal of
  // a3 below could count as older than the entry it has to hide.
  ASSERT_EQ(two.mount('a', one.publish('a')), true);
  two.put({"a2", "a4"});
  ASSERT_TRUE(two.db->remove(two.docs(), "a3"));
  const std::vector<PartManifest> manifests = two.publish('a');
  // The mounted table as it was, and one of two's own with a2, a4 and the removal of a3. The
  // removal must be kept, since a3 itself is still in the mounted table.
  EXPECT_EQ(manifests[0].tables.size(), 2U);

  // With a sorted bottom level, which only one of two tables that overlap may enter.
  Node three = open("three");
  three.put({"c1"});
  three.publish('c');
  ASSERT_EQ(three.mount('a', manifests), true);
  // Reopening checks that the MANIFEST alone is enough to put the overlapping tables back in their
  // places.
  three = {};
  three = open("three");
  EXPECT_EQ(three.keys(), "a1 a2 a4 a5 c1 |a1 a2 a3 a4 a5 c1 |");
  EXPECT_EQ(three.db->get(three.docs(), "a4"), "v");
  // Two tables in each of the two families.
  EXPECT_EQ(three.db->unmount_partition(three.families, partition('a')), 4U);
  EXPECT_EQ(three.keys(), "c1 |c1 |");
  EXPECT_EQ(two.keys(), "a1 a2 a4 a5 |a1 a2 a3 a4 a5 |");
}

TEST_F(Parts, MountsOnlyWhereNoFamilyHoldsAnEntry) {
  const Node one = open("one");
  one.put({"b1"});
  const std::vector<PartManifest> manifests = {one.publish('b')[0]};
  const Node two = open("two");
  // The removal of a key that never existed is an entry too, and it lies in terms, for which no
  // manifest is given. It has to prevent the mount both from memory and, after the flush, from a
  // table.
  ASSERT_TRUE(two.db->remove(two.terms(), "b9"));
  EXPECT_EQ(two.mount('b', manifests), false);
  ASSERT_TRUE(two.db->flush_column_family(two.terms()));
  EXPECT_EQ(two.mount('b', manifests), false);

  const Node three = open("three");
  // The table of docs spans a1 to c and so covers b without an entry in it, and "c" is the
  // excluded end. Neither may prevent the mount.
  three.put({"a1", "c"});
  ASSERT_TRUE(three.db->flush_column_family(three.docs()));
  EXPECT_EQ(three.mount('b', manifests), true);
}

TEST_F(Parts, RefusesManifestsThatTheTierDoesNotBearOut) {
  const Node one = open("one");
  one.put({"a1", "a2"}, LONG_VALUE);
  const std::vector<PartManifest> good = one.publish('a');
  const Node two = open("two");
  // Changes the manifest of terms only. That of docs stays good, so "||" also shows that no family
  // was mounted without the other.
  const auto refusal = [&](const auto& change, char name = 'a') {
    std::vector<PartManifest> manifests = good;
    change(manifests[1]);
    const Result<bool> mounted = two.mount(name, manifests);
    EXPECT_EQ(two.keys(), "||");
    return mounted ? "mounted" : mounted.error().to_string();
  };
  EXPECT_THAT(refusal([](auto& part) { part.tables.clear(); }), HasSubstr("empty part manifest"));
  // The puts took sequences 1 and 2 in docs and 3 and 4 in terms, hence max_seq 4 on both sides;
  // only the entries differ.
  EXPECT_THAT(refusal([](auto& part) { part.tables[0].entries = 3; }),
              HasSubstr("disagrees with the part manifest (entries 2 vs 3, max_seq 4 vs 4)"));
  // a3 still lies within partition a, so the check of the range passes and the comparison with the
  // file has to notice it.
  EXPECT_THAT(refusal([](auto& part) { part.tables[0].largest = "a3"; }), HasSubstr("disagrees"));
  EXPECT_THAT(refusal([](auto& part) { part.column_family = "x"; }), HasSubstr("is not among"));
  EXPECT_THAT(refusal([](auto&) {}, 'b'), HasSubstr("holds keys outside partition b"));
  // The table can be forged as well.
  const std::string forged = *base::read_file(file_of(good[1].tables[0], ".klog"));
  const auto set_highest_sequence = [&](uint64_t sequence) {
    char bytes[sizeof(sequence)];
    base::store_le64(bytes, sequence);
    std::fstream(file_of(good[1].tables[0], ".klog"), std::ios::in | std::ios::out)
        .seekp(static_cast<std::streamoff>(forged.size() - 24))
        .write(bytes, sizeof(bytes));
  };
  // Table and manifest now agree, so a comparison would find nothing; the limit of UINT64_MAX / 2
  // has to refuse it.
  set_highest_sequence(UINT64_MAX);
  EXPECT_THAT(refusal([](auto& part) { part.tables[0].max_seq = UINT64_MAX; }),
              HasSubstr("the highest allowed is 9223372036854775807"));
  set_highest_sequence(good[1].tables[0].max_seq);
  const std::string object = *good[1].tables[0].object;
  // The first two lead to the right file by a detour, and the third is an object of docs offered
  // to terms. Only the exact form of a name is accepted.
  for (const std::string& name : {"../cas/" + object, "cf-terms/../" + object,
                                  *good[0].tables[0].object, object + "/", object + '\0'}) {
    EXPECT_THAT(refusal([&](auto& part) { part.tables[0].object = name; }),
                HasSubstr("is no object name"));
  }
  // The value log comes first, while the key log is still whole; otherwise the check would stop at
  // the key log and never reach it.
  for (const char* ending : {".vlog", ".klog"}) {
    fs::resize_file(file_of(good[1].tables[0], ending), 70);
    EXPECT_NE(refusal([](auto&) {}), "mounted");
    // Earlier attempts have opened this file. The error appears only because open files are
    // evicted before each comparison.
    fs::remove(file_of(good[1].tables[0], ending));
    EXPECT_THAT(refusal([](auto&) {}), HasSubstr("No such file"));
  }
  EXPECT_EQ(
      two.db->attach_part_by_ref(two.docs(), good[0], "cold").error().message(),
      "attach_part_by_ref: tier cold is not declared shared (TierDef::shared) on this database");
}

TEST_F(Parts, CompactionsDoNotWaitForAnAttachmentThatReadsTheTier) {
  using korvel::objstore::S3TestServer;
  auto server = std::make_unique<S3TestServer>();
  tiers_ = {
      {.name = "cas", .prefix = "parts", .backend = s3_settings(server->config()), .shared = true}};
  const Node one = open("one");
  one.put({"a1"});
  const PartManifest manifest = one.publish('a')[0];
  const Node two = open("two");
  // Forgets the requests made so far, so that the loop below waits for one from the attachment.
  server->take_requests();
  server->fail_next({S3TestServer::Fault::Silence});
  const std::jthread attachment(
      [&] { EXPECT_FALSE(two.db->attach_part_by_ref(two.docs(), manifest, "cas")); });
  while (server->take_requests().empty()) std::this_thread::yield();
  // The attachment is stuck in its comparison with the files, and the whole key space can still be
  // locked: it takes its range only afterwards.
  EXPECT_TRUE(two.docs()->range_lock().try_lock({}));
  server.reset();  // or the request would wait for its time limit
}

// From one call on nothing reaches the disk any more, as if the process had been killed there.
TEST_F(Parts, AnEndAtAnyCallLeavesAllOrNone) {
  const Node one = open("one");
  one.put({"a1"});
  const std::vector<PartManifest> manifests = one.publish('a');
  for (const bool mounts : {true, false}) {
    const std::string before = mounts ? "||" : "a1 |a1 |";
    const std::string after = mounts ? "a1 |a1 |" : "||";
    // Each round lets one more disk call through, on a database of its own, until the operation
    // succeeds.
    for (int64_t call = 0;; ++call) {
      const std::string name = fmt::format("{}-{}", mounts, call);
      Node node = open(name);
      ASSERT_TRUE(mounts || node.mount('a', manifests));
      disk_calls::fail(call);
      const bool done = mounts
                            ? node.mount('a', manifests).has_value()
                            : node.db->unmount_partition(node.families, partition('a')).has_value();
      // Closes the node while the disk still fails, so that closing cannot complete what was cut
      // off. Only then does the disk work again for reopening.
      node = {};
      disk_calls::fail(INT64_MAX);
      const std::string found = open(name).keys();
      // An operation that reports an error may still have taken effect, if its MANIFEST had
      // reached the disk; one that reports success must have.
      ASSERT_TRUE(found == after || (!done && found == before)) << name << ": " << found;
      if (done) break;
    }
  }
}

TEST_F(Parts, AgedPartitionsMoveByTheRuleWithTheLongestPrefix) {
  using std::chrono::hours;
  config_.partition_rules = {{"1", "abc"}, {"2", "ax"}, {"3", "b"}, {"4", "c"}};
  // Partition abc falls under "ab", the longer prefix, whose tier ssd is not declared here. It
  // stays where it is and does not fall back to the rule for "a". No rule fits c.
  config_.tier_rules = {{"ab", "ssd", {}}, {"a", "cold", hours(1)}, {"b", "cas", hours(2)}};
  {
    const Node node = open("one");
    node.put({"1", "2", "3", "4"});
    node.compact();
  }
  const auto db = DbCore::open(options("one")).value();
  const ColumnFamilyRef docs = db->find_family("docs");
  const auto created = static_cast<int64_t>(*docs->partitions()[0].newest);
  const auto tiers_at = [&](std::chrono::nanoseconds age) {
    // The pass is told the time, so hours go by without waiting.
    tier_move_pass(*db, created + age.count());
    return tiers_of(*docs);
  };
  // An age of exactly one hour is not enough; one nanosecond more is.
  EXPECT_EQ(tiers_at(hours(1)), "- - - - ");
  EXPECT_EQ(tiers_at(hours(1) + std::chrono::nanoseconds(1)), "- cold - - ");
  EXPECT_EQ(tiers_at(hours(3)), "- cold cas - ");
  db->close();
}

TEST_F(Parts, AMoveThatFailsHoldsUpFewOthers) {
  config_.tier_rules = {{"a", "cold", {}}, {"b", "warm", {}}, {"c", "cold", {}}};
  {
    const Node node = open("one");
    node.put({"a1", "b1", "c1"});
    node.compact();
  }
  const auto db = DbCore::open(options("one")).value();
  const ColumnFamilyRef docs = db->find_family("docs");
  const std::string cold = dir_.file("one-cold");
  fs::remove(cold);
  // A plain file where the directory should be makes moves to cold fail for a and c, while b can
  // still go to warm.
  std::ofstream(cold) << "in the way of the directory";
  tier_move_pass(*db, INT64_MAX);
  EXPECT_EQ(tiers_of(*docs), "- warm - ");

  fs::remove(cold);
  // Now cold is usable and only a's table is damaged, so c has to get past the failure of a.
  std::fstream(docs->partition_tables("a")[0]->klog_path(), std::ios::in | std::ios::out)
      .seekp(18)
      .put('!');
  tier_move_pass(*db, INT64_MAX);
  EXPECT_EQ(tiers_of(*docs), "- warm cold ");
  db->close();
}

TEST_F(Parts, TheWorkerMovesPartitionsByItself) {
  config_.tier_rules = {{"a", "cold", {}}};
  Options eager = options("one");
  eager.tier_move_interval = std::chrono::milliseconds(1);
  const Node node = open(eager);
  node.put({"a1"});
  node.compact();
  // Nothing but the background worker can end this loop; a worker that never moved the table would
  // leave the test hanging.
  while (node.db->list_tables(node.docs()).at(0).tier != "cold") {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_EQ(node.keys(), "a1 |a1 |");
}

TEST_F(Parts, ReadsFromS3TakeFewRequests) {
  korvel::objstore::S3TestServer server;
  tiers_ = {
      {.name = "cas", .prefix = "parts", .backend = s3_settings(server.config()), .shared = true}};
  const Node one = open("one");
  for (int i = 0; i < 4000; ++i) {
    // Even keys get 500 bytes, which stay in the blocks, and odd ones 600, which go to the value
    // log. The odd keys read below therefore need a block and a value.
    one.put({fmt::format("a{:04}", i).c_str()}, std::string(i % 2 == 0 ? 500 : 600, 'v'));
  }
  const std::vector<PartManifest> manifests = one.publish('a');
  EXPECT_THAT(server.take_requests(), testing::Each(testing::StartsWith("PUT")));
  const Node two = open("two");
  ASSERT_EQ(two.mount('a', manifests), true);
  server.take_requests();
  EXPECT_EQ(two.db->get(two.docs(), "a0001"), LONG_VALUE);
  EXPECT_EQ(server.take_requests().size(), 3U);  // a block, the value log's length and a value
  EXPECT_EQ(two.db->get(two.docs(), "a2001"), LONG_VALUE);
  EXPECT_EQ(server.take_requests().size(), 2U);  // a block and a value
  // The digest was remembered from the manifest at the mount, so the export reads nothing from the
  // tier.
  EXPECT_EQ(two.db->export_part(two.docs(), "a").value().digest, manifests[0].digest);
  EXPECT_THAT(server.take_requests(), IsEmpty());
  // Each key takes 6 characters with its space, as in "a0000 ", and each family one bar: 2 *
  // 24,001 = 48,002.
  EXPECT_EQ(two.keys().size(), 2 * (4000 * 6 + 1U));
  EXPECT_LT(server.take_requests().size(), 50U);  // for 500 blocks and 4,000 values
}

}  // namespace
}  // namespace peladb
