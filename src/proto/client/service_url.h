// The URL of a gRPC service: "http://host:port", or "https://host:port" for TLS. Without a port it
// is that of the scheme, and a path is ignored.
#pragma once

#include <expected>
#include <string>
#include <string_view>

namespace korvel::proto {

struct ServiceUrl {
  static std::expected<ServiceUrl, std::string> parse(std::string_view url);

  bool has_tls;
  std::string authority;  // host and port as the URL has them
  std::string target;     // what the gRPC library is to connect to
};

}  // namespace korvel::proto
