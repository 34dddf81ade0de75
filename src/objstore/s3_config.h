// How to reach one bucket of an S3 service.
#pragma once

#include <optional>
#include <string>

namespace korvel::objstore {

struct S3Config {
  std::string endpoint;  // base URL of the service
  std::string bucket;
  std::string region = {};
  std::string access_key = {};           // both empty when none is configured
  std::string secret_key = {};           // signs requests; never shown, logged or written anywhere
  std::optional<std::string> root = {};  // key prefix within the bucket
  bool path_style = true;  // the bucket is the URL's first path segment, not part of the host name

  // From KORVEL_S3_ENDPOINT and its siblings; none when the endpoint isn't set.
  static std::optional<S3Config> from_env();

  // The text from which another process with the same environment opens the same bucket; it holds
  // no credentials.
  std::string to_spec() const;
};

}  // namespace korvel::objstore
