// Writes that were refused or lost their answer, and are sent again with their mutation id.
#include <functional>
#include <set>

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "server/testing/two_nodes_fixture.h"

namespace korvel::server {
namespace {

using RepeatedWriteTest = TwoNodesTest;

// Each case arms one fault for the next log put, then sends the same write three times. The first
// must fail, the second tells whether the failed one was stored, and the third is a duplicate in
// every case.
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
    // NotWriter would tell the client that the write is lost, which can't be said yet.
    EXPECT_FALSE(refused.error().is<ServerError::NotWriter>());
    EXPECT_EQ(must(write_flushed(a_, {"d1", "d2"}, "m")).deduplicated, c.is_stored);
    EXPECT_TRUE(must(write_flushed(a_, {"d1", "d2"}, "m")).deduplicated);
    EXPECT_EQ(in_bucket(), (DocIds{"d1", "d2"}));
    // The next case creates the namespace anew, so no id or document may be left of this one.
    must(a_->delete_namespace("ns", true));
  }
}

// The log put succeeds, but the other node takes over before its answer arrives. The write must be
// found in that node's segments, and its id must stay known after retention has emptied them.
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
  // Once the bucket is empty no segment can prove the write any more, so it has to be found before
  // the retention takes it.
  must(a_->set_retention("ns", 0, UINT64_MAX));
  EXPECT_TRUE(a_.write("ns", {"a1"}, "m").deduplicated);
  EXPECT_THAT(in_bucket(), ::testing::IsEmpty());
}

// One write reached the bucket and one only the memory of the first node. The former is answered
// as a duplicate even by a node that is no longer the writer; the latter gets NotWriter and may go
// to the new writer.
TEST_F(RepeatedWriteTest, IsRefusedByAFormerWriterOnlyIfItIsLost) {
  a_.create("ns", CommitMode::Memory);
  must(write_flushed(a_, {"uploaded"}, "m1"));
  a_.write("ns", {"lost"}, "m2");
  let_leases_lapse();
  b_.write("ns", {"b1"});
  EXPECT_TRUE(must(write_flushed(a_, {"uploaded"}, "m1")).deduplicated);
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->write(sample_write("ns", {"lost"}, "m2"))));
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->write(sample_write("ns", {"new"}, "m3"))));
  // The new writer takes it under the same id. The first node still had its own copy, which must
  // not come back when that node writes again: "lost" is expected once.
  must(write_flushed(b_, {"lost"}, "m2"));
  let_leases_lapse();
  write_segment(a_, {"a1"});
  EXPECT_EQ(in_bucket(), (DocIds{"uploaded", "b1", "lost", "a1"}));
}

// This write was never put to the log, so confirm() passes no logged document to
// check_writer_knows(). The second tenure of the other node then doesn't matter, and the answer is
// NotWriter instead of RootRaced.
TEST_F(RepeatedWriteTest, IsRefusedAtOnceIfTheLogDoesNotShowIt) {
  a_.create("ns", CommitMode::Memory);
  a_.write("ns", {"a1"}, "m");
  let_leases_lapse();
  must(write_flushed(b_, {"b1"}));
  b_.restart();
  must(write_flushed(b_, {"b2"}));
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->write(sample_write("ns", {"a1"}, "m"))));
  must(write_flushed(b_, {"a1"}, "m"));
  let_leases_lapse();
  a_.write("ns", {"a2"});
  a_.seal_all("ns");
  EXPECT_EQ(in_bucket(), (DocIds{"b1", "b2", "a1", "a2"}));
}

// Its node's seal can still land, for the new writer has not touched the root yet.
TEST_F(RepeatedWriteTest, IsInDoubtUntilTheWriterHasTheRoot) {
  a_.create("ns", CommitMode::Memory);
  a_.write("ns", {"a1"}, "m");
  a_.restart();
  a_.write("ns", {"a2"});
  let_leases_lapse();
  // With this put failed, the new writer can't have made the root its own, which is what keeps the
  // answer at RootRaced. Its next write succeeds and turns it into NotWriter.
  store_->fail_next("put c/i/ns/ns/manifest");
  EXPECT_FALSE(b_->write(sample_write("ns", {"b1"})));
  EXPECT_TRUE(fails_as<ServerError::RootRaced>(a_->write(sample_write("ns", {"a1"}, "m"))));
  b_.write("ns", {"b1"});
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->write(sample_write("ns", {"a1"}, "m"))));
}

// The mark of the lost write must survive a run without the bucket. If it were pruned there, the
// id alone would vouch for "a1", and the repeat would pass for a duplicate of a document that is
// nowhere.
TEST_F(RepeatedWriteTest, IsNewIfLostAlsoAfterAStartWithoutTheBucket) {
  a_.create("ns", CommitMode::Memory);
  a_.write("ns", {"a1"}, "m");
  let_leases_lapse();
  write_segment(b_, {"b1", "b2"});
  a_->refresh_roots();
  // Only one start goes without the bucket; the option is put back before the second restart.
  const auto bucket = std::exchange(a_.options().bucket, std::nullopt);
  a_.restart();
  a_.options().bucket = bucket;
  a_.restart();
  let_leases_lapse();
  EXPECT_FALSE(a_.write("ns", {"a1"}, "m").deduplicated);
  a_.seal_all("ns");
  EXPECT_EQ(in_bucket(), (DocIds{"b1", "b2", "a1"}));
}

// The put arrives after the other node has begun its second tenure, so the fence that this node
// finds no longer belongs to the epoch of "late". Asking twice shows that an uncertain answer
// doesn't use up the doubt.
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
  // The seal moves next_position past the number of "late". It is then looked for in the segments,
  // is not there, and the write is known to be lost.
  b_.seal_all("ns");
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->write(sample_write("ns", {"late"}, "m"))));
  EXPECT_EQ(in_bucket(), (DocIds{"b1", "b2"}));
}

// In memory mode, with both nodes alive: another node writes and seals while this one's lease has
// lapsed, and then lets go of the name.
TEST_F(RepeatedWriteTest, IsThereOnceAndWholeAfterAnotherTenure) {
  // Against a write of two documents, 0 leaves it untouched, 1 cuts it in the middle, 2 takes
  // exactly its numbers and 3 goes beyond them. The cut is the case for drop_cut_writes(): "m2"
  // must not come back without "m1".
  for (const size_t sealed_elsewhere : {0, 1, 2, 3}) {
    for (const bool flushed : {false, true}) {
      for (const bool restarted : {false, true}) {
        SCOPED_TRACE(fmt::format("{} sealed elsewhere, flushed {}, restarted {}", sealed_elsewhere,
                                 flushed, restarted));
        a_.create("ns", CommitMode::Memory);
        a_.write("ns", {"m1", "m2"}, "m");
        let_leases_lapse();
        DocIds all = numbered_ids("b", sealed_elsewhere);
        if (!all.empty()) write_segment(b_, all);
        let_leases_lapse();
        if (restarted) a_.restart();
        // Its journal's documents come back, unless others have their numbers.
        const auto repeat = [&] {
          return flushed ? must(write_flushed(a_, {"m1", "m2"}, "m"))
                         : a_.write("ns", {"m1", "m2"}, "m");
        };
        // Only where nobody else has sealed is the first write still whole. In the other cases the
        // repeat is a new write, and from then on a duplicate, before the seal as after it.
        EXPECT_EQ(repeat().deduplicated, sealed_elsewhere == 0);
        EXPECT_TRUE(repeat().deduplicated);
        a_.seal_all("ns");
        EXPECT_TRUE(repeat().deduplicated);
        all.insert(all.end(), {"m1", "m2"});
        EXPECT_EQ(in_bucket(), all);
        must(a_->delete_namespace("ns", true));
      }
    }
  }
}

// The tenure ends while a segment of the write is on its way to the bucket. Whatever part was
// sealed by then, the repeat must end with each of the three documents there once.
TEST_F(RepeatedWriteTest, IsThereWholeIfItsTenureEndsDuringItsSeal) {
  // The threshold is below the three documents of the write, so that the write itself sets off the
  // seal.
  a_.options().seal_threshold = 2;
  a_.restart();
  a_.create("ns", CommitMode::Memory);
  store_->before_next("put c/i/segments/", [&] { let_leases_lapse(); });
  a_.write("ns", {"m1", "m2", "m3"}, "m");
  let_leases_lapse();
  write_segment(b_, {"b1"});
  let_leases_lapse();
  // Whether this is a duplicate is left open; the test asks only for what the bucket holds in the
  // end.
  a_.write("ns", {"m1", "m2", "m3"}, "m");
  a_.seal_all("ns");
  EXPECT_EQ(in_bucket(), (DocIds{"b1", "m1", "m2", "m3"}));
}

// "b1" has taken the number of "m1", so the journal's write is cut. The segment that would tell
// whose document has that number can't be read, and this must count as not sealed here: the repeat
// is new and brings both documents.
TEST_F(RepeatedWriteTest, IsThereWholeIfAnotherNodesSegmentCannotBeFetched) {
  a_.create("ns", CommitMode::Memory);
  a_.write("ns", {"m1", "m2"}, "m");
  let_leases_lapse();
  write_segment(b_, {"b1"});
  let_leases_lapse();
  store_->fail_next("range c/i/segments/");
  EXPECT_FALSE(a_.write("ns", {"m1", "m2"}, "m").deduplicated);
  a_.seal_all("ns");
  EXPECT_EQ(in_bucket(), (DocIds{"b1", "m1", "m2"}));
}

// Both doubts are open at the same time, so noting the second must not push out the first.
TEST_F(RepeatedWriteTest, IsThereOnceAlsoIfTheNextWriteFailsToo) {
  a_.create("ns", CommitMode::S3);
  for (const char* id : {"m1", "m2"}) {
    store_->lose_next_answer(PUT_WAL);
    EXPECT_FALSE(a_->write(sample_write("ns", {id}, id)));
  }
  for (const char* id : {"m1", "m2"}) EXPECT_TRUE(a_.write("ns", {id}, id).deduplicated);
  EXPECT_EQ(in_bucket(), (DocIds{"m1", "m2"}));
}

// "late" reaches the log after the other node took over. It has to be removed from there before
// this node writes again, or the repeat, which is new, would stand beside it.
TEST_F(RepeatedWriteTest, WhatCameLateIsGoneBeforeTheNextTenureBegins) {
  a_.create("ns", CommitMode::S3);
  store_->before_next(PUT_WAL, [&] {
    let_leases_lapse();
    b_.write("ns", {"b1"});
  });
  EXPECT_FALSE(a_->write(sample_write("ns", {"late"}, "m")));
  let_leases_lapse();
  // While the removal fails, the write is refused rather than let through beside the leftover.
  store_->fail_next("remove c/i/ns/ns/wal/");
  EXPECT_FALSE(a_->write(sample_write("ns", {"late"}, "m")));
  EXPECT_FALSE(a_.write("ns", {"late"}, "m").deduplicated);
  let_leases_lapse();
  // The other node takes over once more and works from what the bucket has, where a leftover would
  // show as a second "late".
  b_.write("ns", {"b2"});
  EXPECT_EQ(in_bucket(), (DocIds{"b1", "late", "b2"}));
}

// The doubt belongs to the namespace that was deleted. It must not vouch for a write to the new
// one of the same name, so the repeat is stored as new.
TEST_F(RepeatedWriteTest, IsNewInANamespaceThatAnotherNodeHasMadeAnew) {
  a_.create("ns", CommitMode::S3);
  store_->lose_next_answer(PUT_WAL);
  EXPECT_FALSE(a_->write(sample_write("ns", {"d"}, "m")));
  let_leases_lapse();
  must(b_->delete_namespace("ns", true));
  b_.create("ns", CommitMode::S3);
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->write(sample_write("ns", {"d"}, "m"))));
  let_leases_lapse();
  EXPECT_FALSE(a_.write("ns", {"d"}, "m").deduplicated);
  EXPECT_EQ(in_bucket(), DocIds{"d"});
}

// Three segments exist when the write is repeated. "older" was there before it, and "b2" was
// sealed a day later under another cluster key, so one is left to fetch.
TEST_F(RepeatedWriteTest, IsLookedForOnlyInSegmentsThatCanHoldIt) {
  b_.create("ns", CommitMode::S3);
  write_segment(b_, {"older"});
  let_leases_lapse();
  store_->before_next_answer(PUT_WAL, [&] {
    let_leases_lapse();
    write_segment(b_, {"b1"});
    clock_.advance(std::chrono::days(1));
    write_segment(b_, {"b2"});
  });
  EXPECT_FALSE(a_->write(sample_write("ns", {"d"}, "m")));
  // Empties the record of requests, so that only those of the repeat are counted.
  store_->take_requests();
  EXPECT_TRUE(a_.write("ns", {"d"}, "m").deduplicated);
  std::set<std::string> fetched;
  for (const std::string& request : store_->take_requests())
    if (request.starts_with("range c/i/segments/")) fetched.insert(request);
  EXPECT_EQ(fetched.size(), 1);
}

// After the restart the second write is known by its id but not yet in the log. The repeat is a
// duplicate, and its flush must still upload the documents, "a1" from before included.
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
