/*
 * Opens a store from its one-line spec and percent-codes the text that such a line carries.
 * open_spec picks the backend by the scheme; an S3 spec first passes through parse_s3_spec, which
 * cuts the text at its separators and only then decodes the pieces, so an encoded separator stays
 * part of its value.
 */
#include "objstore/store_spec.h"

#include <utility>

#include <fmt/format.h>

#include "base/env_text.h"
#include "base/hex.h"
#include "base/result.h"
#include "base/unicode.h"
#include "base/utf8.h"
#include "objstore/fs_store.h"
#include "objstore/s3_store.h"

namespace korvel::objstore::capability {
namespace {

constexpr std::string_view FILE_SCHEME = "file://";
constexpr std::string_view S3_SCHEME = "s3://";

// The text before and behind the first `separator`; without one, everything is before it.
std::pair<std::string_view, std::string_view> split_first(std::string_view text, char separator) {
  const size_t at = text.find(separator);
  if (at == std::string_view::npos) return {text, {}};
  return {text.substr(0, at), text.substr(at + 1)};
}

constexpr bool is_unreserved(char c) {
  return base::is_ascii_letter(c) || base::is_ascii_digit(c) || c == '-' || c == '.' || c == '_' ||
         c == '~';
}

}  // namespace

std::string percent_encode(std::string_view text) {
  constexpr std::string_view DIGITS = "0123456789ABCDEF";
  std::string out;
  out.reserve(text.size());
  for (const char c : text) {
    if (is_unreserved(c)) {
      out += c;
      continue;
    }
    // char may be signed, and a negative value would give a negative index. The byte 0xC3 becomes
    // "%C3".
    const auto byte = static_cast<uint8_t>(c);
    out += '%';
    out += DIGITS[byte >> 4];
    out += DIGITS[byte & 0x0F];
  }
  return out;
}

std::string percent_decode(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    // i is below size(), so the subtraction can't wrap. More than 2 left means two characters
    // follow the "%"; in "%4" just 2 are left, and it is copied as it stands.
    if (text[i] == '%' && text.size() - i > 2) {
      const int high = base::hex_digit_value(text[i + 1]);
      const int low = base::hex_digit_value(text[i + 2]);
      if (high >= 0 && low >= 0) {
        bytes += static_cast<char>(high << 4 | low);
        i += 2;
        continue;
      }
    }
    bytes += text[i];
  }
  // Repaired at the end, since one character can be spread over several escapes.
  return base::to_valid_utf8(bytes);
}

Result<S3Config> parse_s3_spec(std::string_view location_and_query) {
  const auto [location, query] = split_first(location_and_query, '?');
  const auto [bucket, root] = split_first(location, '/');
  S3Config config{
      .endpoint = "",
      .bucket = percent_decode(bucket),
      .region = "us-east-1",
      .access_key = base::env_text("KORVEL_S3_KEY").value_or(""),
      .secret_key = base::env_text("KORVEL_S3_SECRET").value_or(""),
      .root = std::nullopt,
      .path_style = true,
  };
  // "bucket/" and "bucket" both leave the root unset.
  if (!root.empty()) config.root = percent_decode(root);

  for (std::string_view rest = query; !rest.empty();) {
    const auto [piece, behind] = split_first(rest, '&');
    // Moving on before the checks lets `continue` skip a piece without "=". A repeated field
    // overwrites the earlier one.
    rest = behind;
    if (piece.find('=') == std::string_view::npos) continue;
    const auto [name, encoded] = split_first(piece, '=');
    std::string value = percent_decode(encoded);
    if (name == "endpoint") {
      config.endpoint = std::move(value);
    } else if (name == "region") {
      config.region = std::move(value);
    } else if (name == "path_style") {
      // Only the exact text "false" turns it off; "False" and an empty value leave it on.
      config.path_style = value != "false";
    } else {
      return other_failure(fmt::format("unknown s3 contender-spec field {}", name));
    }
  }
  if (config.bucket.empty() || config.endpoint.empty())
    return other_failure("s3 contender spec is missing bucket or endpoint");
  return config;
}

Result<std::shared_ptr<ObjectStore>> open_spec(std::string_view spec) {
  if (spec.starts_with(FILE_SCHEME)) {
    // The path is passed on undecoded, unlike the parts of an S3 spec.
    KORVEL_TRY(store, FsStore::open(spec.substr(FILE_SCHEME.size())));
    return store;
  }
  if (spec.starts_with(S3_SCHEME)) {
    KORVEL_TRY(config, parse_s3_spec(spec.substr(S3_SCHEME.size())));
    return open_s3_store(std::move(config));
  }
  // Without "://" find returns npos, and substr then quotes the whole spec.
  return other_failure(
      fmt::format("unsupported object-store spec scheme {} (expected file:// or s3://)",
                  spec.substr(0, spec.find("://"))));
}

}  // namespace korvel::objstore::capability
