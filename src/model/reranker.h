// Scores how well documents answer a query, by a cross-encoder that reads each together with the
// query. A score is the model's raw output: it can be negative, and compares only with scores of
// the same model.
//
// Threads: any number may score at once.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "model/local_model.h"

namespace korvel::model {

class Reranker {
 public:
  // Succeeds only if the model has golden scores and reproduces them.
  static Result<Reranker> load(const std::string& directory);

  const ModelManifest& manifest() const { return model_.manifest(); }

  // One score for each document, in their order.
  Result<std::vector<float>> rerank(std::string_view query, Texts documents,
                                    Batching batching = Batching::Sliced) const;

 private:
  explicit Reranker(LocalModel model) : model_(std::move(model)) {}

  Status verify_goldens() const;

  LocalModel model_;
};

}  // namespace korvel::model
