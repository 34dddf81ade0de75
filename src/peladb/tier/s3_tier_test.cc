/*
 * Runs the S3 tier against a test server that records requests and can be told to fail the next
 * ones. Faults are used up in order, one per request, so a test can tell from what is left whether
 * a request was repeated. One test uses a real service instead and is skipped if none is
 * configured.
 */
#include "peladb/tier/s3_tier.h"

#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "objstore/testing/s3_test_server.h"
#include "peladb/testing/s3_settings.h"
#include "peladb/testing/tier_cases.h"

namespace peladb {
namespace {

using korvel::objstore::S3TestServer;
using testing::ElementsAre;
using tier_cases::read;
using tier_cases::write;
using Fault = S3TestServer::Fault;

class S3Tier : public testing::Test {
 protected:
  S3TestServer server_;
  // Built from the server's settings, so the server must be declared first; it is also destroyed
  // last.
  std::shared_ptr<TierStorage> tier_ = open_s3_storage(s3_settings(server_.config())).value();
};

TEST_F(S3Tier, PassesTheTierCasesOverOneConnection) {
  tier_cases::check_all(*tier_, "/parts");
  EXPECT_EQ(server_.connections_accepted(), 1U);
  EXPECT_EQ(tier_->debug_string(), "S3Storage { bucket: \"bucket\", .. }");
}

TEST(S3TierOfARealService, PassesTheTierCases) {
  const auto config = korvel::objstore::S3Config::from_env();
  if (!config) GTEST_SKIP() << "KORVEL_S3_ENDPOINT is not set";
  // The random suffix below keeps runs that share a bucket out of each other's keys.
  const std::string root = config->root ? *config->root + "/" : "";
  tier_cases::check_all(*open_s3_storage(s3_settings(*config)).value(),
                        fmt::format("{}tier-test-{}", root, std::random_device()()));
}

TEST_F(S3Tier, AsksOnlyForWhatItNeeds) {
  // The writer is dropped without sync(), so no PUT for it appears in the recorded requests.
  ASSERT_TRUE(tier_->create("/dropped").value()->write_all("never synced"));
  ASSERT_TRUE(write(*tier_, "/a", "bytes"));
  const auto reader = tier_->open("a").value();
  EXPECT_EQ(reader->len(), 5U);
  EXPECT_EQ(reader->len(), 5U);
  EXPECT_TRUE(reader->read_exact_at({}, 0));
  // "/" leaves an empty key, which is refused before any request. The second length and the empty
  // read send nothing either, which leaves one PUT and one HEAD.
  EXPECT_FALSE(tier_->remove("/"));
  EXPECT_THAT(server_.take_requests(), ElementsAre("PUT /bucket/a", "HEAD /bucket/a"));
}

TEST_F(S3Tier, ListsOneLevel) {
  // Under "d/" only "a", "c" and "f" are direct objects. "d/" is the prefix itself, "d/b/1" and
  // "d/e/1" lie deeper, and "dd/a" merely starts with the same letter.
  for (const char* key : {"top", "d/", "d/a", "d/b/1", "d/b/2", "d/c", "d/e/1", "d/f", "dd/a"}) {
    ASSERT_TRUE(write(*tier_, key, ""));
  }
  EXPECT_THAT(tier_->list("/d").value(), ElementsAre("a", "c", "f"));
  EXPECT_THAT(tier_->list("").value(), ElementsAre("top"));
}

TEST_F(S3Tier, ReadsTheRightBytesOrSaysWhyNot) {
  ASSERT_TRUE(write(*tier_, "a", "0123456789"));
  const auto at = [&](const char* key, uint64_t offset, std::initializer_list<Fault> faults) {
    server_.fail_next(faults);
    std::string bytes(3, '\0');
    const Status filled = tier_->open(key).value()->read_exact_at(bytes, offset);
    return filled ? bytes : filled.error().message();
  };
  // The server sends all ten bytes. Dropping 4 leaves "456789", of which the first three fill the
  // buffer; in the next case dropping 8 leaves only "89".
  EXPECT_EQ(at("a", 4, {Fault::NoRanges}), "456");
  EXPECT_EQ(at("a", 8, {Fault::NoRanges}), "s3 get_range: short read on a: wanted 3 got 2");
  EXPECT_EQ(at("a", 10, {}), "s3 get_range: status 416 for a");
  EXPECT_EQ(at("b", 0, {}), "s3 get_range: status 404 for b");
  // A single fault is queued, so a second attempt would have succeeded. The error shows that an
  // answered 503 is not repeated.
  EXPECT_EQ(at("a", 0, {Fault::Unavailable}), "s3 get_range: status 503 for a");
  EXPECT_EQ(read(*tier_, "b").error().message(), "s3 head: status 404 for b");

  server_.fail_next({Fault::WebPage});  // its head tells no length
  const auto reader = tier_->open("a").value();
  EXPECT_EQ(reader->len().error().message(), "s3 head: no length for a");
  // The failed call stored no length, so this one asks again and gets the right answer.
  EXPECT_EQ(reader->len(), 10U);
}

// On a fresh connection each: one that was kept is tried again without counting.
TEST_F(S3Tier, TriesFourTimesWhileNoAnswerComes) {
  constexpr Fault LOST = Fault::LostAnswer;
  server_.fail_next({LOST, LOST, LOST, LOST});
  EXPECT_THAT(write(*tier_, "a", "").error().message(), testing::StartsWith("s3 put: "));
  // Three lost answers leave the fourth attempt to succeed. With the four failed attempts before,
  // that makes 8 requests.
  server_.fail_next({LOST, LOST, LOST});
  EXPECT_TRUE(write(*tier_, "a", ""));
  EXPECT_EQ(server_.take_requests().size(), 8U);
}

TEST_F(S3Tier, KeepsTheSourceUnlessItWasCopied) {
  ASSERT_TRUE(write(*tier_, "a", "bytes"));
  // The first copy fails inside a 200 answer and the second with a 503. Had either gone on to
  // remove "a", the third rename would have nothing to copy.
  server_.fail_next({Fault::LateError, Fault::Unavailable});
  EXPECT_EQ(tier_->rename("a", "b").error().message(),
            "s3 copy: the service answered 200 but did not copy: InternalError: told & tested");
  EXPECT_EQ(tier_->rename("/a", "b").error().message(), "s3 copy: status 503 for /a -> b");
  ASSERT_TRUE(tier_->rename("a", "b"));
  EXPECT_THAT(tier_->list("").value(), ElementsAre("b"));
}

}  // namespace
}  // namespace peladb
