/*
 * Seals one sample of 50 documents again and again and checks what a further seal adds, leaves
 * alone or repairs. The same content goes to the same slot, so the steps within a test build on
 * each other and their order matters.
 */
#include "storage/seal/segment_seal.h"

#include <gtest/gtest.h>

#include "storage/channel/vector_generation.h"
#include "storage/testing/sample_segment.h"
#include "storage/testing/slot_contents.h"
#include "storage/testing/store_edits.h"

namespace korvel::storage {
namespace {

class SegmentSeal : public SharedStorageTest {
 protected:
  Result<SegmentRecord> seal(SegmentChannels channels) {
    return store_segment(*db_, "docs", cluster_, sample_.index, std::move(channels));
  }
  SegmentVectors vectors(uint64_t ivf_min_vectors) const {
    SegmentVectors sample = indexed_sample_vectors(sample_.index);
    sample.ivf_min_vectors = ivf_min_vectors;
    return sample;
  }

  const SampleSegment sample_ = sample_segment(50);
};

TEST_F(SegmentSeal, IndexesVectorsFromTheMinimumOnSeededByTheBase) {
  const SegmentRecord bare = seal({.impacts = false}).value();
  EXPECT_FALSE(bare.impact || bare.vector);

  // These find the base in its slot, and add what it lacks.
  const SegmentRecord exact = seal({.vectors = vectors(51)}).value();
  EXPECT_TRUE(exact.impact);
  EXPECT_FALSE(channels::load_vector_generation(*db_, exact.segment, *exact.vector).value().index);

  const SegmentRecord indexed = seal({.vectors = vectors(50)}).value();
  const auto loaded = channels::load_vector_generation(*db_, indexed.segment, *indexed.vector);
  EXPECT_EQ(loaded.value().index.value().model().leaf_count(), 8U);
  EXPECT_EQ(loaded->index->model().seed, base::load_le64(indexed.base_digest.view().data()));
  // Starts from the record with the exact vectors: finishing it with the lower minimum must give
  // the very record that sealing gave.
  EXPECT_EQ(finish_stored_segment(*db_, exact, vectors(50)).value(), indexed);
}

TEST_F(SegmentSeal, WritesNothingTheSecondTime) {
  const SegmentRecord first = seal({.vectors = indexed_sample_vectors(sample_.index)}).value();
  const uint64_t bytes = db_->disk_usage().table_bytes;
  EXPECT_EQ(seal({.vectors = indexed_sample_vectors(sample_.index)}).value(), first);
  // The tables may shrink in between, but a second seal must not make them grow.
  EXPECT_LE(db_->disk_usage().table_bytes, bytes);
}

TEST_F(SegmentSeal, ADamagedLeftoverFailsOneAttemptOnly) {
  const SegmentRecord record = seal({}).value();
  // Takes away the last of the 50 documents, numbered from 0.
  ASSERT_TRUE(db_->remove(db_->cf().d_doc, keys::document_key(record.segment, 49)));
  // This seal finds the base in its slot and doesn't write the document again, so the validation
  // fails and purges the slot. The next one starts from an empty slot and succeeds.
  EXPECT_EQ(verdict(seal({})), "d_doc: document count differs from the summary");
  EXPECT_EQ(seal({}).value(), record);
}

}  // namespace
}  // namespace korvel::storage
