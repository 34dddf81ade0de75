/*
 * Tests the form of quarantine records and whole collection passes over a real store in a
 * temporary directory. The pass tests seal segments, choose which of them the manifest lists, move
 * a manual clock past the 60 s of grace, and compare the report with what the store still holds. A
 * segment takes two passes to disappear, so most tests call pass() once merely to write the
 * records.
 */
#include "storage/gc/local_gc.h"

#include <thread>

#include <gtest/gtest.h>

#include "base/hex.h"
#include "base/testing/manual_clock.h"
#include "storage/channel/impact_generation.h"
#include "storage/channel/vector_generation.h"
#include "storage/database/region_manifest.h"
#include "storage/format/metadata_keys.h"
#include "storage/testing/sample_segment.h"
#include "storage/testing/slot_contents.h"
#include "storage/testing/store_edits.h"

namespace korvel::storage::gc {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using Candidates = std::vector<LocalQuarantineCandidate>;
using Failures = std::vector<LocalGcReport::Failure>;

// Pins the stored bytes, since records written by one pass must be readable by later ones.
TEST(QuarantineRecord, IsDecodedExactly) {
  const LocalQuarantineCandidate generation{{"docs", 7, 42}, base::ContentDigest()};
  const std::string slot = quarantine_key({generation.slot});
  // The suffix keeps the zero bytes, at which a plain literal would end. The last eight bytes are
  // the big-endian time: 1 * 256 + 2 = 258.
  const std::string value = "\1\0\0\0\0\0\0\1\2"s;
  EXPECT_EQ(slot, "gc_quarantine/v1/\0"s + keys::segment_prefix(generation.slot));
  const auto record = decode_quarantine_record(quarantine_key(generation), value).value();
  EXPECT_EQ(record.candidate, generation);
  EXPECT_EQ(record.first_seen_ms, 258U);
  EXPECT_EQ(generation.to_string(), "channel generation " + std::string(64, '0') + " of docs/7/42");

  // Key, value and the end of the expected error. Each row but the first three spoils a valid key
  // or value by a single byte.
  for (const auto& [key, bytes, reason] : std::vector<std::array<std::string, 3>>{
           {"gc", value, "key outside the quarantine prefix"},
           {"gc_quarantine/v1/", value, "empty key"},
           {"gc_quarantine/v1/\2", value, "unknown candidate kind tag"},
           {slot.substr(0, slot.size() - 1), value, "key too short for cluster_key ‖ segment"},
           {slot + 'x', value, "trailing bytes after the slot ref"},
           {quarantine_key(generation) + 'x', value, "generation digest is not 32 bytes"},
           {slot, value + 'x', "malformed record value"}}) {
    EXPECT_TRUE(verdict(decode_quarantine_record(key, bytes)).ends_with(reason)) << reason;
  }
}

class LocalGc : public ::testing::Test {
 protected:
  // Stores a segment with both channels but lists it nowhere, so it is a leftover until list()
  // names it.
  SegmentRecord seal(uint64_t cluster_key) {
    const index::IndexSegment index = sample_segment(10 + cluster_key).index;
    return store_segment(*db_, "docs", cluster_key, index,
                         {.vectors = indexed_sample_vectors(index)})
        .value();
  }
  // Overwrites the manifest of region 1, so each call must give the full list and whatever it
  // omits becomes unlisted.
  void list(std::vector<SegmentRecord> records) {
    const RegionManifest manifest{.namespaces = {{.name = "docs", .segments = std::move(records)}}};
    ASSERT_TRUE(
        db_->write(db_->cf().m_meta, keys::manifest_key(1), region_manifest::encode(manifest)));
  }
  LocalGcReport pass(bool report_only = false, std::span<const SegmentRef> also_live = {}) {
    return run_local_gc(*db_, {.grace = 60s, .report_only = report_only}, also_live, clock_)
        .value();
  }
  bool holds(const SegmentRecord& record) {
    return SegmentReader::open(*db_, record.segment).has_value();
  }

  // Declared before the store, so that it is destroyed after it.
  const base::TempDir directory_;
  const std::shared_ptr<StorageDb> db_ = open_storage(directory_);
  base::ManualClock clock_;
};

// Four fates: `live` is listed throughout, `orphan` never, `late` only after its quarantine, and
// `spared` is named by `also_live` alone.
TEST_F(LocalGc, SweepsOnlyWhatStayedUnlistedForTheGracePeriod) {
  const SegmentRecord live = seal(1), orphan = seal(2), late = seal(3), spared = seal(4);
  const std::span also_live(&spared.segment, 1);
  list({live});
  const Candidates orphans = {{orphan.segment}, {late.segment}};
  // A pass that only reports writes no record, which is why the next one still quarantines both.
  EXPECT_EQ(pass(true, also_live).candidates, orphans);
  EXPECT_EQ(pass(false, also_live).quarantined, 2U);

  list({live, late});
  clock_.advance(59s);
  LocalGcReport report = pass(false, also_live);
  // `late` counts here too, although it is listed by now: the grace is checked before liveness.
  EXPECT_EQ(report.in_grace, 2U);
  EXPECT_EQ(report.quarantined, 0U);

  // The age is now exactly 60 s, which is no longer within the grace.
  clock_.advance(1s);
  EXPECT_EQ(pass(true, also_live).expired, Candidates{orphans[0]});
  EXPECT_TRUE(holds(orphan));
  report = pass(false, also_live);
  EXPECT_EQ(report.swept, Candidates{orphans[0]});
  EXPECT_EQ(report.rescued, Candidates{orphans[1]});
  EXPECT_EQ(report.candidates, Candidates());
  EXPECT_FALSE(holds(orphan));
  EXPECT_TRUE(holds(live) && holds(late) && holds(spared));
  // The rescue removed the record of `late`, so there is nothing left to rescue.
  EXPECT_EQ(pass(false, also_live).rescued, Candidates());
}

// The manifest keeps the slot but names neither generation. The frontier written below makes the
// impact generation active, so only the vector generation is garbage.
TEST_F(LocalGc, SweepsTheUnnamedGenerationsOfALiveSlot) {
  const SegmentRecord whole = seal(1);
  SegmentRecord listed = whole;
  listed.impact = listed.vector = std::nullopt;
  list({listed});
  ASSERT_TRUE(
      db_->write(db_->cf().m_meta, keys::channel_frontier_key(ChannelKind::Impact, whole.segment),
                 "\2\0"s + std::string(whole.impact->digest.view()) + std::string(16, '\0')));
  pass();
  clock_.advance(60s);
  EXPECT_EQ(pass().swept, (Candidates{{whole.segment, whole.vector->digest}}));
  EXPECT_FALSE(channels::verify_vector_generation(*db_, whole.segment, *whole.vector));
  EXPECT_TRUE(channels::verify_impact_generation(*db_, whole.segment, *whole.impact));
  EXPECT_EQ(pass().candidates, Candidates());
}

// Nothing is listed, so the slot is garbage throughout. Sealing it again deletes its record, and
// the pass must write a new one instead of sweeping by the old time.
TEST_F(LocalGc, ASlotThatIsInstalledAgainBeginsItsGraceAnew) {
  const SegmentRecord record = seal(1);
  pass();
  clock_.advance(60s);
  seal(1);
  EXPECT_EQ(pass().quarantined, 1U);
  EXPECT_TRUE(holds(record));
}

// The pass has read the manifests and the records, and waits for the lock of the second slot.
TEST_F(LocalGc, LooksAgainUnderTheSlotsLock) {
  const SegmentRecord first = seal(1), installed = seal(2), listed = seal(3);
  pass();
  clock_.advance(60s);
  LocalGcReport report;
  {
    // Declared before the lock, so that on leaving the block the lock is released first and the
    // thread joined after. The other way round, the join would wait for a pass that waits for the
    // lock.
    std::jthread collector;
    const SlotLock slot(db_->slots(), installed.segment);
    collector = std::jthread([&] { report = pass(); });
    while (is_quarantined(*db_, {first.segment}).value()) std::this_thread::yield();
    // By now the first slot is swept and the pass can't get beyond the second. Beginning an
    // installation takes away that slot's record, and the manifest lists the third slot.
    EXPECT_TRUE(begin_installation(*db_, slot, installed.base_digest));
    list({listed});
    db_->await_visible_commits();
  }
  // `installed` is spared because its record is gone, `listed` because the manifests are read
  // again.
  EXPECT_EQ(report.rescued, (Candidates{{installed.segment}, {listed.segment}}));
  EXPECT_TRUE(holds(installed) && holds(listed));
}

TEST_F(LocalGc, ReportsWhatItCannotActOnAndTriesAgain) {
  const SegmentRecord record = seal(1);
  // A slot that exists only as a bundle mapping, without data in any lane.
  const SegmentRef mapped{"docs", 2, 2};
  ASSERT_TRUE(db_->write(db_->cf().m_meta, keys::bundle_mapping_key(mapped), ""));
  pass();
  clock_.advance(60s);
  {
    const auto reader = open_reader(*db_, record.segment);
    const ScopedEdits strays(*db_, {{"d_doc", "a", ""}, {"m_meta", "cas_bundle/v2/", ""}});
    const LocalGcReport report = pass();
    EXPECT_EQ(report.swept, Candidates{{mapped}});
    ASSERT_EQ(report.could_not_act.size(), 3U);
    // Comes first because candidates are settled before the inventory meets the stray keys. The
    // open reader is what keeps this slot from being purged.
    EXPECT_EQ(report.could_not_act[0].artifact, "segment slot " + record.segment.to_path_string());
    EXPECT_EQ(
        Failures(report.could_not_act.begin() + 1, report.could_not_act.end()),
        (Failures{{"d_doc key 61", "undecodable key"},
                  {"cas_bundle/v2 key " + base::hex_string("cas_bundle/v2/"), "undecodable key"}}));
  }
  // First a manifest with an unreadable value, then a key that is one byte too long. The default
  // grace of 0 would let the pass sweep the record at once, so that it is still held shows that
  // the pass stopped before.
  for (const std::string& key : {keys::manifest_key(1), keys::manifest_key(1) + 'x'}) {
    const ScopedEdits unreadable(*db_, {{"m_meta", key, "no manifest"}});
    EXPECT_FALSE(run_local_gc(*db_, {}, {}, clock_));
    EXPECT_TRUE(holds(record));
  }
  // With the reader closed, the candidate that failed before is swept without a new grace.
  EXPECT_EQ(pass().swept, Candidates{{record.segment}});
}

}  // namespace
}  // namespace korvel::storage::gc
