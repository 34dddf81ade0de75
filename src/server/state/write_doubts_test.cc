// Writes that were refused or lost their answer, and are sent again with their mutation id.
#include <functional>

#include <gmock/gmock.h>

#include "server/testing/two_nodes_fixture.h"

namespace korvel::server {
namespace {

using RepeatedWriteTest = TwoNodesTest;

TEST_F(RepeatedWriteTest, IsThereOnceOnTheNodeThatFailed) {
  struct Case {
    const char* text;
    CommitMode mode;
    std::function<void()> trouble;
    bool is_stored;
  };
  const auto freeze = [&] { let_leases_lapse(); };
  const Case cases[] = {
      {"frozen before the put", CommitMode::S3, [&] { store_->before_next(PUT_WAL, freeze); },
       true},
      {"frozen after the put", CommitMode::S3, [&] { store_->before_next_answer(PUT_WAL, freeze); },
       true},
      {"frozen in a flush", CommitMode::Memory, [&] { store_->before_next(PUT_WAL, freeze); },
       true},
      {"answer lost", CommitMode::S3, [&] { store_->lose_next_answer(PUT_WAL); }, true},
      {"put failed", CommitMode::S3, [&] { store_->fail_next(PUT_WAL); }, false},
      {"flush failed", CommitMode::Memory, [&] { store_->fail_next(PUT_WAL); }, true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.text);
    a_.create("ns", c.mode);
    c.trouble();
    const Result<WriteAck> refused = write_flushed(a_, {"d1", "d2"}, "m");
    ASSERT_FALSE(refused);
    EXPECT_FALSE(refused.error().is<ServerError::NotWriter>());
    EXPECT_EQ(must(write_flushed(a_, {"d1", "d2"}, "m")).deduplicated, c.is_stored);
    EXPECT_TRUE(must(write_flushed(a_, {"d1", "d2"}, "m")).deduplicated);
    EXPECT_EQ(in_bucket(), (DocIds{"d1", "d2"}));
    must(a_->delete_namespace("ns", true));
  }
}

TEST_F(RepeatedWriteTest, IsFoundAfterASealAndARetentionElsewhere) {
  a_.create("ns", CommitMode::S3);
  store_->before_next_answer(PUT_WAL, [&] {
    let_leases_lapse();
    write_segment(b_, {"b1"});
  });
  EXPECT_TRUE(fails_as<ServerError::RootRaced>(a_->write(sample_write("ns", {"a1"}, "m"))));
  // The segment that proves it can't be fetched at first.
  store_->fail_next("range c/i/segments/");
  EXPECT_TRUE(fails_as<ServerError::RootRaced>(a_->write(sample_write("ns", {"a1"}, "m"))));
  clock_.advance(std::chrono::minutes(1));
  must(a_->set_retention("ns", 0, UINT64_MAX));
  EXPECT_TRUE(a_.write("ns", {"a1"}, "m").deduplicated);
  EXPECT_THAT(in_bucket(), ::testing::IsEmpty());
}

TEST_F(RepeatedWriteTest, IsRefusedByAFormerWriterOnlyIfItIsLost) {
  a_.create("ns", CommitMode::Memory);
  must(write_flushed(a_, {"uploaded"}, "m1"));
  a_.write("ns", {"lost"}, "m2");
  let_leases_lapse();
  b_.write("ns", {"b1"});
  EXPECT_TRUE(must(write_flushed(a_, {"uploaded"}, "m1")).deduplicated);
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->write(sample_write("ns", {"lost"}, "m2"))));
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->write(sample_write("ns", {"new"}, "m3"))));
  must(write_flushed(b_, {"lost"}, "m2"));
  let_leases_lapse();
  write_segment(a_, {"a1"});
  EXPECT_EQ(in_bucket(), (DocIds{"uploaded", "b1", "lost", "a1"}));
}

TEST_F(RepeatedWriteTest, IsInDoubtUntilTheWriterSealsIfThatMayHaveMissedIt) {
  a_.create("ns", CommitMode::S3);
  store_->before_next(PUT_WAL, [&] {
    let_leases_lapse();
    b_.write("ns", {"b1"});
    b_.restart();
    b_.write("ns", {"b2"});
  });
  // The log has it, but the writer doesn't know.
  for (int attempt = 0; attempt < 2; ++attempt)
    EXPECT_TRUE(fails_as<ServerError::RootRaced>(a_->write(sample_write("ns", {"late"}, "m"))));
  b_.seal_all("ns");
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->write(sample_write("ns", {"late"}, "m"))));
  EXPECT_EQ(in_bucket(), (DocIds{"b1", "b2"}));
}

TEST_F(RepeatedWriteTest, UploadsWhatOnlyTheJournalOfAnEarlierTenureHas) {
  a_.options().seal_threshold = 2;
  a_.restart();
  a_.create("ns", CommitMode::Memory);
  a_.write("ns", {"a1"});
  a_.write("ns", {"a2", "a3"}, "m");
  a_.restart();
  EXPECT_TRUE(must(write_flushed(a_, {"a2", "a3"}, "m")).deduplicated);
  EXPECT_EQ(in_bucket(), (DocIds{"a1", "a2", "a3"}));
}

}  // namespace
}  // namespace korvel::server
