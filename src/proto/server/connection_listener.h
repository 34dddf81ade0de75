// Takes in the connections of the node's clients. The gRPC library could do so by itself, but stops
// for ever the first time that the process has no free file descriptor.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <semaphore>
#include <string>

#include "base/file.h"
#include "base/thread.h"

namespace korvel::proto {

// Used by one thread.
class ConnectionListener {
 public:
  // Gets a connected socket that doesn't block, and closes it.
  using Take = std::function<void(int socket)>;

  ~ConnectionListener() { stop(); }

  // Binds "127.0.0.1:port" or "[::1]:port", where port 0 takes a free one; names of hosts are not
  // looked up. Clients can connect from now on, but wait until start().
  std::expected<void, std::string> listen(const std::string& address);
  uint16_t port() const { return port_; }

  // Calls `take` on a thread of its own until stop().
  std::expected<void, std::string> start(Take take);
  void stop();

 private:
  void accept_all(const Take& take);

  base::File socket_;
  uint16_t port_ = 0;
  std::binary_semaphore stopping_{0};
  base::Thread thread_;
};

}  // namespace korvel::proto
