// What retention has dropped stays away, even if nothing else is left of the namespace: journals
// and logs may still hold it, beside documents that live.
#include <gtest/gtest.h>

#include "server/testing/two_nodes_fixture.h"

namespace korvel::server {
namespace {

constexpr uint64_t ALL_DAYS = UINT64_MAX;

// A write is one record. Of its six documents, "d0" to "d3" are sealed.
WriteRequest six_documents(std::string name) {
  WriteRequest request = sample_write(std::move(name), numbered_ids("d", 6));
  request.flush = true;
  return request;
}

class RetentionTest : public TwoNodesTest, public ::testing::WithParamInterface<CommitMode> {
 protected:
  RetentionTest() {
    seal_at(4);
    a_.create("ns", GetParam());
  }

  void seal_at(uint64_t documents) {
    for (TestEngine* node : {&a_, &b_}) {
      node->options().seal_threshold = documents;
      node->restart();
    }
  }
  // Returns the document's number.
  static uint64_t write(TestEngine& node, const char* id) {
    return must(write_flushed(node, {id})).versions[0].log_position;
  }
};

TEST_P(RetentionTest, WhatItDroppedComesBackToNoWriter) {
  must(a_->write(six_documents("ns")));
  must(a_->set_retention("ns", 0, ALL_DAYS));
  a_.restart();
  EXPECT_EQ(a_.exported_ids("ns"), numbered_ids("d", 2, 4));
  EXPECT_EQ(write(a_, "d6"), 7u);

  let_leases_lapse();
  EXPECT_EQ(write(b_, "d7"), 8u);
  EXPECT_EQ(b_.exported_ids("ns"), numbered_ids("d", 4, 4));
}

TEST_P(RetentionTest, AFormerWritersJournalBringsNothingBack) {
  must(a_->write(six_documents("ns")));
  let_leases_lapse();
  must(b_->set_retention("ns", 0, ALL_DAYS));
  let_leases_lapse();
  EXPECT_EQ(write(a_, "d6"), 7u);
  EXPECT_EQ(a_.exported_ids("ns"), numbered_ids("d", 3, 4));
  EXPECT_EQ(in_bucket(), numbered_ids("d", 3, 4));
}

TEST_P(RetentionTest, ASealOfExpiredDocumentsLeavesNone) {
  constexpr uint64_t TTL_MS = 5000;
  a_.options().bucket_width_ms = 1000;
  seal_at(100);
  // A new tenure seals only whole writes of this one.
  must(write_flushed(a_, numbered_ids("d", 4)));
  must(write_flushed(a_, numbered_ids("d", 2, 4)));
  must(a_->set_retention("ns", TTL_MS, 0));
  let_leases_lapse();
  seal_at(4);
  must(a_->seal("ns"));
  EXPECT_TRUE(a_.view("ns")->sealed().empty());
  a_.restart();
  EXPECT_EQ(a_.exported_ids("ns"), numbered_ids("d", 2, 4));
}

INSTANTIATE_TEST_SUITE_P(CommitModes, RetentionTest,
                         ::testing::Values(CommitMode::Memory, CommitMode::S3));

TEST(Retention, WhatItDroppedStaysAwayWithoutABucketToo) {
  TestEngine node({.seal_threshold = 4});
  node.create("ns");
  must(node->write(six_documents("ns")));
  must(node->set_retention("ns", 0, ALL_DAYS));
  node.restart();
  EXPECT_EQ(node.exported_ids("ns"), numbered_ids("d", 2, 4));
  EXPECT_EQ(node.write("ns", {"d6"}).versions[0].log_position, 7u);
}

}  // namespace
}  // namespace korvel::server
