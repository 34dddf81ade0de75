/*
 * Purges segments and looks at what stays behind, in the raw keys as well as through readers.
 * seal() stores the sample, purge_segment() removes it, and validated() or a newly opened reader
 * then tells the state of the slot. The last test purges and seals one slot again and again while
 * other threads query it.
 */
#include "storage/gc/segment_purge.h"

#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "storage/channel/impact_generation.h"
#include "storage/database/range_scan.h"
#include "storage/database/segment_markers.h"
#include "storage/format/metadata_keys.h"
#include "storage/testing/sample_segment.h"
#include "storage/testing/slot_contents.h"
#include "storage/testing/store_edits.h"
#include "storage/validate/segment_validation.h"

namespace korvel::storage::gc {
namespace {

class SegmentPurge : public SharedStorageTest {
 protected:
  SegmentRecord seal(std::string_view namespace_name = "doc") {
    return store_segment(*db_, namespace_name, cluster_, sample_.index,
                         {.vectors = indexed_sample_vectors(sample_.index)})
        .value();
  }
  std::string validated(const SegmentRecord& record) {
    return verdict(
        validate::validate_segment_record(*db_, record, validate::ValidationLevel::Full));
  }

  const SampleSegment sample_ = sample_segment(80);
};

TEST_F(SegmentPurge, LeavesNoKeyOfTheSlotAndAllOfTheOthers) {
  const SegmentRef segment = seal().segment;
  // The name "docs" starts with "doc", so a purge whose key range reached past its own slot prefix
  // could catch this neighbour.
  const SegmentRecord neighbour = seal("docs");
  const std::string prefix = keys::segment_prefix(segment);
  // record_keys() compares all that follows the channel word with the slot prefix. Here the two
  // are equal and the key goes, while the key with "longer" at its end differs and stays.
  const std::string legacy = std::string(keys::CHANNEL_FRONTIER_V1) + "any" + '\0' + prefix;
  for (const std::string& key :
       {keys::bundle_mapping_key(segment), keys::text_elided_key(segment),
        keys::channel_frontier_key(ChannelKind::Vector, segment), legacy, legacy + "longer"}) {
    ASSERT_TRUE(db_->write(db_->cf().m_meta, key, "\x01"));
  }
  open_reader(*db_, segment);  // leaves its base in the cache

  ASSERT_EQ(verdict(purge_segment(*db_, segment)), "fine");
  for (const std::string_view lane : DATA_CFS) {
    EXPECT_FALSE(scan_range(*db_, db_->data_cf(lane), keys::segment_range(segment)).valid())
        << lane;
  }
  for (auto scan = scan_range(*db_, db_->cf().m_meta, {"", "\xFF"}); scan.valid(); scan.next()) {
    EXPECT_FALSE(scan.key().ends_with(prefix)) << scan.key();
  }
  EXPECT_TRUE(db_->read(db_->cf().m_meta, legacy + "longer").value());
  EXPECT_TRUE(SegmentReader::open(*db_, segment).error().is<StorageError::SegmentNotFound>());
  EXPECT_EQ(validated(neighbour), "fine");
  EXPECT_TRUE(purge_segment(*db_, segment));
}

TEST_F(SegmentPurge, AndReadersExcludeEachOther) {
  const SegmentRecord record = seal();
  std::unique_ptr<SegmentReader> reader;
  std::thread([&] { reader = open_reader(*db_, record.segment); }).join();
  EXPECT_TRUE(is_busy(purge_segment(*db_, record.segment).error()));
  // Busy comes before anything is deleted, as delete_segment_records() needs the ReaderExclusion
  // that could not be had.
  EXPECT_EQ(validated(record), "fine");
  reader.reset();

  const SlotLock slot(db_->slots(), record.segment);
  {
    const auto purging = ReaderExclusion::acquire(slot);
    ASSERT_TRUE(purging);
    EXPECT_TRUE(
        SegmentReader::open(*db_, record.segment).error().is<StorageError::SegmentNotFound>());
    EXPECT_EQ(validated(seal("unrelated")), "fine");
  }
  // The exclusion ended with its scope and deleted nothing. The slot lock is still held, which
  // does not keep readers out.
  EXPECT_TRUE(SegmentReader::open(*db_, record.segment));
}

TEST_F(SegmentPurge, QueriesBesideItGetTheFullAnswerOrAnError) {
  const SegmentRecord record = seal();
  const std::vector<uint32_t> expected = *index::MemoryUnitReader(sample_.index).docnos("the");
  const std::vector<index::SparseTerm> terms = {{"the", 1}};
  std::atomic<uint64_t> answers = 0;
  const auto query = [&] {
    const auto reader = SegmentReader::open(*db_, record.segment);
    if (!reader) {
      EXPECT_TRUE(reader.error().is<StorageError::SegmentNotFound>()) << reader.error().message();
      return;
    }
    const SegmentReader::FieldValue shelf("shelf", "0");
    EXPECT_EQ((*reader)->docnos("the").value(), expected);
    EXPECT_EQ((*reader)->field_bitmap({&shelf, 1}).value().value().cardinality(), 12U);
    EXPECT_EQ((*reader)->document(79).value(), sample_.index.docs[79]);
    EXPECT_EQ(
        channels::load_impact_terms(**reader, *record.impact, terms).value().postings("the").size(),
        expected.size());
    ++answers;
  };
  // Declared after all that the threads use by reference, so that they are stopped and joined
  // first, also when an ASSERT_ returns early.
  std::vector<std::jthread> readers;
  for (int i = 0; i < 3; ++i) {
    readers.emplace_back([&](const std::stop_token& stop) {
      for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(1)))
        query();
    });
  }
  for (int round = 0; round < 12; ++round) {
    // Waits for one more full answer, so that each round purges a segment that queries have
    // reached since it was sealed.
    for (const uint64_t before = answers; answers == before;) std::this_thread::yield();
    Status purged;
    // Busy means that a reader is still open, so the purge is tried again. Any other error ends
    // the loop and fails below.
    while (!(purged = purge_segment(*db_, record.segment)) && is_busy(purged.error())) {
      std::this_thread::yield();
    }
    ASSERT_EQ(verdict(purged), "fine");
    ASSERT_EQ(seal(), record);
  }
}

}  // namespace
}  // namespace korvel::storage::gc
