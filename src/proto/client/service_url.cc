/*
 * Takes an http or https URL apart and builds the target for gRPC from it. The authority is kept
 * as written, and only the target gets the scheme's port where none is given.
 */
#include "proto/client/service_url.h"

#include <algorithm>
#include <charconv>
#include <cstdint>

#include "base/unicode.h"

namespace korvel::proto {
namespace {

// A colon counts only inside brackets. User information is refused too, since '@' is not among the
// characters.
bool is_host(std::string_view host) {
  const bool is_ipv6 = host.starts_with('[') && host.ends_with(']');
  if (is_ipv6) host = host.substr(1, host.size() - 2);
  return !host.empty() && std::ranges::all_of(host, [&](char c) {
    return base::is_ascii_letter(c) || base::is_ascii_digit(c) || c == '-' || c == '.' ||
           c == '_' || (is_ipv6 && c == ':');
  });
}

}  // namespace

std::expected<ServiceUrl, std::string> ServiceUrl::parse(std::string_view url) {
  const size_t scheme_end = url.find("://");
  if (scheme_end == std::string_view::npos) return std::unexpected("invalid URL: no scheme");
  const std::string scheme = base::to_ascii_lower_case(url.substr(0, scheme_end));
  const bool has_tls = scheme == "https";
  if (!has_tls && scheme != "http") return std::unexpected("invalid URL: the scheme is not http");
  url.remove_prefix(scheme_end + 3);
  const std::string_view authority = url.substr(0, url.find_first_of("/?#"));

  // In "[::1]:80" the search starts at the bracket and finds the port's colon. Without a closing
  // bracket nothing is found, and is_host() refuses the '['.
  const size_t host_end = authority.find(':', authority.starts_with('[') ? authority.find(']') : 0);
  if (!is_host(authority.substr(0, host_end))) return std::unexpected("invalid URL: bad host");
  const bool has_port = host_end != std::string_view::npos;
  if (has_port) {
    const char* const end = authority.data() + authority.size();
    uint16_t port;
    // An empty port, "80x" and 65536 all fail here.
    const auto [rest, error] = std::from_chars(authority.data() + host_end + 1, end, port);
    if (error != std::errc() || rest != end) return std::unexpected("invalid URL: bad port");
  }
  std::string target = "dns:///" + std::string(authority);
  if (!has_port) target += has_tls ? ":443" : ":80";
  return ServiceUrl{has_tls, std::string(authority), std::move(target)};
}

}  // namespace korvel::proto
