/*
 * Pins the byte form of a lease object and the error texts that appear when the store fails, the
 * object is damaged or the namespace gives no valid key.
 */
#include "server/lease/s3_cas_leases.h"

#include <gtest/gtest.h>

#include "base/hex.h"
#include "server/testing/bucket_fixture.h"
#include "storage/testing/damaged_values.h"

namespace korvel::server {
namespace {

TEST(LeaseObject, HasItsStoredForm) {
  const LeaseRecord record{"h:1", 2, 3, {4, 5}, 1};
  const std::string bytes = encode_lease_object(record);
  EXPECT_EQ(base::hex_string(bytes),
            "51584c454153453103000000683a31"
            "020000000000000003000000000000000400000000000000050000000000000001");
  EXPECT_EQ(must(decode_lease_object(bytes)), record);
  storage::decode_damaged(
      bytes, [](std::string_view damaged) { return decode_lease_object(damaged).has_value(); });

  // One byte too many, a holder that is not UTF-8 and a holder of 4097 bytes: the fields can be
  // read in all three, so only the checks behind them refuse.
  for (const std::string& refused : {bytes + 'x', encode_lease_object({.holder = "\xFF"}),
                                     encode_lease_object({.holder = std::string(4097, 'h')})}) {
    EXPECT_EQ(failure_of(decode_lease_object(refused)), "internal: corrupt lease object");
  }
}

using S3CasLeasesTest = BucketTest;

TEST_F(S3CasLeasesTest, SaysWhatFailed) {
  const auto node = start_node("a");
  const auto acquire = [&] { return failure_of(node->ensure_writer("docs", CommitMode::S3, 0)); };
  store_->fail_next("get c/i/ns/docs/lease");
  EXPECT_EQ(acquire(),
            "internal: object store (unidentified object store), reading lease: object-store "
            "error: injected");
  // The failed read above left no lease behind, so this attempt gets past its read, finds nothing
  // and stops at the put.
  store_->fail_next("put c/i/ns/docs/lease");
  EXPECT_EQ(acquire(),
            "internal: object store (unidentified object store), claiming lease: object-store "
            "error: injected");
  put("c/i/ns/docs/lease", "nonsense");
  EXPECT_EQ(acquire(), "internal: corrupt lease object (c/i/ns/docs/lease)");
  // No key can be built from a name with a slash, so this fails before the store is asked.
  EXPECT_TRUE(failure_of(node->leases().read("a/b")).starts_with("internal: manifest tree: "));
}

}  // namespace
}  // namespace korvel::server
