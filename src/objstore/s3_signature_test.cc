#include "objstore/s3_signature.h"

#include <gtest/gtest.h>

#include "base/hash.h"
#include "base/hex.h"

namespace korvel::objstore {
namespace {

// The examples that the service's documentation gives for its signatures.
TEST(S3Signature, MatchesThePublishedExamples) {
  const S3Credentials credentials{.access_key = "AKIAIOSFODNN7EXAMPLE",
                                  .secret_key = "wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY",
                                  .region = "us-east-1"};
  const struct {
    const char* method;
    const char* key;
    std::vector<QueryParameter> query;
    std::vector<HttpHeader> headers;
    const char* body;
    const char* signed_headers;
    const char* signature;
  } cases[] = {
      {"GET",
       "test.txt",
       {},
       {{"range", "bytes=0-9"}},
       "",
       "host;range;x-amz-content-sha256;x-amz-date",
       "f0e8bdb87c964420e857bd35b5d6ed310bd44f0170aba48dd91039c6036bdb41"},
      {"PUT",
       "test$file.text",
       {},
       {{"date", "Fri, 24 May 2013 00:00:00 GMT"}, {"x-amz-storage-class", "REDUCED_REDUNDANCY"}},
       "Welcome to Amazon S3.",
       "date;host;x-amz-content-sha256;x-amz-date;x-amz-storage-class",
       "98ad721746da40c64f1a55b78f14c238d841ea1380cd77a1b5971af0ece108bd"},
      {"GET",
       "",
       {{"prefix", "J"}, {"max-keys", "2"}},
       {},
       "",
       "host;x-amz-content-sha256;x-amz-date",
       "34b48302e7b5fa45bde8084f4b7868a86f0a534bc59db6670ed5711ef69dc6f7"},
  };
  for (const auto& example : cases) {
    const std::string payload_hash = base::hex_string(base::sha256(example.body));
    std::vector<HttpHeader> headers = example.headers;
    headers.push_back({"x-amz-date", "20130524T000000Z"});
    headers.push_back({"x-amz-content-sha256", payload_hash});
    headers.push_back({"host", "examplebucket.s3.amazonaws.com"});
    EXPECT_EQ(sign_request({.method = example.method,
                            .path = "/" + encode_key(example.key),
                            .query = canonical_query(example.query),
                            .headers = headers,
                            .payload_hash = payload_hash},
                           credentials),
              std::string("AWS4-HMAC-SHA256 "
                          "Credential=AKIAIOSFODNN7EXAMPLE/20130524/us-east-1/s3/aws4_request,"
                          "SignedHeaders=") +
                  example.signed_headers + ",Signature=" + example.signature);
  }
}

TEST(S3Signature, EncodesKeysAndQueries) {
  EXPECT_EQ(encode_key("a/b c+d%2F/../~é?"), "a/b%20c%2Bd%252F/../~%C3%A9%3F");
  EXPECT_EQ(canonical_query({{"prefix", "a/b &="}, {"list-type", "2"}, {"delimiter", ""}}),
            "delimiter=&list-type=2&prefix=a%2Fb%20%26%3D");
}

}  // namespace
}  // namespace korvel::objstore
