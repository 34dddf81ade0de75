/*
 * Checks that a segment whose vectors are gone fails the query instead of passing for one without
 * hits, and that it recovers once they are back.
 */
#include "server/query/channel_legs.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "server/testing/unit_fixture.h"
#include "storage/testing/sample_segment.h"

namespace korvel::server {
namespace {

class ChannelLegsTest : public storage::SharedStorageTest {};

TEST_F(ChannelLegsTest, LostVectorsFailTheQueryUntilTheyAreBack) {
  std::vector documents = {test_document(1, "d1", "pump")};
  documents[0].vector = {0, 1};
  UnitFixture units(*db_);
  const storage::SegmentRecord& record = units.add_segment(documents);
  const std::string key = storage::keys::generation_head_key(record.segment, record.vector->digest);
  const std::string summary = db_->read(db_->cf().v_vec, key).value().value();
  const QueryParams params{.vector = {0, 1}};

  // Only the stored summary goes; the segment's record still names the generation.
  ASSERT_TRUE(db_->remove(db_->cf().v_vec, key));
  const auto outcome = units.run(params);
  ASSERT_FALSE(outcome);
  EXPECT_THAT(outcome.error().message(), ::testing::HasSubstr("vectors are absent"));

  // The same fixture is asked again, so a failure that had stayed in a cache would show here.
  ASSERT_TRUE(db_->write(db_->cf().v_vec, key, summary));
  EXPECT_EQ(units.run(params).value().hits.size(), 1U);
}

}  // namespace
}  // namespace korvel::server
