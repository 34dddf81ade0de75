/*
 * Runs the three kinds of local models on tiny graphs whose outputs can be worked out by hand.
 * Most tests write an artifact to a temporary directory, load a slot from it and compare values or
 * the text of the refusal. A word's place in the tokenizer's list is its id, and that id picks its
 * row in a model's table. Loading also runs the golden inputs, so wrong shapes and changed bits
 * are refused there.
 */
#include "model/local_model.h"

#include <cmath>
#include <fstream>
#include <random>

#include <gmock/gmock.h>

#include "base/hex.h"
#include "base/testing/temp_dir.h"
#include "model/onnx/graph_file.h"
#include "model/onnx_embedder.h"
#include "model/reranker.h"
#include "model/sparse_expander.h"
#include "model/testing/sample_models.h"

namespace korvel::model {
namespace {

using namespace samples;
using testing::ElementsAre;
using testing::HasSubstr;
using TextList = std::vector<std::string_view>;

const std::string WORDS = word_tokenizer({"[UNK]", "a", "b"});
// "a" has {3, 4}, of length 5, and "a" with "b" sums to {4, 0}, so the unit vectors are {0.6, 0.8}
// and {1, 0}. The unknown word's {9, 9} would bend a result that took it in.
const Table ROWS = {{9, 9}, {3, 4}, {1, -4}};

template <typename Slot>
Result<Slot> load(const Artifact& artifact) {
  base::TempDir directory;
  return Slot::load(artifact.write(directory.path()));
}

template <typename Value>
std::string refusal(const Result<Value>& result) {
  return result ? "no refusal" : result.error().message();
}

TEST(OnnxEmbedder, PoolsTheTokensOfEachTextAndNoPadding) {
  const auto embedder = load<OnnxEmbedder>({lookup_model(ROWS), WORDS, 2});
  ASSERT_TRUE(embedder) << refusal(embedder);
  // The capital A counts as "a": as an unknown word it would make the sum {10, 5}. The empty text
  // has no token to pool and stays {0, 0}.
  EXPECT_EQ(embedder->embed(TextList{"a", "A b", ""}).value(),
            (Embeddings{{0.6f, 0.8f}, {1, 0}, {0, 0}}));
  EXPECT_EQ(embedder->embed({}).value(), Embeddings());

  // Many slices, and only the first 512 tokens of a text.
  std::string long_text;
  // Tokens 513 to 600 are "b": were they pooled too, the sum would be {1624, 1696}, which doesn't
  // point along {3, 4}.
  for (int i = 0; i < 600; ++i) long_text += i < 512 ? "a " : "b ";
  // With 512 positions a row, a slice holds 4096 / 512 = 8 rows, so 50 texts take seven slices.
  // Each short text has 510 positions of padding to ignore.
  TextList texts(50, "a b");
  texts[37] = long_text;
  Embeddings expected(50, {1, 0});
  expected[37] = {0.6f, 0.8f};
  EXPECT_EQ(embedder->embed(texts).value(), expected);
}

TEST(LocalModel, RunsALargeCallInSlicesOfTheCallsLength) {
  base::TempDir directory;
  Artifact{lookup_model(ROWS), WORDS, 2}.write(directory.path());
  const auto model =
      LocalModel::load(directory.path(), ModelManifest::load(directory.path()).value()).value();
  TextList texts(2000, "a");
  // The longest text sets the length for the whole call, so slices without it have 5 positions
  // too.
  texts.back() = "a a a a a";
  const auto shapes = [&](Batching batching) {
    std::vector<std::vector<size_t>> shapes;
    EXPECT_TRUE(model.run(model.tokenizer().encode(texts).value(), batching,
                          [&](const Slice& slice) -> Result<bool> {
                            shapes.push_back(slice.output.shape);
                            return true;
                          }));
    return shapes;
  };
  // 4096 / 5 gives 819 rows, and 2000 - 2 * 819 leaves 362 for the last slice.
  EXPECT_THAT(shapes(Batching::Sliced),
              ElementsAre(ElementsAre(819, 5, 2), ElementsAre(819, 5, 2), ElementsAre(362, 5, 2)));
  EXPECT_THAT(shapes(Batching::Whole), ElementsAre(ElementsAre(2000, 5, 2)));
}

TEST(OnnxEmbedder, TakesGraphsOfOtherMakersAndWithFixedInputs) {
  const std::string written_elsewhere = *base::parse_hex(
      "08083a650a190a01740a09696e7075745f69647312017922064761746865721201672a1b0802080210014201744a"
      "10000000000000000000004040000080405a1d0a09696e7075745f69647312100a0e0807120a0a031201420a0312"
      "015362090a017912040a0208014202100e");
  // The graph is declared for one row of 128 ids, but the test passes two short texts at once. Its
  // table is an input that also has values in the graph, so nothing must be fed for it.
  const std::string fixed = GraphBuilder()
                                .input("input_ids", INT32, {1, 128})
                                .input("table", FLOAT, {2, 2})
                                .floats("table", {2, 2}, {0, 0, 3, 4})
                                .node("Gather", {"table", "input_ids"}, "rows")
                                .output("rows", FLOAT, {1, 128, 2})
                                .model();
  for (const std::string& model : {written_elsewhere, fixed}) {
    const auto embedder = load<OnnxEmbedder>({model, WORDS, 2});
    ASSERT_TRUE(embedder) << refusal(embedder);
    EXPECT_EQ(embedder->embed(TextList{"a", "a a"}).value(), Embeddings(2, {0.6f, 0.8f}));
  }
}

TEST(OnnxEmbedder, RefusesGraphsThatDoNotSuit) {
  std::string external, attribute, node;
  // These are field numbers of ONNX's protobuf messages: a tensor has its name in 8 and its data
  // location in 14, where 1 means external. Wrapped in an attribute and a node, the tensor sits
  // where a look at the graph's own tensors alone would miss it.
  put_field(external, 8, "weights");
  put_field(external, 14, 1);
  put_field(attribute, 5, external);
  put_field(node, 5, attribute);
  const std::string outside = "onnx runtime: tensor \"weights\" has its data outside model.onnx";

  // Flatten drops an axis, Concat gives two positions for one token, and three columns don't fit
  // the dimension 2. Where a text stops after "onnx runtime: ", the rest is left open and only the
  // start is compared.
  const std::pair<GraphBuilder, std::string> cases[] = {
      {lookup_graph(ROWS).output("rows").field(5, external), outside},
      {lookup_graph(ROWS).output("rows").field(1, node), outside},
      {lookup_graph(ROWS).output("rows").field(1, "\xff"),
       "onnx runtime: model.onnx is not an ONNX graph"},
      {lookup_graph(ROWS).node("Unheard", {"rows"}, "y").output("y"), "onnx runtime: "},
      {lookup_graph(ROWS).input("position_ids").output("rows"),
       "model output: graph declares input position_ids but nothing was fed for it"},
      {lookup_graph(ROWS).node("Abs", {"rows"}, "y").output("rows").output("y"),
       "model output: expected a single output, graph produced 2"},
      {lookup_graph(ROWS).node("Cast", {"rows"}, "y", {{"to", DOUBLE}}).output("y", DOUBLE),
       "onnx runtime: the output has element type 11"},
      {lookup_graph(ROWS).node("Flatten", {"rows"}, "y").output("y"),
       "model output: expected last_hidden_state [1, seq, dim], got [1, 2]"},
      {lookup_graph(ROWS).node("Concat", {"rows", "rows"}, "y", {{"axis", 1}}).output("y"),
       "model output: expected last_hidden_state [1, seq, dim], got [1, 2, 2]"},
      {lookup_graph({{1, 2, 3}, {1, 2, 3}}).output("rows"),
       "model output: expected last_hidden_state [1, seq, 2], got [1, 1, 3]"},
      // The token's id lies beyond the table.
      {lookup_graph({{1, 2}}).output("rows"), "onnx runtime: "},
  };
  for (const auto& [graph, message] : cases) {
    // The golden text "a" makes loading run the graph on one row of one token, hence the shapes in
    // the messages.
    const Artifact artifact{graph.model(), WORDS, 2, R"("golden_vectors": [["a", [0.6, 0.8]]])"};
    EXPECT_THAT(refusal(load<OnnxEmbedder>(artifact)), testing::StartsWith(message));
  }
}

TEST(OnnxPlan, SurvivesDamage) {
  const std::string good = lookup_model(ROWS);
  std::mt19937 random(5);
  for (size_t at = 0; at < good.size(); ++at) {
    EXPECT_FALSE(load_plan(good.substr(0, at))) << at;
    std::string damaged = good;
    // A flipped bit may leave a valid graph, so loading may succeed, but a refusal must be of the
    // Onnx kind. The fixed seed flips the same bits in each run.
    damaged[at] ^= 1 << random() % 8;
    const auto plan = load_plan(damaged);
    EXPECT_TRUE(plan || plan.error().is<ModelError::Onnx>());
  }
}

TEST(SparseExpander, WeighsEachTokenByItsHighestLogit) {
  const std::vector<std::string> words = {"[UNK]", "b", "abc", "ab", "[", "<s>"};
  // Columns stand for words. In "abc b" the term "b" gets max(3, 1) = 3 and weighs ln(1 + 3) =
  // 1.3862944; "[" gets 0.5, as NaN doesn't count, and weighs ln 1.5. The 5s belong to [UNK], <s>
  // and a seventh column without a word, and would lead the list if these weren't dropped.
  const Table logits = {{9, 9, 9, 9, 9, 9, 9}, {5, 1, 1, 1, NAN, 5, 5}, {0, 3, -1, 0, 0.5, 0, 0}};
  const auto expander = load<SparseExpander>({lookup_model(logits), word_tokenizer(words)});
  ASSERT_TRUE(expander) << refusal(expander);
  const float ln_2 = 0.6931472f;
  EXPECT_THAT(
      expander->expand(TextList{"abc b", "b", ""}).value(),
      ElementsAre(Expansion{{"b", 1.3862944f}, {"ab", ln_2}, {"abc", ln_2}, {"[", 0.4054651f}},
                  Expansion{{"ab", ln_2}, {"abc", ln_2}, {"b", ln_2}}, Expansion{}));
}

TEST(SparseExpander, KeepsThe400Heaviest) {
  std::vector<std::string> words;
  std::vector<float> logits;
  for (int i = 0; i < 1000; ++i) {
    words.push_back("w" + std::to_string(i));
    // The logits 1 to 1000 are all different and above 0, so the cut has one right answer: w999
    // down to w600.
    logits.push_back(i + 1);
  }
  const auto expander = load<SparseExpander>({lookup_model({logits}), word_tokenizer(words)});
  const Expansion expansion = expander.value().expand(TextList{"w0"}).value()[0];
  ASSERT_EQ(expansion.size(), 400);
  EXPECT_EQ(expansion.front().term, "w999");
  EXPECT_EQ(expansion.back().term, "w600");
}

TEST(Reranker, GivesTheRawScoreOfEachPair) {
  const auto reranker = load<Reranker>({summing_model({100, 2, -5}), WORDS});
  ASSERT_TRUE(reranker) << refusal(reranker);
  // "a a" scores 2 + 2 and "b" scores -5. The query's two "b" would add -10 if they counted, so
  // the scores show that only the document's tokens do.
  EXPECT_THAT(reranker->rerank("b b", TextList{"a a", "b", ""}).value(), ElementsAre(4, -5, 0));
  // This artifact has no goldens, so the wrong shape shows at the first call: one pair, two
  // tokens, two values each.
  EXPECT_EQ(refusal(load<Reranker>({lookup_model(ROWS), WORDS}).value().rerank("a", TextList{"b"})),
            "model output: expected logits [1, 1], got [1, 2, 2]");
}

TEST(LocalModel, OneChangedBitRefusesTheSlot) {
  const auto embedder = [](std::string golden) {
    return refusal(
        load<OnnxEmbedder>({lookup_model(ROWS), WORDS, 2,
                            R"("golden_vectors": [["a", [0.6, 0.8]], )" + golden + "]"}));
  };
  EXPECT_EQ(embedder(R"(["a\nb", [1, 0]])"), "no refusal");
  // As numbers 0 and -0 are equal; just the sign bit differs. The index is 1 because "a" is golden
  // 0.
  EXPECT_EQ(embedder(R"(["a\nb", [1, -0]])"),
            "golden vector 1 (\"a\\nb\") does not reproduce: component 1 is 0, pinned -0 — this "
            "host/runtime does not match the pinned configuration; refusing the slot");

  const auto expander = [](std::string goldens) {
    return refusal(load<SparseExpander>(
        {lookup_model({{0, 0}, {0, 3}}), WORDS, 2,
         R"("golden_vectors": [["", [0, 0]]], "golden_expansions": )" + goldens}));
  };
  EXPECT_EQ(expander(R"([["a", ["a"], [1.3862944]]])"), "no refusal");
  // 1.3862945 reads as the next float above the right weight; the other two cases pin another term
  // and none at all.
  for (const char* wrong :
       {R"([["a", ["a"], [1.3862945]]])", R"([["a", ["b"], [1.3862944]]])", R"([["a", [], []]])"}) {
    EXPECT_EQ(expander(wrong),
              "golden expansion 0 (\"a\") did not reproduce — refusing the sparse slot");
  }
  EXPECT_THAT(expander("[]"), HasSubstr("this is not a sparse artifact"));

  const auto reranker = [](std::string goldens) {
    return refusal(
        load<Reranker>({summing_model({0, 2, 3}), WORDS, 0,
                        R"("golden_vectors": [["", []]], "golden_reranks": )" + goldens}));
  };
  EXPECT_EQ(reranker(R"([["q", ["a", "b"], [2, 3]]])"), "no refusal");
  // 3.0000002 reads as the next float above 3, so the last bit counts here too.
  EXPECT_EQ(reranker(R"([["q", ["a", "b"], [2, 3.0000002]]])"),
            "golden rerank 0 (query \"q\") did not reproduce — refusing the rerank slot");
  EXPECT_THAT(reranker("[]"), HasSubstr("this is not a reranking artifact"));

  for (const std::string file : {"model.onnx", "tokenizer.json"}) {
    base::TempDir directory;
    Artifact{lookup_model(ROWS), WORDS, 2}.write(directory.path());
    // The temporary stream closes at the end of this statement, so the space is in the file before
    // loading. JSON allows a space at its end, so the tokenizer would still parse and the digest
    // alone tells the difference.
    std::ofstream(directory.file(file), std::ios::app) << ' ';
    EXPECT_THAT(refusal(OnnxEmbedder::load(directory.path())),
                HasSubstr("artifact `" + file + "` digest mismatch"));
  }
}

}  // namespace
}  // namespace korvel::model
