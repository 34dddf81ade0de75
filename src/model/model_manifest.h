// manifest.json of a model's directory: it names the model, pins the digests of the two files
// beside it, and holds golden outputs that the model must reproduce to the bit before it may serve.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/digest.h"
#include "model/common/model_error.h"

namespace korvel::model {

struct GoldenVector {
  std::string input;
  std::vector<float> embedding;
};

struct GoldenExpansion {
  std::string input;
  std::vector<std::string> terms;
  std::vector<float> weights;
};

struct GoldenRerank {
  std::string query;
  std::vector<std::string> docs;
  std::vector<float> scores;
};

struct ModelManifest {
  // Reads and validates the manifest of a directory.
  static Result<ModelManifest> load(const std::string& directory);

  // The model's identity: it depends on every field, but not on how the file spells them.
  Result<base::ContentDigest> canonical_digest() const;

  std::string name;
  std::string version;
  uint64_t dim = 0;
  std::string license;
  std::string model_blake3;
  std::string tokenizer_blake3;
  std::vector<GoldenVector> golden_vectors;
  std::vector<GoldenExpansion> golden_expansions;
  std::vector<GoldenRerank> golden_reranks;
};

// `artifact` is a file's name, a string literal.
Result<std::string> read_artifact(const std::string& directory, const char* artifact);
Status verify_artifact_digest(const char* artifact, std::string_view pin, std::string_view bytes);

}  // namespace korvel::model
