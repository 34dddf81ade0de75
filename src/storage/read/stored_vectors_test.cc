/*
 * Writes summaries and records straight into v_vec of a fresh database and reads them back through
 * both loaders. The first test is about order and absence. The second damages one segment step by
 * step, each step mending the last fault to reach the next check, so its steps can't be reordered.
 */
#include "storage/read/stored_vectors.h"

#include <limits>

#include <gtest/gtest.h>

#include "base/hash.h"
#include "base/testing/temp_dir.h"

namespace korvel::storage {
namespace {

class StoredVectors : public ::testing::Test {
 protected:
  // Nothing compares the count with the records here, so the two can be made to disagree. The
  // default dimension fits the two floats that write_record stores.
  void write_summary(uint32_t records, uint32_t dimension = 2) {
    std::string value;
    put_vector_summary(value, {.dimension = dimension, .record_count = records});
    ASSERT_TRUE(db_->write(db_->cf().v_vec, keys::head_key(segment_), value));
  }
  void write_record(uint32_t slot, const vector::VectorKey& key, float x = 1) {
    std::string value;
    put_vector_record(value, key, std::vector<float>{x, 2});
    ASSERT_TRUE(db_->write(db_->cf().v_vec, keys::id_key(segment_, slot), value));
  }
  // Empty when the load succeeds, which includes a segment without vectors.
  std::string load_error() {
    const auto loaded = load_vector_segment(*db_, segment_);
    return loaded ? "" : loaded.error().message();
  }

  // Declared before the database, so that it is destroyed after it.
  const base::TempDir directory_;
  const std::shared_ptr<StorageDb> db_ = *StorageDb::open({.directory = directory_.path()});
  const SegmentRef segment_{"docs", 3, 4};
};

TEST_F(StoredVectors, AreLoadedInTheOrderOfTheirKeys) {
  EXPECT_FALSE(load_vector_segment(*db_, segment_).value());
  write_summary(3);
  // Keys descend as slots ascend, so the index turns them round: the values 10, 11, 12 come out as
  // 12, 11, 10. A key without its second part sorts before the same key with one.
  write_record(0, {{2, 0}, std::nullopt}, 10);
  write_record(1, {{1, 0}, 5}, 11);
  write_record(2, {{1, 0}, std::nullopt}, 12);
  const auto index = load_vector_segment(*db_, segment_).value();
  ASSERT_TRUE(index);
  ASSERT_EQ(index->records().size(), 3u);
  EXPECT_EQ(index->records().key(1), (vector::VectorKey{{1, 0}, 5}));
  EXPECT_EQ(index->records().values(0)[0], 12);
  EXPECT_EQ(index->records().values(2)[0], 10);

  EXPECT_EQ(load_probed_record(*db_, segment_, std::nullopt, 1, 2)->values[0], 11);
  EXPECT_EQ(load_probed_record(*db_, segment_, std::nullopt, 3, 2).error().message(),
            "corrupt segment docs/3/4 (v_vec): probed record slot is absent");
  // A generation has a head key of its own, so the vectors directly under the segment are not
  // taken for it.
  EXPECT_FALSE(load_vector_segment(*db_, segment_, base::blake3("generation")).value());
}

TEST_F(StoredVectors, MustBeCompleteAndFinite) {
  const std::string damaged = "corrupt segment docs/3/4 (v_vec): ";
  write_summary(3);
  write_record(0, {});
  write_record(1, {});
  EXPECT_EQ(load_error(), damaged + "record count differs from the summary");
  write_record(3, {});
  EXPECT_EQ(load_error(), damaged + "record slot beyond the summary count");
  // Slot 3 is now within the count, but it is the third record, where slot 2 is due.
  write_summary(4);
  EXPECT_EQ(load_error(), damaged + "record slots are not the gapless 0..count sequence");
  write_record(2, {}, std::numeric_limits<float>::quiet_NaN());
  EXPECT_EQ(load_error(), damaged + "record contains a non-finite float");
  EXPECT_EQ(load_probed_record(*db_, segment_, std::nullopt, 2, 2).error().message(),
            damaged + "record contains a non-finite float");
  write_record(2, {});
  EXPECT_EQ(load_error(), "");

  // Without records the dimension still counts.
  ASSERT_TRUE(db_->remove(db_->cf().v_vec, keys::id_key(segment_, 0)));
  for (uint32_t slot = 0; slot < 4; ++slot)
    ASSERT_TRUE(db_->remove(db_->cf().v_vec, keys::id_key(segment_, slot)));
  write_summary(0, 0);
  EXPECT_EQ(load_error(), "corrupt vector segment: vector dimension must be non-zero");
}

}  // namespace
}  // namespace korvel::storage
