// Small models for tests and benchmarks, written as ONNX by hand, and directories that hold them.
// Those that only look up rows of a table give the same bits on every processor.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace korvel::model::samples {

enum ElementType : uint64_t { FLOAT = 1, INT32 = 6, INT64 = 7, DOUBLE = 11 };

class GraphBuilder {
 public:
  struct Attribute {
    std::string name;
    int64_t value;
  };

  // Without a shape it has two free dimensions.
  GraphBuilder& input(std::string_view name, ElementType type = INT64,
                      std::vector<uint64_t> shape = {});
  GraphBuilder& output(std::string_view name, ElementType type = FLOAT,
                       std::vector<uint64_t> shape = {});
  GraphBuilder& floats(std::string_view name, std::vector<uint64_t> shape,
                       const std::vector<float>& values);
  GraphBuilder& integers(std::string_view name, const std::vector<int64_t>& values);
  GraphBuilder& node(std::string_view operation, std::vector<std::string> inputs,
                     std::string_view output, std::vector<Attribute> attributes = {});
  // A field of the graph that the calls above can't make.
  GraphBuilder& field(uint32_t number, std::string_view bytes);

  std::string model() const;

 private:
  std::string graph_;
};

using Table = std::vector<std::vector<float>>;

// Has "table", the input "input_ids", and as "rows" the table's row for each token.
GraphBuilder lookup_graph(const Table& table);
// That with "rows" as its output: an embedder, or a sparse model.
std::string lookup_model(const Table& table);
// A reranker: the sum of the values of the second text's tokens.
std::string summing_model(const std::vector<float>& token_values);
// An encoder of dense layers with random weights; pooled, it gives one score a row.
std::string encoder_model(size_t vocabulary, size_t width, size_t layers, bool pooled);

// Lower-cases and splits as BERT does. The first word has id 0 and stands for unknown ones.
// `options` are further members of the file's object, each with a comma behind it.
std::string word_tokenizer(const std::vector<std::string>& words, std::string_view options = "");

// Golden outputs that every slot accepts of every model.
inline constexpr std::string_view BLANK_GOLDENS =
    R"("golden_vectors": [], "golden_expansions": [{"input": "", "terms": [], "weights": []}],
       "golden_reranks": [{"query": "", "docs": [], "scores": []}])";

struct Artifact {
  std::string model;
  std::string tokenizer;
  uint64_t dim = 0;
  std::string goldens = std::string(BLANK_GOLDENS);

  std::string manifest() const;
  // Makes the directory, and returns its path.
  std::string write(const std::string& directory) const;
};

}  // namespace korvel::model::samples
