// A node that takes connections and never says a word, as one behind a broken network does.
#pragma once

#include <string>

#include <fmt/core.h>
#include <poll.h>
#include <sys/socket.h>

#include "base/assert.h"
#include "base/file.h"
#include "proto/server/socket_address.h"

namespace korvel::server {

class SilentPeer {
 public:
  SilentPeer() {
    auto address = proto::SocketAddress::parse("127.0.0.1:0").value();
    socklen_t length = sizeof(address);
    KORVEL_ASSERT(bind(socket_.fd(), &address.any, length) == 0 && listen(socket_.fd(), 16) == 0 &&
                      getsockname(socket_.fd(), &address.any, &length) == 0,
                  "a port to listen on");
    address_ = address.text();
  }

  const std::string& address() const { return address_; }  // "127.0.0.1:port"

  // Whether somebody has connected, or does so within this time.
  bool is_asked(int wait_ms = 0) const {
    pollfd asked{.fd = socket_.fd(), .events = POLLIN, .revents = 0};
    return poll(&asked, 1, wait_ms) == 1;
  }

  // Lets go of the first who has connected.
  void hang_up() { base::File(accept(socket_.fd(), nullptr, nullptr)); }

  // Refuses whoever waits for an answer.
  void die() { socket_ = base::File(); }

 private:
  base::File socket_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  std::string address_;
};

}  // namespace korvel::server
