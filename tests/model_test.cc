// Nodes with models, and nodes that embed through them.
#include <cmath>
#include <fstream>
#include <future>

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "korvel/model/v1/model_service.pb.h"
#include "model/testing/sample_models.h"
#include "node.h"

namespace korvel::tests {
namespace {

using namespace model::samples;
using testing::ElementsAre;
using testing::HasSubstr;
namespace wire = model::v1;

// A token's place in the list is its id: pump 1, valve 2, oil 3, machine 4. The tables of the
// sample models below are indexed by these ids, so a change of order changes what every model
// answers.
const std::string WORDS = word_tokenizer({"[UNK]", "pump", "valve", "oil", "machine"});
const std::vector<std::string> MODEL_ROLES = {"--roles", "query,writer,indexer,model"};

class ModelClient : public proto::RpcClient<ModelClient> {
 public:
  explicit ModelClient(const Node& node) : RpcClient(proto::RpcChannel::open(node.url()).value()) {}

  template <typename Response, typename Request>
  Answer<Response> ask(const std::string& method, const Given<Request>& request) const {
    const std::string path = "/korvel.model.v1.ModelService/" + method;
    // Goes straight to result(), without the patience that NodeClient puts before it.
    return call<proto::PendingResponse<Response>>(path.c_str(), request.message).result();
  }
  auto embed(const Given<wire::EmbedRequest>& request) const {
    return ask<wire::EmbedResponse>("Embed", request);
  }
  auto expand(const Given<wire::ExpandSparseRequest>& request) const {
    return ask<wire::ExpandSparseResponse>("ExpandSparse", request);
  }
  auto rerank(const Given<wire::RerankRequest>& request) const {
    return ask<wire::RerankResponse>("Rerank", request);
  }
  auto info() const {
    // Both types are named because a string literal gives the compiler no Request to deduce.
    return ask<wire::GetModelInfoResponse, wire::GetModelInfoRequest>("GetModelInfo", "");
  }
};

class Models : public testing::Test {
 protected:
  // "pump" embeds to (1, 0) and "valve" to (0, 1); "machine" expands to "valve"; the reranker likes
  // oil.
  NodeConfig with_slots() const {
    // One row for each token read, one column for each token it may expand to. Only row 4,
    // machine, has a logit above zero, in column 2, valve.
    const Table logits = {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 3}};
    return {.flags = MODEL_ROLES,
            .settings = {
                {"model.embed.artifact_dir",
                 Artifact{lookup_model({{0, 0}, {1, 0}, {0, 1}}), WORDS, 2}.write(
                     directory_.file("embed"))},
                {"model.sparse.artifact_dir",
                 Artifact{lookup_model(logits), WORDS}.write(directory_.file("sparse"))},
                {"model.rerank.artifact_dir", Artifact{summing_model({0, 0, 0, 1, 0}), WORDS}.write(
                                                  directory_.file("rerank"))}}};
  }

  // The vector of d2 has length 1 as the others do, so its score against (0, 1) is plainly 0.8,
  // between d1 with 0 and d3 with 1.
  static void fill(const Node& node) {
    must(node.client().create_namespace("name: 'docs'"));
    must(node.client().write(R"(namespace: 'docs'
        documents {doc_id: 'd1' text: 'pump pump' vector: [1, 0]}
        documents {doc_id: 'd2' text: 'pump with oil' vector: [0.6, 0.8]}
        documents {doc_id: 'd3' text: 'valve' vector: [0, 1]})"));
  }

  static std::vector<std::string> ids(const Node& node, const std::string& query) {
    std::vector<std::string> ids;
    // The answer is named in the loop's own scope because the hits are references into it. A
    // refused query throws in must() instead of giving an empty list.
    for (const v1::QueryResponse answer = must(node.client().query("namespace: 'docs' " + query));
         const v1::Hit& hit : answer.hits())
      ids.push_back(hit.doc_id());
    return ids;
  }

  // Belongs to the fixture, so the artifacts outlive a Node in a test's body and are still there
  // when it restarts.
  base::TempDir directory_;
};

TEST_F(Models, EachSlotChangesAQuery) {
  Node node(with_slots());
  EXPECT_THAT(node.err(), HasSubstr("model: embed slot local (sample, dim 2)\nmodel: sparse slot "
                                    "local (sample)\nmodel: rerank slot local (sample)\n"));
  fill(node);
  EXPECT_THAT(ids(node, "vector_text: 'valve'"), ElementsAre("d3", "d2", "d1"));
  // No document contains machine. Only the expansion to valve can find d3.
  EXPECT_THAT(ids(node, "terms: 'machine' sparse: true"), ElementsAre("d3"));
  EXPECT_THAT(ids(node, "terms: 'pump'"), ElementsAre("d1", "d2"));
  // Text search alone puts d1 first. Both candidates reach the reranker although one hit is
  // wanted, and d2 wins with its one oil, 1 against 0.
  EXPECT_THAT(ids(node, "terms: 'pump' k: 1 rerank_depth: 2"), ElementsAre("d2"));
  EXPECT_THAT(ids(node, "terms: 'pump' k: 2 rerank_depth: 2"), ElementsAre("d2", "d1"));
  // Here only d1 is reranked, so d2 keeps its place behind it and its oil counts for nothing.
  EXPECT_THAT(ids(node, "terms: 'pump' rerank_depth: 1"), ElementsAre("d1", "d2"));

  const ModelClient client(node);
  // The weight is ln(1 + 3), from the logit 3 of the table.
  EXPECT_EQ(must(client.expand("texts: ['machine', '']")).ShortDebugString(),
            R"(expansions { terms: "valve" weights: 1.38629436 } expansions { })");
  // The scores count the oil in the passages alone: the query's own oil would make them 1 and 3.
  EXPECT_THAT(must(client.rerank("query: 'oil' passages: ['pump', 'oil oil']")).scores(),
              ElementsAre(0, 2));
  EXPECT_EQ(must(client.info()).identity().size(), 64);
}

TEST_F(Models, AnotherNodeEmbedsThroughAModelNodeAndOutlivesIt) {
  Node model_node(with_slots());
  // This node has neither the model role nor an artifact, so the order of hits expected below
  // needs vectors from the other node.
  Node node({.settings = {{"model.embed.endpoint", model_node.address()}}});
  fill(node);
  EXPECT_THAT(ids(node, "vector_text: 'valve'"), ElementsAre("d3", "d2", "d1"));
  // It doesn't pass the slot on.
  EXPECT_EQ(must(ModelClient(node).info()).dim(), 0);
  EXPECT_EQ(ModelClient(node).embed("texts: 'pump'").error().status.error_message(),
            "this node serves no embed slot");

  // A paused process does not answer but is not gone either, so the queries run into the time
  // limit for the remote embed.
  model_node.process().pause();
  std::vector<std::future<Answer<v1::QueryResponse>>> queries;
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 100; ++i) {
    // With std::launch::async each query has its own thread. The default policy could put them off
    // until get() and so run them one by one.
    queries.push_back(std::async(std::launch::async, [&] {
      return node.client().query("namespace: 'docs' vector_text: 'pump'");
    }));
  }
  // Needs no embedding, and must be answered while the others still wait for theirs.
  EXPECT_THAT(ids(node, "terms: 'valve'"), ElementsAre("d3"));
  for (auto& query : queries)
    EXPECT_THAT(query.get().error().status.error_message(),
                HasSubstr("remote embed did not answer within 2s"));
  // One after the other they would take 200 seconds.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(100));

  model_node.process().resume();
  // Asked repeatedly, since the first queries after the pause may still fail.
  EXPECT_TRUE(eventually(
      [&] { return node.client().query("namespace: 'docs' vector_text: 'pump'").has_value(); }));
}

// As docs/models.md describes it.
TEST_F(Models, ANodeGivesTheGoldensThatItThenProves) {
  // The 5 matches the number of tokens in WORDS, and both 8s are the dimension.
  Artifact encoder{encoder_model(5, 8, 2, false), WORDS, 8};
  const std::string path = encoder.write(directory_.file("encoder"));
  Node node({.flags = MODEL_ROLES, .settings = {{"model.embed.artifact_dir", path}}});
  const wire::EmbedResponse answer =
      must(ModelClient(node).embed("texts: ['pump oil valve', 'machine']"));
  const auto& first = answer.embeddings(0).values();
  std::vector<double> second(answer.embeddings(1).values().begin(),
                             answer.embeddings(1).values().end());
  // Captures by reference, so each call writes the values that `second` has at that moment.
  const auto pin = [&] {
    encoder.goldens = fmt::format(R"("golden_vectors": [["pump oil valve", {}], ["machine", {}]])",
                                  std::vector<double>(first.begin(), first.end()), second);
    encoder.write(path);
  };
  pin();
  // Throws if the node does not come up, so this line is the proof that exact goldens are
  // accepted.
  node.restart();

  // One step of a float is the smallest error there can be. The cast matters: a step of a double
  // would be far smaller and could vanish when read as a float.
  second[3] = std::nextafter(static_cast<float>(second[3]), 2.0f);
  pin();
  node.kill();
  // Run directly, since Node would throw on a failed start and the exit status is wanted here. The
  // data directory is free after the kill above.
  const Outcome refused =
      korva({"serve", "--data-dir", node.data_dir(), "--listen", "127.0.0.1:0", "--roles", "model"},
            {"KORVEL_MODEL__EMBED__ARTIFACT_DIR=" + path});
  EXPECT_EQ(refused.status, 1);
  // Goldens count from 0, so number 1 is the second, and the unchanged first one has passed.
  EXPECT_THAT(refused.err, HasSubstr("model embed artifact: golden vector 1 (\"machine\") does not "
                                     "reproduce: component 3 is "));
}

TEST_F(Models, ANodeWithoutTheRoleDoesNotLoadTheRuntime) {
  NodeConfig config = with_slots();
  // The artifact settings stay. Only the role is missing, so the test shows that settings alone do
  // not load the runtime.
  config.flags.clear();
  Node node(config);
  fill(node);
  EXPECT_THAT(
      node.client().query("namespace: 'docs' vector_text: 'pump'").error().status.error_message(),
      HasSubstr("vector_text needs an embed slot"));
  std::ifstream maps(fmt::format("/proc/{}/maps", node.process().pid()));
  const std::string mapped(std::istreambuf_iterator<char>(maps), {});
  // Proves that the map was read and that it names shared libraries. Without it, an empty file
  // would satisfy the next check.
  EXPECT_THAT(mapped, HasSubstr("libgrpc"));
  EXPECT_FALSE(mapped.contains("onnxruntime"));
}

}  // namespace
}  // namespace korvel::tests
