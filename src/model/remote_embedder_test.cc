/*
 * Tests RemoteEmbedder against an RPC server in the same process, whose model service takes its
 * cues from the texts it is sent. Endpoint's atomics let a test change the answers while the
 * server runs, and setting released ends the calls that hang. Covered are failed and incomplete
 * answers, endpoints that are refused, and callers queued behind a call that never returns.
 */
#include "model/remote_embedder.h"

#include <atomic>
#include <future>
#include <thread>

#include <gmock/gmock.h>

#include "proto/server/rpc_server.h"

namespace korvel::model {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using TextList = std::vector<std::string_view>;

// Embeds a text as its length, but for the texts that tell it to misbehave.
struct Endpoint final : proto::ModelService {
  grpc::Status embed(v1::EmbedRequest& request, v1::EmbedResponse& response) override {
    for (const std::string& text : request.texts()) {
      if (text == "fail") return {grpc::StatusCode::INTERNAL, "out of order"};
      if (text == "hang") {
        ++hung_calls;
        // Blocks for as long as released is false, and returns at once if it has been set before.
        released.wait(false);
      }
      if (text != "skip") response.add_embeddings()->add_values(text.size());
    }
    return grpc::Status::OK;
  }
  grpc::Status get_model_info(v1::GetModelInfoRequest&,
                              v1::GetModelInfoResponse& response) override {
    if (is_silent) released.wait(false);
    response.set_name("far");
    response.set_dim(dim);
    return grpc::Status::OK;
  }
  // RemoteEmbedder uses neither this method nor the three below, so their answers are fixed.
  grpc::Status embed_tokens(v1::EmbedTokensRequest&, v1::EmbedTokensResponse&) override {
    return grpc::Status::CANCELLED;
  }
  grpc::Status expand_sparse(v1::ExpandSparseRequest&, v1::ExpandSparseResponse&) override {
    return grpc::Status::CANCELLED;
  }
  grpc::Status rerank(v1::RerankRequest&, v1::RerankResponse&) override {
    return grpc::Status::CANCELLED;
  }
  grpc::Status health(v1::HealthRequest&, v1::HealthResponse&) override {
    return grpc::Status::CANCELLED;
  }

  std::atomic<uint32_t> dim = 1;
  std::atomic<bool> is_silent = false;
  std::atomic<bool> released = false;
  std::atomic<int> hung_calls = 0;
};

class RemoteEmbedderTest : public testing::Test {
 protected:
  // This body runs before the members are destroyed, so handlers that still hang are let go before
  // the server is torn down. The store comes first, because a handler woken while the value is
  // false would go back to sleep.
  ~RemoteEmbedderTest() override {
    endpoint->released = true;
    endpoint->released.notify_all();
  }

  std::shared_ptr<Endpoint> endpoint = std::make_shared<Endpoint>();
  // Port 0 has the system pick a free port, which is known only after the start; address must
  // therefore be declared after server.
  std::unique_ptr<proto::RpcServer> server =
      proto::RpcServer::start("127.0.0.1:0", {.model = endpoint}).value();
  const std::string address = "127.0.0.1:" + std::to_string(server->port());
};

TEST_F(RemoteEmbedderTest, AFailedCallHarmsNoLaterOne) {
  // The long wait keeps a slow machine from turning these answers into timeouts. All calls share
  // one embedder, so each also shows that the one before gave its turn back.
  const auto embedder = RemoteEmbedder::connect(address, {.answer = 60s}).value();
  EXPECT_EQ(embedder->info().name, "far");
  EXPECT_THAT(embedder->embed(TextList{"fail"}).error().message(), HasSubstr("out of order"));
  EXPECT_EQ(embedder->embed(TextList{"a", "skip", "b"}).error().message(),
            "model output: endpoint returned 2 embeddings for 3 inputs");
  EXPECT_EQ(embedder->embed(TextList{"a", "bcd"}).value(),
            (std::vector<std::vector<float>>{{1}, {3}}));
}

TEST_F(RemoteEmbedderTest, RefusesEndpointsThatCannotServe) {
  const auto refusal = [](const std::string& endpoint, RemoteWaits waits = {}) {
    return RemoteEmbedder::connect(endpoint, waits).error().message();
  };
  EXPECT_THAT(refusal("127.0.0.1:1"), HasSubstr("connecting to http://127.0.0.1:1: "));
  EXPECT_THAT(refusal("https://" + address), HasSubstr("connecting to https://"));
  endpoint->dim = 0;
  EXPECT_EQ(refusal(address),
            "model output: endpoint reports dim 0 — it does not serve the embed slot");
  // Comes last, since the handler then blocks until the fixture is destroyed.
  endpoint->is_silent = true;
  EXPECT_THAT(refusal(address, {.connect = 50ms}), HasSubstr("did not answer connect within 50ms"));
}

TEST_F(RemoteEmbedderTest, ThoseWhoWaitFailWithTheCallThatHangs) {
  const auto embedder = RemoteEmbedder::connect(address).value();
  std::vector<std::future<std::string>> callers;
  // One caller at a time gets the turn and the rest queue behind it. If each waited out its own 2
  // seconds in line, 30 of them would take a minute.
  for (int i = 0; i < 30; ++i) {
    callers.push_back(std::async(
        std::launch::async, [&] { return embedder->embed(TextList{"hang"}).error().message(); }));
  }
  for (auto& caller : callers)
    EXPECT_THAT(caller.get(), HasSubstr("remote embed did not answer within 2s"));
  // One, unless the machine was too busy to start all callers within a wait.
  EXPECT_LT(endpoint->hung_calls, 10);
  // The hung handler hasn't been released yet. This caller arrives after the timeout was counted,
  // so it is granted a turn and gets its answer.
  EXPECT_TRUE(embedder->embed(TextList{"a"}));
}

}  // namespace
}  // namespace korvel::model
