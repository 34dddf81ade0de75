/*
 * Turns bucket operations into signed HTTP requests, and the answers into results or failures.
 * create() checks the configuration and derives host, base path and origin from it once. Requests
 * then run through send(), which has signed_request() build and sign them and failure_of()
 * translate what is not a 2xx answer. list_page() and copy() also read the body, as a good status
 * alone doesn't prove that they worked. Nothing is tried again here: a failure says whether it is
 * temporary and whether the work may have been done.
 */
#include "objstore/s3_bucket.h"

#include <algorithm>
#include <charconv>
#include <ctime>
#include <utility>

#include <fmt/format.h>

#include "base/hash.h"
#include "base/hex.h"
#include "base/result.h"
#include "base/unicode.h"
#include "base/utf8.h"
#include "objstore/store_spec.h"
#include "objstore/xml_reader.h"

namespace korvel::objstore {
namespace {

constexpr size_t ERROR_TEXT_BYTES_MAX = 1000;

// Of ASCII letters, digits and `others`.
bool consists_of(std::string_view text, std::string_view others) {
  // True for an empty text too, which an endpoint without a path relies on.
  return std::ranges::all_of(text, [&](char c) {
    return base::is_ascii_letter(c) || base::is_ascii_digit(c) || others.find(c) != others.npos;
  });
}

struct Endpoint {
  std::string scheme;
  std::string host;  // with the port, unless it is the scheme's own
  std::string path;  // empty, or "/" and more without a "/" at the end
};

// User names, passwords, queries and fragments have no place in an endpoint: they would show in
// messages and not be signed.
std::optional<Endpoint> parse_endpoint(std::string_view url) {
  Endpoint endpoint{.scheme = "https", .host = "", .path = ""};
  if (const size_t mark = url.find("://"); mark != url.npos) {
    endpoint.scheme = url.substr(0, mark);
    url.remove_prefix(mark + 3);
  }
  if (endpoint.scheme != "http" && endpoint.scheme != "https") return std::nullopt;
  // Without a slash, find() gives npos and min() makes it the end of the text, so the path is
  // empty.
  const size_t slash = std::min(url.find('/'), url.size());
  std::string_view host = url.substr(0, slash);
  std::string_view path = url.substr(slash);
  while (path.ends_with('/')) path.remove_suffix(1);

  // Under http, "localhost:80/s3/" becomes host "localhost" and path "/s3"; under https the same
  // text keeps its ":80".
  const std::string_view own_port = endpoint.scheme == "http" ? ":80" : ":443";
  if (host.ends_with(own_port)) host.remove_suffix(own_port.size());
  // Neither list has "@", "?" or "#", which is what keeps out user names, queries and fragments.
  if (host.empty() || !consists_of(host, ".-_:[]") || !consists_of(path, "/.-_~%"))
    return std::nullopt;
  endpoint.host = host;
  endpoint.path = path;
  return endpoint;
}

std::string utc_timestamp() {
  const std::time_t now = std::time(nullptr);
  std::tm utc{};
  gmtime_r(&now, &utc);
  char text[32];
  // strftime returns the length without the closing zero, just what the string's constructor
  // needs.
  return {text, std::strftime(text, sizeof text, "%Y%m%dT%H%M%SZ", &utc)};
}

// Goes by the status alone; the error code in the body has no say in the kind.
S3Failure::Kind kind_of(int status) {
  switch (status) {
    case 404:
      return S3Failure::Kind::NotFound;
    case 409:
      return S3Failure::Kind::Conflict;
    case 412:
      return S3Failure::Kind::ConditionNotMatched;
    case 416:
      return S3Failure::Kind::RangeNotSatisfiable;
    default:
      return S3Failure::Kind::Other;
  }
}

// The error codes count beside the status, as S3 sends RequestTimeout with a 400, which alone
// would look final.
bool is_temporary(int status, std::string_view error_code) {
  return status == 408 || status == 429 || status == 500 || status == 502 || status == 503 ||
         status == 504 || error_code == "RequestTimeout" || error_code == "SlowDown";
}

// After a 5xx it is open whether the service did the work before it failed; a 4xx is taken as a
// refusal. Without an Error element in the body, code and cause stay empty.
S3Failure failure_of(const HttpResponse& response) {
  S3Failure failure{.kind = kind_of(response.status),
                    .status = response.status,
                    .message = fmt::format("the service answered {}", response.status),
                    .cause = "",
                    .error_code = "",
                    .is_temporary = false,
                    .may_have_been_done = response.status >= 500};
  for (XmlReader xml(response.body); xml.next();) {
    if (xml.at_end_of("Error", "Code")) failure.error_code = xml.text();
    if (xml.at_end_of("Error", "Message")) failure.cause = xml.text();
  }
  if (!failure.error_code.empty())
    failure.cause =
        failure.cause.empty() ? failure.error_code : failure.error_code + ": " + failure.cause;
  // The cut goes by bytes and can split a character, so to_valid_utf8 has to come after it.
  if (failure.cause.size() > ERROR_TEXT_BYTES_MAX) failure.cause.resize(ERROR_TEXT_BYTES_MAX);
  failure.cause = base::to_valid_utf8(failure.cause);
  failure.is_temporary = is_temporary(response.status, failure.error_code);
  return failure;
}

// Status 0 stands for no complete answer. What may have reached the service may also have been
// carried out.
S3Failure failure_of(HttpFailure&& failure) {
  return {.kind = S3Failure::Kind::Other,
          .status = 0,
          .message = std::move(failure.message),
          .cause = std::move(failure.cause),
          .error_code = "",
          .is_temporary = failure.is_temporary,
          .may_have_been_done = failure.may_have_arrived};
}

// A listing changes nothing, so may_have_been_done is false however odd the answer is.
S3Failure unusable_listing(std::string message) {
  return {.kind = S3Failure::Kind::Other,
          .status = 200,
          .message = std::move(message),
          .cause = "",
          .error_code = "",
          .is_temporary = false,
          .may_have_been_done = false};
}

// Services write a space in an encoded key as "+" or as "%20", and a plus sign always as "%2B".
std::string decode_listed_key(std::string key) {
  // Must come before the decoding, or a real plus sign would become a space as well: "a+b%2Bc"
  // gives "a b+c".
  std::ranges::replace(key, '+', ' ');
  return capability::percent_decode(key);
}

}  // namespace

// The last byte is included: offset 4 and length 6 give "bytes=4-9". The length must be at least
// 1, as an empty range can't be written this way.
HttpHeader range_header(uint64_t offset, uint64_t length) {
  return {"range", fmt::format("bytes={}-{}", offset, offset + length - 1)};
}

std::expected<S3Bucket, std::string> S3Bucket::create(const S3Config& config) {
  const auto endpoint = parse_endpoint(config.endpoint);
  if (!endpoint) return std::unexpected("the endpoint is not a plain http or https URL");
  if (config.bucket.empty()) return std::unexpected("the bucket has no name");
  S3Bucket bucket;
  bucket.host_ = endpoint->host;
  bucket.base_path_ = endpoint->path;
  bucket.name_ = capability::percent_encode(config.bucket);
  // Bucket "b" at "localhost/s3" gets the path "/s3/b" in path style, otherwise the host
  // "b.localhost" with the path "/s3".
  if (config.path_style) {
    bucket.base_path_ += '/' + bucket.name_;
  } else {
    // Percent-encoding doesn't work in a host name, so other characters are refused instead of
    // escaped.
    if (!consists_of(config.bucket, ".-_"))
      return std::unexpected("the bucket's name can't be part of a host name");
    bucket.host_ = config.bucket + '.' + endpoint->host;
  }
  bucket.origin_ = endpoint->scheme + "://" + bucket.host_;
  bucket.credentials_ = {.access_key = config.access_key,
                         .secret_key = config.secret_key,
                         .region = config.region.empty() ? "us-east-1" : config.region};
  return bucket;
}

// Path and query are built once and used for both the URL and the signature. The service works out
// the signature from what it receives, so the two must agree to the byte. The body is only viewed,
// and its bytes must live until the request is sent.
HttpRequest S3Bucket::signed_request(S3Request& request) const {
  std::string path = base_path_;
  if (!request.key.empty()) path += '/' + encode_key(request.key);
  // Happens without a key when the bucket is in the host name and the endpoint has no path.
  if (path.empty()) path = "/";
  const std::string query = canonical_query(request.query);

  HttpRequest http{.method = request.method,
                   .url = origin_ + path,
                   .headers = request.headers,
                   .body = request.body};
  if (!query.empty()) http.url += '?' + query;
  http.headers.push_back({"host", host_});
  // Without credentials the request is anonymous, as for public buckets.
  if (credentials_.access_key.empty() || credentials_.secret_key.empty()) return http;
  // Kept in the caller's request, so that sending it again doesn't hash the body anew. The body
  // must not change in between.
  if (request.body_hash.empty()) request.body_hash = base::hex_string(base::sha256(request.body));
  http.headers.push_back({"x-amz-content-sha256", request.body_hash});
  http.headers.push_back({"x-amz-date", utc_timestamp()});
  // Has to be the last header: it signs those gathered so far, and one added later would not be
  // covered.
  http.headers.push_back({"authorization", sign_request({.method = http.method,
                                                         .path = path,
                                                         .query = query,
                                                         .headers = http.headers,
                                                         .payload_hash = request.body_hash},
                                                        credentials_)});
  return http;
}

S3Result<HttpResponse> S3Bucket::send(HttpClient& http, S3Request& request) const {
  auto response = http.send(signed_request(request));
  if (!response) return std::unexpected(failure_of(std::move(response).error()));
  // Redirects end up here too, as failures of kind Other.
  if (!response->is_success()) return std::unexpected(failure_of(*response));
  return std::move(*response);
}

S3Result<S3Bucket::ListPage> S3Bucket::list_page(HttpClient& http, std::string_view prefix,
                                                 const std::optional<std::string>& from,
                                                 std::string_view delimiter) const {
  // Encoded keys, as XML can't hold every character.
  S3Request request{
      .method = "GET",
      .key = "",
      .query = {{"list-type", "2"}, {"encoding-type", "url"}, {"prefix", std::string(prefix)}}};
  if (from) request.query.push_back({"continuation-token", *from});
  if (!delimiter.empty()) request.query.push_back({"delimiter", std::string(delimiter)});
  KORVEL_TRY(response, send(http, request));

  ListPage page;
  bool is_listing = false;  // a proxy may answer with a page of its own
  bool is_truncated = false;
  // Set only by the answer, not by what was asked for: decoding keys that a service sent plain
  // would spoil those with "+" or "%" in them.
  bool keys_are_encoded = false;
  ListedObject object;
  XmlReader xml(response.body);
  while (xml.next()) {
    if (xml.at_start_of("ListBucketResult", "Contents")) {
      // Starts from nothing, so that an entry without a Size can't take over the one before it.
      object = {};
    } else if (xml.at_end_of("Contents", "Key")) {
      object.key = xml.text();
    } else if (xml.at_end_of("Contents", "Size")) {
      std::from_chars(xml.text().data(), xml.text().data() + xml.text().size(), object.size);
    } else if (xml.at_end_of("ListBucketResult", "Contents")) {
      page.objects.push_back(std::move(object));
    } else if (xml.at_end_of("ListBucketResult", "EncodingType")) {
      keys_are_encoded = xml.text() == "url";
    } else if (xml.at_end_of("ListBucketResult", "IsTruncated")) {
      is_truncated = xml.text() == "true";
    } else if (xml.at_end_of("ListBucketResult", "NextContinuationToken")) {
      page.next = xml.text();
    } else if (xml.at_end_of("", "ListBucketResult")) {
      is_listing = true;
    }
  }
  // A body that breaks off could pass for a shorter listing, and objects would seem to be missing.
  if (!is_listing || !xml.is_complete())
    return std::unexpected(unusable_listing("the answer is no whole listing"));
  // Waits until the whole answer is read, as EncodingType may stand after the keys.
  if (keys_are_encoded)
    for (ListedObject& listed : page.objects) listed.key = decode_listed_key(std::move(listed.key));
  // An empty `next` marks the last page, so a token that comes with a complete listing is dropped.
  // A cut-off one needs a new token: with none the rest would be lost, and with the same one again
  // the caller would go round in circles.
  if (!is_truncated) {
    page.next.reset();
  } else if (!page.next || page.next->empty() || page.next == from) {
    return std::unexpected(unusable_listing("the listing is cut off without a way to go on"));
  }
  return page;
}

S3Result<void> S3Bucket::copy(HttpClient& http, std::string_view from, std::string_view to) const {
  const HttpHeader source{"x-amz-copy-source", fmt::format("/{}/{}", name_, encode_key(from))};
  KORVEL_TRY(response, send(http, {.method = "PUT", .key = to, .headers = {source}}));
  // The status is sent before the copy is made; only the body tells how that went.
  for (XmlReader xml(response.body); xml.next();)
    if (xml.at_end_of("", "CopyObjectResult")) return {};
  // Reads the same body again, now for an Error element. The status is a success, so the kind is
  // Other, and only an error code such as SlowDown can make the failure temporary.
  S3Failure failure = failure_of(response);
  failure.message += " but did not copy";
  return std::unexpected(std::move(failure));
}

}  // namespace korvel::objstore
