// Peers for tests of the clients: one that sends chosen bytes, one that never says anything, and a
// whole server.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include <arpa/inet.h>
#include <grpcpp/security/server_credentials.h>
#include <grpcpp/server.h>
#include <grpcpp/server_builder.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/bytes.h"

namespace korvel::proto {

// Accepts connections, by the system's doing, and stays silent.
class SilentPeer {
 public:
  explicit SilentPeer(const char* host = "127.0.0.1", uint16_t port = 0) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    inet_pton(AF_INET, host, &address.sin_addr);
    const int on = 1;
    setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
    EXPECT_EQ(bind(listener_, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
    EXPECT_EQ(listen(listener_, 8), 0);
    socklen_t size = sizeof(address);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    url_ = "http://" + std::string(host) + ":" + std::to_string(port_);
  }
  ~SilentPeer() { close(listener_); }
  SilentPeer(const SilentPeer&) = delete;

  uint16_t port() const { return port_; }
  const std::string& url() const { return url_; }

 protected:
  const int listener_ = socket(AF_INET, SOCK_STREAM, 0);

 private:
  uint16_t port_;
  std::string url_;
};

// HTTP/2 frames. Their stream is filled in when they are sent.
namespace frames {

enum Type : char { DATA = 0, HEADERS = 1, RESET = 3, SETTINGS = 4, PING = 6 };
constexpr int END = 1;  // of the stream
constexpr int ACK = 1;

inline std::string frame(Type type, int flags, std::string_view payload) {
  std::string out;
  base::put_be32(out, static_cast<uint32_t>(payload.size() << 8 | type));
  out += static_cast<char>(flags);
  return out.append(4, '\0').append(payload);
}

inline std::string headers(const std::vector<std::pair<std::string, std::string>>& fields,
                           int flags = 0) {
  std::string block;
  for (const auto& [name, value] : fields) {
    block += '\0';
    for (const std::string& text : {name, value}) {
      block += static_cast<char>(text.size());
      block += text;
    }
  }
  return frame(HEADERS, flags | 4, block);
}

// The end of an answer, or all of it.
inline std::string trailers(int status, const std::string& text = "") {
  return headers({{"grpc-status", std::to_string(status)}, {"grpc-message", text}}, END);
}

inline std::string message(std::string_view bytes, bool is_compressed = false) {
  std::string out(1, is_compressed ? '\1' : '\0');
  base::put_be32(out, static_cast<uint32_t>(bytes.size()));
  return frame(DATA, 0, out.append(bytes));
}

}  // namespace frames

// Answers every call with the same frames, whatever is asked, and then closes the connection if it
// is told to. One connection at a time.
class ScriptedPeer : public SilentPeer {
 public:
  enum class Answers { AT_ONCE, AFTER_THE_REQUEST };

  explicit ScriptedPeer(std::string script, bool closes = false,
                        Answers answers = Answers::AFTER_THE_REQUEST,
                        const char* host = "127.0.0.1", uint16_t port = 0)
      : SilentPeer(host, port), script_(std::move(script)), closes_(closes), answers_(answers) {
    thread_ = std::thread([this] {
      for (int connection; (connection = accept(listener_, nullptr, nullptr)) >= 0;) {
        if (set_connection(connection)) serve(connection);
        set_connection(-1);
        close(connection);
      }
    });
  }
  ~ScriptedPeer() {
    {
      const std::lock_guard lock(mutex_);
      is_stopping_ = true;
      shutdown(connection_, SHUT_RDWR);
    }
    shutdown(listener_, SHUT_RDWR);
    thread_.join();
  }

 private:
  bool set_connection(int connection) {
    const std::lock_guard lock(mutex_);
    connection_ = connection;
    return !is_stopping_;
  }

  static bool read_whole(int connection, std::string& out) {
    return out.empty() || recv(connection, out.data(), out.size(), MSG_WAITALL) ==
                              static_cast<ssize_t>(out.size());
  }

  // Frames, each on the stream that `id` names.
  static void write(int connection, std::string bytes, std::string_view id) {
    for (size_t at = 0; at < bytes.size(); at += 9 + (base::load_be32(&bytes[at]) >> 8))
      bytes.replace(at + 5, 4, id);
    EXPECT_LT(bytes.size(), 60'000U);  // fits in the windows that every connection begins with
    send(connection, bytes.data(), bytes.size(), MSG_NOSIGNAL);
  }

  void serve(int connection) {
    using namespace frames;
    const int on = 1;
    setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    constexpr std::string_view WHOLE_CONNECTION("\0\0\0\0", 4);
    std::string head(24, '\0');
    if (!read_whole(connection, head)) return;
    write(connection, frame(SETTINGS, 0, ""), WHOLE_CONNECTION);
    head.resize(9);
    while (read_whole(connection, head)) {
      std::string payload(base::load_be32(head.data()) >> 8, '\0');
      if (!read_whole(connection, payload)) return;
      const char type = head[3];
      const bool has_flag = (head[4] & 1) != 0;  // ACK or END
      if (type == SETTINGS && !has_flag)
        write(connection, frame(SETTINGS, ACK, ""), WHOLE_CONNECTION);
      if (type == PING && !has_flag) write(connection, frame(PING, ACK, payload), WHOLE_CONNECTION);
      if (answers_ == Answers::AT_ONCE ? type == HEADERS : type == DATA && has_flag) {
        write(connection, script_, std::string_view(head).substr(5));
        if (closes_) return;
      }
    }
  }

  const std::string script_;
  const bool closes_;
  const Answers answers_;
  std::thread thread_;
  std::mutex mutex_;
  int connection_ = -1;  // guarded by `mutex_`, as is the next
  bool is_stopping_ = false;
};

// Serves generated services, whose methods run on threads of their own.
class ServicePeer {
 public:
  explicit ServicePeer(std::initializer_list<grpc::Service*> services) {
    grpc::ServerBuilder builder;
    int port = 0;
    builder.AddListeningPort("127.0.0.1:0", grpc::InsecureServerCredentials(), &port);
    for (grpc::Service* service : services) builder.RegisterService(service);
    server_ = builder.BuildAndStart();
    url_ = "http://127.0.0.1:" + std::to_string(port);
  }
  ~ServicePeer() { server_->Shutdown(); }

  const std::string& url() const { return url_; }

 private:
  std::unique_ptr<grpc::Server> server_;
  std::string url_;
};

}  // namespace korvel::proto
