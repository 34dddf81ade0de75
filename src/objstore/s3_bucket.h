// One bucket of an S3 service: addresses and signs requests, and tells what their answers mean.
// Everything that talks to an S3 service goes through it; retries are the caller's.
//
// Threads: immutable, any number may use it at once.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "objstore/http_client.h"
#include "objstore/object_store.h"
#include "objstore/s3_config.h"
#include "objstore/s3_signature.h"

namespace korvel::objstore {

struct S3Request {
  std::string method;
  std::string_view key;  // empty for the bucket itself
  std::vector<QueryParameter> query = {};
  std::vector<HttpHeader> headers = {};  // names in lower case; all are signed
  std::string_view body = {};
  std::string body_hash = {};  // kept by the first attempt for the next ones
};

struct S3Failure {
  enum class Kind : uint8_t {
    NotFound,             // no such key, or no such bucket
    ConditionNotMatched,  // If-Match or If-None-Match
    Conflict,             // another write to the key is under way
    RangeNotSatisfiable,
    Other,
  };

  Kind kind;
  int status;  // 0 when no answer came
  std::string message;
  std::string cause;        // may be empty
  std::string error_code;   // the service's own, such as "NoSuchKey"; may be empty
  bool is_temporary;        // the same request may succeed later
  bool may_have_been_done;  // the service may have carried the request out all the same
};

template <typename T>
using S3Result = std::expected<T, S3Failure>;

// Asks for `length` bytes, at least one. A service may answer 200 with the whole object instead.
HttpHeader range_header(uint64_t offset, uint64_t length);

class S3Bucket {
 public:
  // Uses everything of `config` but its root. The error says what is wrong with it.
  static std::expected<S3Bucket, std::string> create(const S3Config& config);

  // One attempt. Answers with a status outside 200 to 299 are failures.
  S3Result<HttpResponse> send(HttpClient& http, S3Request& request) const;
  S3Result<HttpResponse> send(HttpClient& http, S3Request&& request) const {
    return send(http, request);
  }

  struct ListPage {
    std::vector<ListedObject> objects;
    std::optional<std::string> next;  // continues the listing; none on the last page
  };
  // One page of the keys that begin with `prefix`, at any depth; `from` is the last page's `next`.
  // With a `delimiter`, keys that have it behind the prefix are left out.
  S3Result<ListPage> list_page(HttpClient& http, std::string_view prefix,
                               const std::optional<std::string>& from,
                               std::string_view delimiter = {}) const;

  // One attempt to copy an object within the bucket.
  S3Result<void> copy(HttpClient& http, std::string_view from, std::string_view to) const;

 private:
  S3Bucket() = default;
  HttpRequest signed_request(S3Request& request) const;

  std::string origin_;     // "https://host:port"
  std::string host_;       // as the Host header names it
  std::string base_path_;  // in front of "/key", encoded; the bucket is its end in path style
  std::string name_;       // of the bucket, encoded
  S3Credentials credentials_;
};

}  // namespace korvel::objstore
