/*
 * Tests the life of a claim on one fixed job key: creation, renewal, expiry, theft and removal.
 * The clock is moved by hand to either side of the expiry, and hooks on the store's requests let
 * one claimant overtake another at a chosen step.
 */
#include "server/bucket/job_claim.h"

#include <gmock/gmock.h>

#include "base/hash.h"
#include "server/testing/bucket_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;

const std::string KEY = "c/i/jobs/merge/k";

class JobClaimTest : public BucketTest {
 protected:
  std::unique_ptr<JobClaim> claim(const std::string& holder) {
    return must(JobClaim::claim_job(bucket_, clock_, holder, "merge", "k"));
  }
};

TEST(ClaimKey, NamesTheInputsInOrder) {
  // The inputs are deliberately not sorted, and the s suffix keeps the zero bytes inside the
  // expected text.
  const storage::SegmentRef inputs[] = {{"a", 1, 9}, {"a", 1, 7}};
  EXPECT_EQ(claim_key(inputs), base::blake3("a/1/9\0a/1/7\0"s).to_hex());
}

TEST_F(JobClaimTest, KeepsOthersAwayWhileItIsRenewed) {
  std::unique_ptr<JobClaim> first = claim("a");
  EXPECT_EQ(must(store_->get(KEY)), "v=1\nholder=a\nexpires_at_ms=1700000060000\n");
  clock_.advance(20s);
  must(first->renew_claim());
  // Renewed at 20 s, the claim expires at 80 s, which is exactly now. That is not yet past, so "b"
  // gets nothing.
  clock_.advance(60s);
  EXPECT_EQ(claim("b"), nullptr);
  must(first->keep_alive());
  first.reset();
  EXPECT_FALSE(store_->get(KEY));
}

TEST_F(JobClaimTest, AnExpiredClaimGoesToOneThief) {
  std::unique_ptr<JobClaim> stalled = claim("a");
  clock_.advance(60'001ms);
  std::unique_ptr<JobClaim> thief;
  // The put hook is set only during the read of "c", or it would fire at the first put, the
  // attempt to create. So "b" steals between the read and the replacement by "c", whose version is
  // then out of date.
  store_->before_next("get " + KEY,
                      [&] { store_->before_next("put " + KEY, [&] { thief = claim("b"); }); });
  EXPECT_EQ(claim("c"), nullptr);
  ASSERT_NE(thief, nullptr);

  EXPECT_THAT(failure_of(stalled->renew_claim()), ::testing::HasSubstr("job claim lost"));
  EXPECT_TRUE(stalled->lost());
  // The stalled claim must leave the thief's object in place when it goes, or the renewal below
  // would fail.
  stalled.reset();
  must(thief->renew_claim());
}

TEST_F(JobClaimTest, OnlyAClaimWithAnExpiryIsStolen) {
  // An expiry of 5 is long past, so only the parsing decides. A carriage return is dropped before
  // a line feed but not at the end of the text, and one invalid byte spoils the whole body.
  const std::pair<std::string, bool> cases[] = {
      {"expires_at_ms=+5", true},   {"v=1\r\nexpires_at_ms=x\r\nexpires_at_ms=5\r\n", true},
      {"expires_at_ms=5\r", false}, {"expires_at_ms=-5\n", false},
      {"expires_at_ms\n", false},   {"\xFF\nexpires_at_ms=5\n", false},
  };
  for (const auto& [body, stolen] : cases) {
    put(KEY, body);
    EXPECT_EQ(claim("a") != nullptr, stolen) << body;
  }
  // An error other than a lost race is reported at once, with no attempt to steal.
  store_->fail_next("put " + KEY);
  EXPECT_EQ(failure_of(JobClaim::claim_job(bucket_, clock_, "a", "merge", "k")),
            "internal: job claim: object-store error: injected");
}

}  // namespace
}  // namespace korvel::server
