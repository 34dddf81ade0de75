/*
 * Turns text into a socket address and back, for IPv4 and for IPv6 in brackets.
 */
#include "proto/server/socket_address.h"

#include <limits>

#include <arpa/inet.h>

#include "base/number_text.h"

namespace korvel::proto {

std::expected<SocketAddress, std::string> SocketAddress::parse(std::string_view text) {
  const auto refusal = std::unexpected("it is not an IP address with a port");
  // The last colon, since IPv6 has its own: "[::1]:80" splits into "[::1]" and "80". Without
  // brackets, "::1:80" leaves "::1", which is refused as IPv4.
  const size_t colon = text.rfind(':');
  if (colon == std::string_view::npos) return refusal;
  std::string host(text.substr(0, colon));
  const auto port = base::parse_u64(text.substr(colon + 1));
  // 65535 passes and 65536 is refused, so the cast below loses nothing. Port 0 is accepted.
  if (!port || *port > std::numeric_limits<uint16_t>::max()) return refusal;

  // Zeroes the largest member, so no field of either family is left unset.
  SocketAddress address{.ipv6 = {}};
  if (host.starts_with('[') && host.ends_with(']')) {
    host = host.substr(1, host.size() - 2);
    address.ipv6.sin6_family = AF_INET6;
    if (inet_pton(AF_INET6, host.c_str(), &address.ipv6.sin6_addr) != 1) return refusal;
  } else {
    address.ipv4.sin_family = AF_INET;
    if (inet_pton(AF_INET, host.c_str(), &address.ipv4.sin_addr) != 1) return refusal;
  }
  address.ipv4.sin_port = htons(static_cast<uint16_t>(*port));
  return address;
}

std::string SocketAddress::text() const {
  char host[INET6_ADDRSTRLEN];
  const std::string port_part = ":" + std::to_string(port());
  if (any.sa_family == AF_INET)
    return inet_ntop(AF_INET, &ipv4.sin_addr, host, sizeof(host)) + port_part;
  return std::string("[") + inet_ntop(AF_INET6, &ipv6.sin6_addr, host, sizeof(host)) + "]" +
         port_part;
}

}  // namespace korvel::proto
