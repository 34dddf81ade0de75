/*
 * Checks which bucket options yield a shared tier and which path it gets. Directory buckets are
 * real temporary folders, while the S3 case swaps environment variables and looks at the resulting
 * setting.
 */
#include "server/residency/shared_tier.h"

#include <filesystem>

#include <gmock/gmock.h>

#include "base/file.h"
#include "base/testing/temp_dir.h"
#include "base/testing/test_environment.h"
#include "server/testing/bucket_fixture.h"

namespace korvel::server {
namespace {

// Leaves cluster and instance at their defaults, hence the "korvel/dev" in the expected paths.
auto setup(std::string url) {
  return setup_shared_tier(
      {.bucket = CasOptions{.bucket_url = std::move(url)}, .shared_tier = true});
}

TEST(SharedTierSetup, NeedsABucketThatAllNodesSee) {
  // Without the flag the call succeeds and holds no setting, which is different from a failure.
  EXPECT_FALSE(must(setup_shared_tier({})));
  EXPECT_THAT(failure_of(setup_shared_tier({.shared_tier = true})),
              testing::EndsWith("shared_tier requires an object-store bucket"));
  for (const std::string url : {"mem:", "S3://b"}) {
    EXPECT_THAT(failure_of(setup(url)),
                testing::EndsWith("shared_tier requires a file:// or s3:// bucket, got " + url));
  }
}

TEST(SharedTierSetup, CreatesItsFolderInADirectory) {
  const base::TempDir bucket;
  EXPECT_EQ(must(setup("file://" + bucket.path()))->prefix, bucket.file("korvel/dev/parts"));
  EXPECT_TRUE(std::filesystem::is_directory(bucket.file("korvel/dev/parts")));

  // A plain file in place of the bucket's folder makes the creation below it fail.
  const std::string file = bucket.file("file");
  ASSERT_TRUE(base::replace_file(file, ""));
  EXPECT_THAT(
      failure_of(setup("file://" + file)),
      testing::HasSubstr("shared tier root " + file + "/korvel/dev/parts (--shared-tier " +
                         "with --bucket file://" + file + ", cluster korvel, instance dev)"));
}

TEST(SharedTierSetup, TakesS3FromTheEnvironment) {
  // The endpoint is there and the key is not, so the check stops at the key. The secret may show
  // up only as set.
  base::TestEnvironment environment{{"KORVEL_S3_ENDPOINT", "http://e"},
                                    {"KORVEL_S3_KEY", std::nullopt},
                                    {"KORVEL_S3_SECRET", "s3cret"},
                                    {"KORVEL_S3_REGION", std::nullopt},
                                    {"KORVEL_S3_ROOT", "/a//b"}};
  EXPECT_THAT(
      failure_of(setup("s3://b")),
      testing::EndsWith("shared_tier over s3://b requires KORVEL_S3_KEY in the environment. "
                        "Credentials in play: KORVEL_S3_ENDPOINT=http://e, "
                        "KORVEL_S3_KEY=<unset>, KORVEL_S3_SECRET=<set, redacted>"));
  // With the key the same call succeeds. The root "/a//b" loses its leading and its doubled slash
  // before the parts path is appended.
  environment.set("KORVEL_S3_KEY", "k");
  const storage::SharedTierSetting tier = must(setup("s3://b")).value();
  EXPECT_EQ(tier.prefix, "a/b/korvel/dev/parts");
  EXPECT_EQ(tier.object_store->region, "us-east-1");
}

}  // namespace
}  // namespace korvel::server
