/*
 * Checks against a peer in the same process that a response of exactly the size limit arrives and
 * one byte more is refused, and that failed connections name their server.
 */
#include "cli/server_connection.h"

#include <gtest/gtest.h>

#include "korvel/v1/data_service.grpc.pb.h"
#include "proto/testing/rpc_client_peers.h"

namespace korvel::cli {
namespace {

// Answers with as many bytes as `k` says.
class QueryPeer : public v1::DataService::Service {
 public:
  grpc::Status Query(grpc::ServerContext*, const v1::QueryRequest* request,
                     v1::QueryResponse* response) override {
    std::string& term = *response->add_analyzed_terms();
    // Leaves 16 bytes for the field's tag and length, so k must be at least 16. The next line
    // measures what they really take and fills up the rest, which makes the encoded response
    // exactly k bytes long.
    term.assign(request->k() - 16, 'x');
    term.append(request->k() - response->ByteSizeLong(), 'x');
    return grpc::Status::OK;
  }
};

TEST(ServerConnectionTest, TakesLargeResponsesAndNamesTheServerItCannotReach) {
  QueryPeer service;
  proto::ServicePeer peer({&service});
  const auto client = connect_data_service(peer.url());
  ASSERT_TRUE(client);
  v1::QueryRequest request;
  request.set_k(32 << 20);
  EXPECT_EQ(client->query(request).result()->ByteSizeLong(), request.k());
  request.set_k(request.k() + 1);
  const auto refused = client->query(request).result();
  ASSERT_FALSE(refused);
  EXPECT_TRUE(ErrorChain(refused.error()).messages()[0].starts_with("status: OUT_OF_RANGE, "));

  // Text without a scheme fails as a URL.
  EXPECT_EQ(connect_data_service("a node").error().report(),
            "Error: connecting to a node\n\nCaused by:\n    invalid URL: no scheme\n");
  const auto down = connect_namespace_service("http://127.1.1.1:1");
  ASSERT_FALSE(down);
  EXPECT_EQ(down.error().messages()[0], "connecting to http://127.1.1.1:1");
}

}  // namespace
}  // namespace korvel::cli
