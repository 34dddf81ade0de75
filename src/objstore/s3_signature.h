// Signatures of requests to an S3 service (AWS Signature Version 4), and the encoding of URLs that
// they are computed over. Plain functions, callable from any thread.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "objstore/http_client.h"

namespace korvel::objstore {

struct S3Credentials {
  std::string access_key;
  std::string secret_key;
  std::string region;
};

// What a signature covers, in the form in which it is sent.
struct SignedParts {
  std::string_view method;
  std::string_view path;   // percent-encoded, beginning with "/"
  std::string_view query;  // canonical_query() of the parameters
  // All that are to be signed, "host" and "x-amz-date" among them; names in lower case.
  std::vector<HttpHeader> headers;
  std::string_view payload_hash;  // SHA-256 of the body in hexadecimal
};

// An object key as it stands in a URL's path: all but "/" and the unreserved characters as %XX.
std::string encode_key(std::string_view key);

struct QueryParameter {
  std::string name;
  std::string value;
};

// "a=1&b=2": encoded and in the order that signatures need.
std::string canonical_query(const std::vector<QueryParameter>& parameters);

// The value of the request's Authorization header. Its date is that of the x-amz-date header
// ("20130524T000000Z").
std::string sign_request(SignedParts parts, const S3Credentials& credentials);

}  // namespace korvel::objstore
