/*
 * Runs the engine's own tier cases against the bucket, then follows one file from create() through
 * sync(), reads and a failed removal.
 */
#include "server/bucket/obj_store_storage.h"

#include <gmock/gmock.h>

#include "peladb/testing/tier_cases.h"
#include "server/testing/bucket_fixture.h"

namespace korvel::server {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

using ObjStoreStorageTest = BucketTest;

TEST_F(ObjStoreStorageTest, IsATier) {
  ObjStoreStorage tier(bucket_);
  peladb::tier_cases::check_all(tier, "t");
}

TEST_F(ObjStoreStorageTest, AFileIsAnObjectOnceItIsSynced) {
  ObjStoreStorage tier(store_, "p/");
  const auto writer = must(tier.create("/a/b"));
  must(writer->write_all("hello "));
  must(writer->write_all("world"));
  must(writer->flush());
  EXPECT_THAT(keys_under(""), IsEmpty());
  must(writer->sync());
  EXPECT_THAT(keys_under(""), ElementsAre("p/a/b"));
  EXPECT_THAT(must(tier.list("a")), ElementsAre("b"));
  // The key p/a is only the beginning of p/a/b, and no object has it.
  EXPECT_TRUE(tier.open("a").error().is_not_found());

  const auto reader = must(tier.open("a/b"));
  EXPECT_EQ(must(reader->len()), 11u);
  std::string buffer(5, ' ');
  must(reader->read_exact_at(buffer, 6));
  EXPECT_EQ(buffer, "world");
  // 5 bytes from offset 7 would end at 12, past the 11 that there are.
  EXPECT_FALSE(reader->read_exact_at(buffer, 7));

  EXPECT_FALSE(tier.rename("a/b", "a/c"));
  // The failed removal must be reported, and the object must still be there for the next try.
  store_->fail_next("remove ");
  EXPECT_EQ(failure_of(tier.remove("a/b")),
            "object store (in-process mem: store): object-store error: injected");
  must(tier.remove("a/b"));
  EXPECT_THAT(keys_under(""), IsEmpty());
}

}  // namespace
}  // namespace korvel::server
