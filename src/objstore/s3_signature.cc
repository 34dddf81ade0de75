#include "objstore/s3_signature.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

#include "base/hash.h"
#include "base/hex.h"
#include "objstore/store_spec.h"

namespace korvel::objstore {
namespace {

constexpr std::string_view ALGORITHM = "AWS4-HMAC-SHA256";

std::string_view date_header(const SignedParts& parts) {
  const auto found = std::ranges::find(parts.headers, "x-amz-date", &HttpHeader::name);
  return found == parts.headers.end() ? std::string_view() : found->value;
}

// Good for one day, region and service; the secret key itself signs nothing else.
std::string signing_key(const S3Credentials& credentials, std::string_view day) {
  std::string key = base::hmac_sha256("AWS4" + credentials.secret_key, day);
  for (const std::string_view scope : {std::string_view(credentials.region), std::string_view("s3"),
                                       std::string_view("aws4_request")})
    key = base::hmac_sha256(key, scope);
  return key;
}

}  // namespace

std::string encode_key(std::string_view key) {
  std::string path;
  path.reserve(key.size());
  for (;;) {
    const size_t slash = key.find('/');
    path += capability::percent_encode(key.substr(0, slash));
    if (slash == std::string_view::npos) return path;
    path += '/';
    key.remove_prefix(slash + 1);
  }
}

std::string canonical_query(const std::vector<QueryParameter>& parameters) {
  std::vector<std::pair<std::string, std::string>> encoded;
  encoded.reserve(parameters.size());
  for (const QueryParameter& parameter : parameters)
    encoded.emplace_back(capability::percent_encode(parameter.name),
                         capability::percent_encode(parameter.value));
  std::ranges::sort(encoded);
  std::string query;
  for (const auto& [name, value] : encoded) {
    if (!query.empty()) query += '&';
    query += name;
    query += '=';
    query += value;
  }
  return query;
}

std::string sign_request(SignedParts parts, const S3Credentials& credentials) {
  std::ranges::sort(parts.headers, {}, &HttpHeader::name);
  std::string headers;
  std::string names;
  for (const HttpHeader& header : parts.headers) {
    headers += header.name + ':' + header.value + '\n';
    if (!names.empty()) names += ';';
    names += header.name;
  }
  const std::string canonical_request =
      fmt::format("{}\n{}\n{}\n{}\n{}\n{}", parts.method, parts.path, parts.query, headers, names,
                  parts.payload_hash);

  const std::string_view date = date_header(parts);
  const std::string_view day = date.substr(0, 8);
  const std::string scope = fmt::format("{}/{}/s3/aws4_request", day, credentials.region);
  const std::string to_sign = fmt::format("{}\n{}\n{}\n{}", ALGORITHM, date, scope,
                                          base::hex_string(base::sha256(canonical_request)));
  const std::string signature =
      base::hex_string(base::hmac_sha256(signing_key(credentials, day), to_sign));
  return fmt::format("{} Credential={}/{},SignedHeaders={},Signature={}", ALGORITHM,
                     credentials.access_key, scope, names, signature);
}

}  // namespace korvel::objstore
