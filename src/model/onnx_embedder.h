// Texts to vectors of length 1: the mean of an encoder's last hidden state over a text's tokens.
// The order of the arithmetic is part of what golden vectors pin.
//
// Threads: any number may embed at once.
#pragma once

#include <string>
#include <vector>

#include "model/local_model.h"

namespace korvel::model {

using Embeddings = std::vector<std::vector<float>>;

class OnnxEmbedder {
 public:
  // Succeeds only if the model reproduces its golden vectors.
  static Result<OnnxEmbedder> load(const std::string& directory);

  const ModelManifest& manifest() const { return model_.manifest(); }

  // One vector of the manifest's `dim` for each text; all zeros for a text without tokens.
  Result<Embeddings> embed(Texts texts, Batching batching = Batching::Sliced) const;

 private:
  explicit OnnxEmbedder(LocalModel model) : model_(std::move(model)) {}

  Status verify_goldens() const;

  LocalModel model_;
};

}  // namespace korvel::model
