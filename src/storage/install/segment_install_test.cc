/*
 * Brings a slot into the states that an installation can meet, installs a prepared base there and
 * checks what the store then holds. The states are made by hand: write_lanes() puts lanes without
 * a descriptor, and single keys are removed after a complete installation. materialize() then
 * takes the path that the slot calls for, and expect_installed() or expect_corrupt() judges the
 * result. Further tests run installations beside other threads, and the last one kills a process
 * in the middle of its work.
 */
#include "storage/install/segment_install.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <optional>
#include <random>
#include <thread>

#include <gtest/gtest.h>
#include <unistd.h>

#include "peladb/ingestion.h"
#include "storage/database/region_manifest.h"
#include "storage/database/segment_markers.h"
#include "storage/format/metadata_keys.h"
#include "storage/format/segment_content.h"
#include "storage/install/slot_lanes.h"
#include "storage/lanes/base_lanes.h"
#include "storage/testing/sample_segment.h"

namespace korvel::storage {
namespace {

constexpr std::string_view NAMESPACE = "docs";

class SegmentInstall : public SharedStorageTest {
 protected:
  // With `verify`, a new installation reads its lanes back, and only then are keys_written and
  // value_bytes counted for lanes that it wrote itself.
  Result<MaterializeOutcome> materialize(const PreparedBase& base) {
    return materialize_base(*db_, NAMESPACE, cluster_, base, {.verify = true});
  }

  // As an installation that stopped there would leave them.
  void write_lanes(const PreparedBase& base, std::initializer_list<BaseLane> lanes) {
    // The keys are put together as write_entries() does it. Neither the descriptor nor the records
    // in s_pass are written, so the slot does not count as installed.
    const std::string prefix = keys::segment_prefix(segment_);
    for (const BaseLane lane : lanes) {
      auto ingestion = *db_->engine().begin_ingestion(db_->data_cf(to_string(lane)));
      for (const LaneEntry entry : base.lane(lane)) {
        ASSERT_TRUE(ingestion.put(prefix + std::string(entry.key_suffix), entry.value));
      }
      ASSERT_TRUE(ingestion.finish());
    }
  }
  void expect_installed() {
    EXPECT_EQ(writer::read_base_descriptor(*db_, segment_).value(), sample_.base.descriptor);
    const auto reader = SegmentReader::open(*db_, segment_);
    ASSERT_TRUE(reader) << reader.error().message();
    EXPECT_EQ((*reader)->scan_documents().value(), sample_.index.docs);
    EXPECT_EQ((*reader)->doc_freq("pump").value(), sample_.index.postings.doc_freq("pump"));
    // The term filter is not part of the base lanes, so the comparison of lanes below would not
    // notice that it is missing.
    EXPECT_TRUE((*reader)->base().term_filter);
    for (size_t i = 0; i < BASE_LANES; ++i) {
      const auto lane =
          compare_lane(*db_, segment_, static_cast<BaseLane>(i), sample_.base.lanes[i]).value();
      EXPECT_TRUE(lane.complete) << i;
    }
  }
  // The ASSERT_ macros need a function that returns void, and they leave only this helper: the
  // calling test goes on after a failure here.
  void expect_corrupt(const Result<MaterializeOutcome>& outcome, std::string_view invariant) {
    ASSERT_FALSE(outcome);
    const auto* error = outcome.error().as<StorageError::CorruptSegment>();
    ASSERT_NE(error, nullptr) << outcome.error().message();
    EXPECT_EQ(error->invariant, invariant);
    EXPECT_EQ(error->segment, segment_.to_path_string());
  }

  // Built once and shared by all tests of the process, so it must stay constant. A test that needs
  // another base changes a copy.
  static const SampleSegment& sample() {
    static const SampleSegment segment = sample_segment(60);
    return segment;
  }

  const SampleSegment& sample_ = sample();
  // The slot follows from the descriptor of the sample, so lanes written by hand and an
  // installation of the same base meet under one prefix. Must be declared after `sample_`, which
  // it reads.
  const SegmentRef segment_{std::string(NAMESPACE), cluster_, sample_.base.descriptor.slot()};
};

TEST_F(SegmentInstall, WritesNothingTheSecondTime) {
  const auto first = materialize(sample_.base);
  ASSERT_TRUE(first) << first.error().message();
  EXPECT_EQ(first->record.segment, segment_);
  EXPECT_EQ(first->record.base_digest, sample_.base.descriptor.digest);
  EXPECT_EQ(first->record.doc_count, 60U);
  EXPECT_GT(first->keys_written, 60U);
  expect_installed();

  // What is missing from the store now would come back if anything were written.
  const std::string key = keys::document_key(segment_, 3);
  // The descriptor stays, so the second call goes to replay(), which does not look at the base
  // lanes: the document remains missing and no keys are counted.
  ASSERT_TRUE(db_->remove(db_->cf().d_doc, key));
  const auto second = materialize(sample_.base);
  ASSERT_TRUE(second);
  EXPECT_EQ(second->record, first->record);
  EXPECT_EQ(second->keys_written, 0U);
  EXPECT_EQ(db_->read(db_->cf().d_doc, key).value(), std::nullopt);
}

TEST_F(SegmentInstall, InstallsASegmentWithoutDocuments) {
  const SampleSegment empty = sample_segment(0);
  const auto outcome = materialize(empty.base);
  ASSERT_TRUE(outcome) << outcome.error().message();
  const auto reader = open_reader(*db_, outcome->record.segment);
  EXPECT_EQ(reader->doc_count(), 0U);
  EXPECT_TRUE(reader->base().identities_sorted);
  EXPECT_EQ(reader->doc_freq("pump").value(), 0U);
  // Docno 0 is already past the end here, which gives an empty result and no error.
  EXPECT_EQ(reader->document(0).value(), std::nullopt);
}

TEST_F(SegmentInstall, CompletesWhatAnEarlierOneLeftBehind) {
  using enum BaseLane;
  // Three of the six lanes, which inspect_slot() finds to be part of this very base. No manifest
  // lists the slot, so it is purged and written from the start.
  write_lanes(sample_.base, {Documents, Postings, Positions});
  // A reader that looked too early and remembers what it did not find.
  const auto terms = db_->lane_cache().open(segment_);
  // complete_installation() evicts the segment from the cache. Otherwise expect_installed() could
  // get the document frequency of "pump" from this entry.
  terms->learn("pump", {.absent = true});
  const auto repaired = materialize(sample_.base);
  ASSERT_TRUE(repaired) << repaired.error().message();
  expect_installed();

  // All lanes, but neither the derived records nor the descriptor.
  ASSERT_TRUE(db_->remove(db_->cf().m_meta, keys::base_descriptor_key(segment_)));
  ASSERT_TRUE(db_->remove(db_->cf().s_pass, keys::presence_filter_key(segment_)));
  const auto completed = materialize(sample_.base);
  ASSERT_TRUE(completed) << completed.error().message();
  // The first counts come from verify(), which read the new lanes back, and these from
  // inspect_slot(), which found them complete. Both cover the base lanes alone, so they agree
  // although no lane was written this time.
  EXPECT_EQ(completed->keys_written, repaired->keys_written);
  EXPECT_EQ(completed->value_bytes, repaired->value_bytes);
  expect_installed();
}

TEST_F(SegmentInstall, RecordsWhereTheTextsAre) {
  ASSERT_TRUE(materialize_base(*db_, NAMESPACE, cluster_, sample_.base, {.text_elided = true}));
  EXPECT_TRUE(open_reader(*db_, segment_)->text_elided());
  // Purged, and installed again with its texts.
  ASSERT_TRUE(db_->remove(db_->cf().m_meta, keys::base_descriptor_key(segment_)));
  // The temporary lock is released at the end of this statement. materialize() takes the lock of
  // the same slot itself.
  ASSERT_TRUE(purge_slot_lanes(*db_, SlotLock(db_->slots(), segment_)));
  ASSERT_TRUE(materialize(sample_.base));
  EXPECT_FALSE(open_reader(*db_, segment_)->text_elided());
  expect_installed();
}

TEST_F(SegmentInstall, StoresTheTextIndexAlsoForAReplay) {
  const TextIndex index{.frames = {{.offset = 16, .compressed_len = 9}}, .lengths = {3, 4}};
  const MaterializeOptions elided{.text_elided = true, .text_index = &index};
  // The first round installs. The second meets the descriptor and goes through replay(), which
  // writes the index since the marker is set and the stored index was removed at the end of the
  // first round.
  for (const bool is_replay : {false, true}) {
    EXPECT_EQ(materialize_base(*db_, NAMESPACE, cluster_, sample_.base, elided).value().replayed,
              is_replay);
    EXPECT_EQ(textobj::read_text_object_index(*db_, segment_).value(), index);
    ASSERT_TRUE(db_->remove(db_->cf().s_pass, keys::text_index_key(segment_)));
  }
}

// The setting was changed while the node was down.
TEST_F(SegmentInstall, ReplacesTextsOfAnInterruptedInstallation) {
  // Only the documents lane is built anew, without texts. The descriptor is kept, so this base has
  // the digest and the slot of the one with texts.
  PreparedBase elided = sample_.base;
  LaneEntries& documents = elided.lanes[static_cast<size_t>(BaseLane::Documents)];
  documents = {};
  for (uint32_t docno = 0; docno < sample_.index.docs.size(); ++docno) {
    index::StoredDocument document = sample_.index.docs[docno];
    document.text.clear();
    add_document_entry(documents, docno, document);
  }
  using enum BaseLane;
  // All six lanes are there and only the documents differ, which inspect_slot() takes for a change
  // of the setting and not for another segment. All lanes are then replaced.
  write_lanes(sample_.base, {Documents, Postings, Positions, Statistics, Structures, FieldBitmaps});
  const auto installed =
      materialize_base(*db_, NAMESPACE, cluster_, elided, {.verify = true, .text_elided = true});
  ASSERT_TRUE(installed) << installed.error().message();
  const auto reader = open_reader(*db_, segment_);
  EXPECT_TRUE(reader->text_elided());
  EXPECT_EQ(reader->scan_documents()->front().text, "");
}

TEST_F(SegmentInstall, RefusesToRepairAListedSegment) {
  // The same kind of leftovers is purged and completed in a slot that no manifest lists. Here the
  // manifest below makes it an error, as materialize() does not set `repairs_listed_slot`.
  write_lanes(sample_.base, {BaseLane::Documents});
  RegionManifest manifest;
  manifest.namespaces.push_back(
      {.name = std::string(NAMESPACE), .segments = {SegmentRecord{.segment = segment_}}});
  ASSERT_TRUE(db_->write(db_->cf().m_meta, std::string(keys::REGION_MANIFEST_V2) + "x",
                         region_manifest::encode(manifest)));
  expect_corrupt(materialize(sample_.base), "manifest-referenced slot holds an incomplete base");
}

TEST_F(SegmentInstall, NeverTouchesAnotherSegment) {
  const SampleSegment other = sample_segment(20, 9);
  // Another base with a digest that leads to the same slot.
  PreparedBase colliding = other.base;
  colliding.descriptor.digest = sample_.base.descriptor.digest;
  // Changes one bit in the last byte, say 0x10 to 0x11. The digest is another one, but the slot
  // stays the same.
  colliding.descriptor.digest.bytes.back() ^= 1;
  ASSERT_TRUE(materialize(sample_.base));
  const auto refused = materialize(colliding);
  ASSERT_FALSE(refused);
  const auto* collision = refused.error().as<StorageError::SegmentSlotCollision>();
  ASSERT_NE(collision, nullptr) << refused.error().message();
  EXPECT_EQ(collision->expected, colliding.descriptor.digest);
  EXPECT_EQ(collision->found, sample_.base.descriptor.digest);

  // Nor when nothing tells what the slot holds.
  ASSERT_TRUE(db_->remove(db_->cf().m_meta, keys::base_descriptor_key(segment_)));
  // Without a descriptor, refuse_occupant() computes the content digest from the lanes. It does
  // not name this slot, so the occupant cannot be identified and the error is not a collision.
  expect_corrupt(materialize(colliding),
                 "occupied slot is neither a v2 replay nor a self-consistent v1 segment");
  // The refusals changed nothing: the right base still finds its lanes complete, and only what
  // stands beside them is written again.
  ASSERT_TRUE(materialize(sample_.base));
  expect_installed();
}

TEST_F(SegmentInstall, RecognizesASegmentOfTheFirstFormat) {
  const auto content = segment_content_digest(sample_.index).value();
  PreparedBase old = sample_.base;
  // In the first format the content digest names the slot. With it in the descriptor the base
  // lands there, and once the descriptor is removed the slot looks like one of that format.
  old.descriptor.digest = content;
  const SegmentRef slot = install(*db_, old, NAMESPACE, cluster_);
  ASSERT_TRUE(db_->remove(db_->cf().m_meta, keys::base_descriptor_key(slot)));

  PreparedBase colliding = sample_segment(20, 9).base;
  colliding.descriptor.digest = content;
  colliding.descriptor.digest.bytes.back() ^= 1;
  const auto refused = materialize(colliding);
  ASSERT_FALSE(refused);
  const auto* collision = refused.error().as<StorageError::SegmentSlotCollision>();
  ASSERT_NE(collision, nullptr) << refused.error().message();
  EXPECT_EQ(collision->found, content);
}

// Commits become visible in order, and those of others can take long.
TEST_F(SegmentInstall, IsSeenByEveryThreadAtOnce) {
  std::atomic<bool> stop = false;
  std::vector<std::thread> writers;
  for (const char* key : {"a", "b", "c"}) {
    writers.emplace_back([this, &stop, key] {
      while (!stop) EXPECT_TRUE(db_->write(db_->cf().w_tail, key, "x"));
    });
  }
  for (int i = 0; i < 15; ++i) {
    const SegmentRef segment = install(*db_, sample_.base, "seen", i);
    // complete_installation() waits until its commits are visible. Without that, a thread started
    // right afterwards could still miss the descriptor.
    std::thread([&] {
      EXPECT_TRUE(SegmentReader::open(*db_, segment));
      EXPECT_TRUE(writer::read_base_descriptor(*db_, segment).value());
    }).join();
  }
  // Only EXPECT_ is used while the writers run. An ASSERT_ would return past the joins, and
  // destroying a joinable thread ends the process.
  stop = true;
  for (std::thread& writer : writers) writer.join();
}

// A reader that loads the segment meanwhile must not leave an older state of it in the cache.
TEST_F(SegmentInstall, LeavesNothingOutdatedInTheCache) {
  ASSERT_TRUE(materialize(sample_.base));
  std::atomic<bool> stop = false;
  std::vector<std::thread> others;
  for (const char* key : {"a", "b", "c"}) {
    others.emplace_back([this, &stop, key] {
      while (!stop) EXPECT_TRUE(db_->write(db_->cf().w_tail, key, "x"));
    });
  }
  others.emplace_back([&] {
    while (!stop) EXPECT_TRUE(SegmentReader::open(*db_, segment_));
  });
  for (int i = 0; i < 30; ++i) {
    // Without the descriptor the next materialize() does not replay but writes the filter again.
    // The lanes stay, so the segment can be opened all the while.
    EXPECT_TRUE(db_->remove(db_->cf().m_meta, keys::base_descriptor_key(segment_)));
    EXPECT_TRUE(db_->remove(db_->cf().s_pass, keys::presence_filter_key(segment_)));
    db_->evict_segment(segment_);
    // Loads the segment without its filter, a state that the installation below has to evict.
    EXPECT_FALSE(open_reader(*db_, segment_)->base().term_filter);
    EXPECT_TRUE(materialize(sample_.base));
    EXPECT_TRUE(open_reader(*db_, segment_)->base().term_filter);
  }
  stop = true;
  for (std::thread& other : others) other.join();
}

TEST_F(SegmentInstall, ConcurrentInstallationsLeaveOneCompleteSegment) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // The slot lock lets one in at a time. The first writes the segment, the others find its
    // descriptor and replay.
    threads.emplace_back([this] { EXPECT_TRUE(materialize(sample_.base)); });
  }
  for (std::thread& thread : threads) thread.join();
  expect_installed();
}

// Installs one copy after the other until its process is killed.
[[noreturn]] void install_until_killed(const std::string& directory, const PreparedBase& base) {
  // Kills after 30 to 89 ms, so that runs stop at different steps. The thread is never joined, as
  // this function does not return.
  std::thread killer([] {
    std::this_thread::sleep_for(std::chrono::milliseconds(30 + std::random_device()() % 60));
    ::kill(::getpid(), SIGKILL);
  });
  const auto db = *StorageDb::open({.directory = directory});
  for (uint64_t cluster = 0;; ++cluster) {
    // Ends with another signal than SIGKILL, so a failed installation is not taken for the
    // expected death.
    if (!materialize_base(*db, NAMESPACE, cluster, base)) std::abort();
  }
}

TEST(SegmentInstallDeathTest, AKilledInstallationIsRepairedByTheNext) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // which runs this test anew in each process
  const char* const variable = "KORVEL_TEST_INSTALL_DIRECTORY";
  const SampleSegment sample = sample_segment(60);
  std::optional<base::TempDir> directory;
  // The parent creates the directory and names it in the environment. The child, which runs this
  // test from its beginning, finds the variable set and uses the same directory.
  if (std::getenv(variable) == nullptr) ::setenv(variable, directory.emplace().path().c_str(), 1);
  const std::string path = std::getenv(variable);
  EXPECT_EXIT(install_until_killed(path, sample.base), ::testing::KilledBySignal(SIGKILL), "");
  ::unsetenv(variable);

  const auto db = *StorageDb::open({.directory = path});
  bool was_complete = true;
  // The child installed one cluster after the other, so the first without a descriptor is where it
  // stopped. If it was killed at cluster 5, rounds 0 to 4 replay, round 5 repairs what is there,
  // and the loop ends.
  for (uint64_t cluster = 0; was_complete; ++cluster) {
    const SegmentRef segment{std::string(NAMESPACE), cluster, sample.base.descriptor.slot()};
    was_complete = writer::read_base_descriptor(*db, segment).value().has_value();
    ASSERT_TRUE(materialize_base(*db, NAMESPACE, cluster, sample.base));
    const auto reader = open_reader(*db, segment);
    ASSERT_EQ(reader->scan_documents().value(), sample.index.docs);
    ASSERT_EQ(reader->docnos("the").value(), index::MemoryUnitReader(sample.index).docnos("the"));
  }
}

}  // namespace
}  // namespace korvel::storage
