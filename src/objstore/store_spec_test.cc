/*
 * Checks the text side of store specs without opening a store: percent coding, the fields and
 * defaults of S3 specs, a round trip through to_spec and parse_s3_spec, and the refusal of
 * unsupported schemes. Results and errors are compared as text, so a changed message fails here
 * too.
 */
#include "objstore/store_spec.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/testing/test_environment.h"

namespace korvel::objstore {
namespace {

using capability::open_spec;
using capability::parse_s3_spec;
using capability::percent_decode;
using capability::percent_encode;

// An unset root shows as "-". The credentials are left out, so the round trip compares them on
// their own.
std::string summary(const Result<S3Config>& config) {
  if (!config) return config.error().message();
  return fmt::format("{} {} {} {} {}", config->bucket, config->root.value_or("-"), config->endpoint,
                     config->region, config->path_style);
}

TEST(StoreSpec, PercentCoding) {
  EXPECT_EQ(percent_encode("aZ09-._~"), "aZ09-._~");
  EXPECT_EQ(percent_encode("a/b c%é+"), "a%2Fb%20c%25%C3%A9%2B");
  // In "%4%41" the first "%" is followed by "4" and "%", which isn't a hexadecimal pair, so it is
  // copied and decoding resumes in time for "%41". A "+" stays a plus and doesn't become a blank.
  const std::pair<const char*, const char*> decoded[] = {
      {"%41%c3%a9%C3%A9", "Aéé"}, {"a%zz", "a%zz"},  {"%4", "%4"},
      {"%4%41", "%4A"},           {"%ff", "\uFFFD"}, {"a+b", "a+b"},
  };
  for (const auto& [text, expected] : decoded) EXPECT_EQ(percent_decode(text), expected) << text;
}

TEST(StoreSpec, ReadsTheFieldsOfAnS3Bucket) {
  const std::string missing = "object-store error: s3 contender spec is missing bucket or endpoint";
  // The fourth row combines several rules: empty pieces and a bare "region" are skipped, the
  // second endpoint wins, and an empty path_style counts as true.
  const std::pair<const char*, std::string> cases[] = {
      {"bucket/a%2Fb?endpoint=e1&region=eu-west-3&path_style=false",
       "bucket a/b e1 eu-west-3 false"},
      {"bucket?endpoint=e1", "bucket - e1 us-east-1 true"},
      {"bucket/?endpoint=e1", "bucket - e1 us-east-1 true"},
      {"bucket?&&region&endpoint=e1&endpoint=e2&path_style=", "bucket - e2 us-east-1 true"},
      {"bucket?endpoint=e1&path_style=False", "bucket - e1 us-east-1 true"},
      {"bucket", missing},
      {"?endpoint=e1", missing},
      {"b?endpoint=e1&color=red", "object-store error: unknown s3 contender-spec field color"},
      {"b?endpoint=e1&secret_key=x",
       "object-store error: unknown s3 contender-spec field secret_key"},
  };
  for (const auto& [spec, expected] : cases) EXPECT_EQ(summary(parse_s3_spec(spec)), expected);
}

TEST(StoreSpec, CarriesAnS3BucketToAnotherProcessWithoutItsCredentials) {
  // Has to be set before parse_s3_spec runs, which reads both variables.
  const base::TestEnvironment environment(
      {{"KORVEL_S3_KEY", "key-id"}, {"KORVEL_S3_SECRET", "hidden"}});
  // The values hold the separators of a spec themselves. The root even holds a literal "%2F",
  // which must be written as "%252F" to come back as "%2F" and not as a slash.
  const S3Config config{.endpoint = "http://localhost:9000/?a=b&c",
                        .bucket = "b",
                        .region = "r 1",
                        .access_key = "key-id",
                        .secret_key = "hidden",
                        .root = "ä/b?c&d=e%2F",
                        .path_style = false};
  const std::string spec = config.to_spec();
  EXPECT_EQ(spec,
            "s3://b/%C3%A4%2Fb%3Fc%26d%3De%252F?endpoint=http%3A%2F%2Flocalhost%3A9000%2F%3Fa%3Db"
            "%26c&region=r%201&path_style=false");
  const auto read = parse_s3_spec(spec.substr(5));
  EXPECT_EQ(summary(read), summary(config));
  ASSERT_TRUE(read);
  EXPECT_EQ(read->access_key, "key-id");
  EXPECT_EQ(read->secret_key, "hidden");
}

TEST(StoreSpec, RefusesOtherSchemes) {
  const std::pair<const char*, const char*> cases[] = {
      {"mem:", "mem:"}, {"file:/", "file:/"}, {"FILE:///x", "FILE"}, {"S3://b", "S3"}, {"", ""}};
  for (const auto& [spec, scheme] : cases) {
    const auto store = open_spec(spec);
    ASSERT_FALSE(store) << spec;
    EXPECT_EQ(store.error().message(),
              fmt::format("object-store error: unsupported object-store spec scheme {} (expected "
                          "file:// or s3://)",
                          scheme));
  }
}

}  // namespace
}  // namespace korvel::objstore
