/*
 * Runs channels and model clients against peers on loopback addresses and checks what a caller
 * sees when a connection can't be made, is abandoned halfway, or breaks. Refused connections need
 * no peer at all. The other tests hold the listening side themselves, so that they decide when it
 * answers, hangs or goes away.
 */
#include "proto/client/rpc_channel.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "proto/client/model_client.h"
#include "proto/testing/rpc_client_peers.h"

namespace korvel::proto {
namespace {

using namespace std::chrono_literals;

TEST(RpcChannelTest, SaysWhyThereIsNoConnection) {
  // These texts come back through connect() unchanged, before any channel exists. 65536 is one
  // more than the largest port.
  const std::pair<const char*, const char*> cases[] = {
      {"127.0.0.1:50051", "invalid URL: no scheme"},
      {"", "invalid URL: no scheme"},
      {"unix:///run/node", "invalid URL: the scheme is not http"},
      {"https://127.0.0.1:50051", "https is not supported, only http"},
      {"http://", "invalid URL: bad host"},
      {"http:///path", "invalid URL: bad host"},
      {"http://two words", "invalid URL: bad host"},
      {"http://user@host", "invalid URL: bad host"},
      {"http://HTTP://host:1", "invalid URL: bad port"},
      {"http://host:65536", "invalid URL: bad port"},
      {"http://[::1]x", "invalid URL: bad host"},
  };
  for (const auto& [url, error] : cases) EXPECT_EQ(RpcChannel::connect(url).error(), error) << url;

  // Nobody listens there, and nobody has to wait to be told.
  for (const char* url : {"http://127.1.1.1", "HTTP://127.1.1.1/path:90", "http://127.1.1.1:80"}) {
    // All three mean port 80: by default, because ":90" is part of the path, or as given.
    const auto channel = RpcChannel::connect(url);
    ASSERT_FALSE(channel);
    EXPECT_NE(channel.error().find("127.1.1.1:80"), std::string::npos) << channel.error();
    EXPECT_NE(channel.error().find("Connection refused"), std::string::npos) << channel.error();
  }
}

// A node that hangs and goes on later must not keep the connections that nobody waits for any more.
TEST(RpcChannelTest, AbandonedConnectionsAreClosed) {
  struct HangingPeer : SilentPeer {
    int accept_one() const { return accept(listener_, nullptr, nullptr); }
  };
  HangingPeer peer;
  // The channel and the client are temporaries, so from here on the call alone keeps the
  // connection in use.
  std::optional call = ModelServiceClient(*RpcChannel::open(peer.url())).get_model_info({});
  const int connection = peer.accept_one();
  char bytes[1000];
  EXPECT_GT(recv(connection, bytes, sizeof(bytes), 0), 0);  // now only the peer is waited for
  // The channel is still connecting, as the peer has sent no settings yet.
  call.reset();
  // An empty SETTINGS frame is all a server has to open with, so the connection comes up now,
  // after its call has gone.
  const std::string settings = frames::frame(frames::SETTINGS, 0, "");
  send(connection, settings.data(), settings.size(), MSG_NOSIGNAL);
  // A connection left open makes recv() fail with EAGAIN after 20 seconds of silence, and the test
  // with it, instead of hanging.
  const timeval patience{.tv_sec = 20, .tv_usec = 0};
  setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
  ssize_t received;
  do received = recv(connection, bytes, sizeof(bytes), 0);
  while (received > 0);
  EXPECT_TRUE(received == 0 || errno == ECONNRESET) << errno;
  close(connection);
  EXPECT_EQ(RpcChannel::connect(peer.url(), 50ms).error(), "timeout");
}

TEST(RpcChannelTest, ConnectsAgainForTheNextCall) {
  const std::string script =
      frames::headers({{":status", "200"}, {"content-type", "application/grpc"}}) +
      frames::message("") + frames::trailers(0);
  // An address that no other test uses, so that the port stays free.
  const std::string host = fmt::format("127.2.{}.{}", getpid() >> 8 & 255, getpid() & 255);
  // Port 0 lets the system choose; later rounds pass that port again, since the client keeps its
  // URL.
  const auto start = [&](uint16_t port) {
    return std::make_unique<ScriptedPeer>(script, false, ScriptedPeer::Answers::AFTER_THE_REQUEST,
                                          host.c_str(), port);
  };
  auto peer = start(0);
  const uint16_t port = peer->port();
  const auto client = *ModelServiceClient::connect(peer->url());
  for (int round = 0; round < 3; ++round) {
    EXPECT_TRUE(client.get_model_info({}).result());
    peer.reset();
    // More than one failure in a row, so that a pause between the library's attempts would show in
    // the next round's first call.
    for (int i = 0; i < 3; ++i) {
      const auto result = client.get_model_info({}).result();
      ASSERT_FALSE(result);
      EXPECT_EQ(result.error().status.error_code(), grpc::StatusCode::UNAVAILABLE);
    }
    peer = start(port);
  }
}

}  // namespace
}  // namespace korvel::proto
