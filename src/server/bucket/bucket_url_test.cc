#include "server/bucket/bucket_url.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "base/file.h"
#include "base/testing/temp_dir.h"
#include "base/testing/test_environment.h"

namespace korvel::server {
namespace {

namespace fs = std::filesystem;

std::string outcome(const std::string& url) {
  const auto bucket = open_bucket(url);
  return bucket ? (*bucket)->describe() : bucket.error().message();
}

TEST(BucketUrl, OpensWhatTheUrlNames) {
  const base::TempDir dir;
  const std::string home = fs::canonical(dir.path());
  fs::create_directory(home + "/real");
  fs::create_directory_symlink(home + "/real", home + "/link");
  ASSERT_TRUE(base::replace_file(home + "/file", ""));
  const auto unrecognized = [](const std::string& url) {
    return "unrecognized bucket URL " + url +
           ": expected mem:, file:///path, or s3://bucket (s3 requires the `s3` build feature)";
  };
  const std::pair<std::string, std::string> cases[] = {
      {"mem:", "in-process mem: store"},
      {"file://" + home + "/a/b", "filesystem store file://" + home + "/a/b"},
      {"file://" + home + "/link/b/", "filesystem store file://" + home + "/real/b"},
      {"file://" + home + "/file/b", "internal: creating bucket dir " + home +
                                         "/file/b (--bucket file://" + home +
                                         "/file/b): Not a directory (os error 20)"},
      {"file://" + home + "/link",
       "internal: opening fs bucket " + home + "/link (--bucket file://" + home +
           "/link): object-store error: filesystem store directory component is a symbolic link: " +
           home + "/link"},
      {"file://", "file:// bucket URL needs an absolute path"},
      {"s3://", "s3:// bucket URL needs a bucket name"},
      {"mem:x", unrecognized("mem:x")},
      {"MEM:", unrecognized("MEM:")},
      {"s3:/b", unrecognized("s3:/b")},
      {"file:/", unrecognized("file:/")},
      {"", unrecognized("")},
  };
  for (const auto& [url, expected] : cases) EXPECT_EQ(outcome(url), expected);
}

TEST(BucketUrl, NamesTheVariablesOfS3WithoutTheSecret) {
  base::TestEnvironment environment({{"KORVEL_S3_ENDPOINT", std::nullopt},
                                     {"KORVEL_S3_REGION", std::nullopt},
                                     {"KORVEL_S3_ROOT", std::nullopt},
                                     {"KORVEL_S3_KEY", "id"},
                                     {"KORVEL_S3_SECRET", "hidden"}});
  EXPECT_EQ(outcome("s3://b"),
            "s3:// bucket s3://b requires KORVEL_S3_ENDPOINT (+ KORVEL_S3_KEY / KORVEL_S3_SECRET) "
            "in the environment. Credentials in play: KORVEL_S3_ENDPOINT=<unset>, "
            "KORVEL_S3_KEY=id, KORVEL_S3_SECRET=<set, redacted>");
  environment.set("KORVEL_S3_ENDPOINT", "http://127.0.0.1:1");
  EXPECT_EQ(outcome("s3://b"),
            "s3 bucket b at http://127.0.0.1:1 (region us-east-1, path-style, access key id id)");

  environment.set("KORVEL_S3_ENDPOINT", "http://id:hidden@127.0.0.1:1");
  EXPECT_EQ(outcome("s3://b"),
            "internal: connecting to s3://b (KORVEL_S3_ENDPOINT=http://<redacted>@127.0.0.1:1, "
            "KORVEL_S3_KEY=id): object-store error: build operator: the endpoint is not a plain "
            "http or https URL");
}

}  // namespace
}  // namespace korvel::server
