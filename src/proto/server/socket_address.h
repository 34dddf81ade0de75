// An IP address with a port, as a node listens on one.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include <netinet/in.h>
#include <sys/socket.h>

namespace korvel::proto {

union SocketAddress {
  sockaddr any;
  sockaddr_in ipv4;
  sockaddr_in6 ipv6;  // the largest; its port is where that of IPv4 is

  // "127.0.0.1:port" or "[::1]:port". Names of hosts are not looked up.
  static std::expected<SocketAddress, std::string> parse(std::string_view text);

  uint16_t port() const { return ntohs(ipv4.sin_port); }
  // The shortest of the forms that parse() takes.
  std::string text() const;
};

}  // namespace korvel::proto
