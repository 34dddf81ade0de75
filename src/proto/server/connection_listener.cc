#include "proto/server/connection_listener.h"

#include <cerrno>
#include <chrono>
#include <utility>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include "base/log.h"
#include "base/result.h"
#include "proto/server/socket_address.h"

namespace korvel::proto {

namespace {

constexpr std::chrono::milliseconds RETRY_INTERVAL{100};

std::unexpected<std::string> system_failure() {
  return std::unexpected(base::IoError{errno}.message());
}

// A client whose machine has vanished would otherwise keep what its calls hold for hours.
bool notice_vanished_clients(int socket) {
  const auto set = [&](int level, int option, int value) {
    return setsockopt(socket, level, option, &value, sizeof(value)) == 0;
  };
  return set(SOL_SOCKET, SO_KEEPALIVE, 1) && set(IPPROTO_TCP, TCP_KEEPIDLE, 60) &&
         set(IPPROTO_TCP, TCP_KEEPINTVL, 15) && set(IPPROTO_TCP, TCP_KEEPCNT, 4);
}

}  // namespace

std::expected<void, std::string> ConnectionListener::listen(const std::string& address) {
  KORVEL_TRY(to, SocketAddress::parse(address));
  base::File socket(::socket(to.any.sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (!socket.is_open()) return system_failure();
  // A node that starts again doesn't wait for its old connections to time out. What is set here
  // holds for the accepted sockets as well.
  const int on = 1;
  socklen_t length = sizeof(to);
  if (setsockopt(socket.fd(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on)) != 0 ||
      setsockopt(socket.fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on)) != 0 ||
      !notice_vanished_clients(socket.fd()) || bind(socket.fd(), &to.any, length) != 0 ||
      ::listen(socket.fd(), SOMAXCONN) != 0 || getsockname(socket.fd(), &to.any, &length) != 0)
    return system_failure();
  port_ = to.port();
  socket_ = std::move(socket);
  return {};
}

std::expected<void, std::string> ConnectionListener::start(Take take) {
  KORVEL_TRY(thread, base::Thread::start("rpc-accept",
                                         [this, take = std::move(take)] { accept_all(take); }));
  thread_ = std::move(thread);
  return {};
}

void ConnectionListener::stop() {
  if (!socket_.is_open()) return;
  stopping_.release();
  shutdown(socket_.fd(), SHUT_RDWR);  // ends accept4()
  thread_.join();
  socket_ = {};
}

void ConnectionListener::accept_all(const Take& take) {
  bool is_failing = false;
  while (true) {
    const int connection = accept4(socket_.fd(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (connection >= 0) {
      is_failing = false;
      take(connection);
    } else if (errno != EINTR && errno != ECONNABORTED) {
      // Mostly for want of descriptors. The connection stays in the system's queue meanwhile.
      const base::IoError reason{errno};
      if (stopping_.try_acquire_for(RETRY_INTERVAL)) return;
      if (!std::exchange(is_failing, true))
        base::log_warn("grpc", "cannot take a connection: {}", reason.message());
    }
  }
}

}  // namespace korvel::proto
