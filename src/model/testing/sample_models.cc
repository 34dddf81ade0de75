/*
 * Encodes ONNX models directly as protobuf fields. Messages are built from the inside out: an
 * inner one is a finished string before it becomes a field of the outer one. The builder's calls
 * append to a single string of graph fields, in call order, and `model` wraps that string at the
 * end. The sample models are chains of such calls, and an artifact sets a model beside a tokenizer
 * and a manifest that carries the hashes of both.
 */
#include "model/testing/sample_models.h"

#include <filesystem>
#include <fstream>
#include <random>

#include <fmt/ranges.h>

#include "base/hash.h"
#include "model/onnx/graph_file.h"

namespace korvel::model::samples {
namespace {

std::string field_of(uint32_t number, auto value) {
  std::string out;
  put_field(out, number, value);
  return out;
}

// The type holds a tensor type, which holds the element type and the shape. With empty
// `dimensions` the shape is left out, which declares the rank unknown rather than zero.
std::string value_info(std::string_view name, ElementType type, const std::string& dimensions) {
  const std::string shape = dimensions.empty() ? "" : field_of(2, dimensions);
  return field_of(1, name) + field_of(2, field_of(1, field_of(1, type) + shape));
}

std::string dimensions_of(const std::vector<uint64_t>& shape) {
  std::string dimensions;
  for (const uint64_t size : shape) dimensions += field_of(1, field_of(1, size));
  return dimensions;
}

// `values` must hold as many numbers as the product of `shape`. Their bytes are copied as they lie
// in memory, and ONNX reads raw data as little-endian.
template <typename Number>
std::string tensor(std::string_view name, ElementType type, const std::vector<uint64_t>& shape,
                   const std::vector<Number>& values) {
  std::string out;
  for (const uint64_t size : shape) out += field_of(1, size);
  const std::string_view raw(reinterpret_cast<const char*>(values.data()),
                             values.size() * sizeof(Number));
  return out + field_of(2, type) + field_of(8, name) + field_of(9, raw);
}

}  // namespace

GraphBuilder& GraphBuilder::field(uint32_t number, std::string_view bytes) {
  put_field(graph_, number, bytes);
  return *this;
}

GraphBuilder& GraphBuilder::input(std::string_view name, ElementType type,
                                  std::vector<uint64_t> shape) {
  // Named dimensions stand for any size, but inputs that share a name are declared to agree in it.
  const std::string free = field_of(1, field_of(2, "batch")) + field_of(1, field_of(2, "length"));
  return field(11, value_info(name, type, shape.empty() ? free : dimensions_of(shape)));
}

GraphBuilder& GraphBuilder::output(std::string_view name, ElementType type,
                                   std::vector<uint64_t> shape) {
  return field(12, value_info(name, type, dimensions_of(shape)));
}

GraphBuilder& GraphBuilder::floats(std::string_view name, std::vector<uint64_t> shape,
                                   const std::vector<float>& values) {
  return field(5, tensor(name, FLOAT, shape, values));
}

GraphBuilder& GraphBuilder::integers(std::string_view name, const std::vector<int64_t>& values) {
  return field(5, tensor(name, INT64, {values.size()}, values));
}

// ONNX wants each node behind those whose outputs it reads, so calls must come in that order.
// Inputs are matched by position.
GraphBuilder& GraphBuilder::node(std::string_view operation, std::vector<std::string> inputs,
                                 std::string_view output, std::vector<Attribute> attributes) {
  constexpr uint64_t INTEGER_ATTRIBUTE = 2;
  std::string node;
  for (const std::string& input : inputs) node += field_of(1, input);
  node += field_of(2, output) + field_of(4, operation);
  for (const auto& [name, value] : attributes)
    node += field_of(5, field_of(1, name) + field_of(3, value) + field_of(20, INTEGER_ATTRIBUTE));
  return field(1, node);
}

std::string GraphBuilder::model() const {
  constexpr uint64_t FORMAT_VERSION = 8;
  // From set 13 on, ReduceSum takes its axes as an input instead of an attribute, as the models
  // below pass them.
  constexpr uint64_t OPERATOR_SET = 14;
  return field_of(1, FORMAT_VERSION) + field_of(7, graph_ + field_of(2, "sample")) +
         field_of(8, field_of(2, OPERATOR_SET));
}

// The table needs at least one row, and all rows the width of the first. Ids of shape 2 by 3 into
// rows of 4 values give "rows" the shape 2 by 3 by 4.
GraphBuilder lookup_graph(const Table& table) {
  std::vector<float> values;
  for (const std::vector<float>& row : table) values.insert(values.end(), row.begin(), row.end());
  return GraphBuilder()
      .input("input_ids")
      .floats("table", {table.size(), table[0].size()}, values)
      .node("Gather", {"table", "input_ids"}, "rows");
}

std::string lookup_model(const Table& table) { return lookup_graph(table).output("rows").model(); }

// A token counts only where both its mask and its type id are 1. With token values 0, 1, 2, ids 1
// 2 2, types 0 1 1 and mask 1 1 0, the score is 2.
std::string summing_model(const std::vector<float>& token_values) {
  return GraphBuilder()
      .input("input_ids")
      .input("attention_mask")
      .input("token_type_ids")
      .floats("table", {token_values.size()}, token_values)
      .integers("positions", {1})
      .node("Gather", {"table", "input_ids"}, "values")
      .node("Mul", {"attention_mask", "token_type_ids"}, "counts")
      .node("Cast", {"counts"}, "factors", {{"to", FLOAT}})
      .node("Mul", {"values", "factors"}, "counted")
      .node("ReduceSum", {"counted", "positions"}, "score")
      .output("score")
      .model();
}

std::string encoder_model(size_t vocabulary, size_t width, size_t layers, bool pooled) {
  std::mt19937 random(7);
  GraphBuilder graph;
  // Returns the name it was given, so that a call can stand among a node's inputs.
  const auto weights = [&](const std::string& name, size_t rows, size_t columns) {
    std::vector<float> values(rows * columns);
    // From -0.1 to 0.1 in steps of 0.0001. The generator's seed is fixed, so the weights are the
    // same in each run.
    for (float& value : values) value = (static_cast<float>(random() % 2001) - 1000) / 10'000;
    graph.floats(name, {rows, columns}, values);
    return name;
  };
  graph.input("input_ids")
      .node("Gather", {weights("table", vocabulary, width), "input_ids"}, "state0");
  // Each layer adds its change to the state it began with, and the sum is the next layer's input.
  // With zero layers the looked-up rows are the last state.
  for (size_t layer = 0; layer < layers; ++layer) {
    const auto own = [&](std::string_view name) { return fmt::format("{}{}", name, layer); };
    graph.node("MatMul", {own("state"), weights(own("widen"), width, 4 * width)}, own("wide"))
        .node("Tanh", {own("wide")}, own("bent"))
        .node("MatMul", {own("bent"), weights(own("narrow"), 4 * width, width)}, own("change"))
        .node("Add", {own("state"), own("change")}, fmt::format("state{}", layer + 1));
  }
  const std::string last_state = fmt::format("state{}", layers);
  if (!pooled) return graph.output(last_state).model();
  // Without the summed dimension the state is batch by width, which the head turns into one
  // column. No mask is read, so padding counts too.
  return graph.integers("positions", {1})
      .node("ReduceSum", {last_state, "positions"}, "sum", {{"keepdims", 0}})
      .node("MatMul", {"sum", weights("head", width, 1)}, "score")
      .output("score")
      .model();
}

// A word's id is its place in `words`, which can't be empty. The words enter the JSON unescaped,
// so they must hold no quotes or backslashes.
std::string word_tokenizer(const std::vector<std::string>& words, std::string_view options) {
  std::vector<std::string> entries;
  for (const std::string& word : words)
    entries.push_back(fmt::format("\"{}\": {}", word, entries.size()));
  return fmt::format(
      R"({{{} "normalizer": {{"type": "Lowercase"}}, "pre_tokenizer": {{"type": "BertPreTokenizer"}},
          "model": {{"type": "WordPiece", "unk_token": "{}", "continuing_subword_prefix": "##",
                     "max_input_chars_per_word": 100, "vocab": {{{}}}}}}})",
      options, words[0], fmt::join(entries, ", "));
}

std::string Artifact::manifest() const {
  // Hashed anew at each call: after a change to the model or tokenizer, the manifest must be
  // written again to match.
  return fmt::format(R"({{"name": "sample", "version": "1", "dim": {}, "license": "none",
                         "model_blake3": "{}", "tokenizer_blake3": "{}", {}}})",
                     dim, base::blake3(model).to_hex(), base::blake3(tokenizer).to_hex(), goldens);
}

std::string Artifact::write(const std::string& directory) const {
  std::filesystem::create_directories(directory);
  std::ofstream(directory + "/model.onnx") << model;
  std::ofstream(directory + "/tokenizer.json") << tokenizer;
  std::ofstream(directory + "/manifest.json") << manifest();
  return directory;
}

}  // namespace korvel::model::samples
