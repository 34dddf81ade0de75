// What the three kinds of local models share: a manifest with the tokenizer and the plan built from
// the very bytes that it pins, and running encoded texts through that plan.
//
// Threads: it never changes after loading; any number may run it at once.
#pragma once

#include <cstddef>
#include <string>

#include "base/function_ref.h"
#include "model/model_manifest.h"
#include "model/onnx/onnx_plan.h"
#include "model/tokenizer/tokenizer.h"

namespace korvel::model {

// Memory goes with the positions of a run, some 60 KB each for a small model. So a call runs in
// slices of whole rows with at most this many, every one padded as the whole call would be.
inline constexpr size_t SLICE_POSITIONS_MAX = 4096;

// Golden inputs run as one batch: some quantized models let a row's result depend on the others.
enum class Batching { Sliced, Whole };

// The output for some consecutive rows of a call.
struct Slice {
  const EncodedBatch& input;
  const PlanOutput& output;

  // Fails with "expected {name} [{rows}, {rest}], got [...]" unless `holds`.
  Status expect_shape(bool holds, std::string_view name, std::string_view rest) const;
  // For an output with a vector for each position; `last_axis` is what messages call their width.
  Status expect_vectors(std::string_view name, std::string_view last_axis) const;
  // Calls `visit` with the vector of each position of a row that is not padding.
  void for_each_token(size_t row, base::FunctionRef<void(std::span<const float>)> visit) const;
};

class LocalModel {
 public:
  static Result<LocalModel> load(const std::string& directory, ModelManifest manifest);

  const ModelManifest& manifest() const { return manifest_; }
  const Tokenizer& tokenizer() const { return tokenizer_; }

  // Hands the slices to `take` in their order, until it fails or returns false.
  Status run(const Encodings& encodings, Batching batching,
             base::FunctionRef<Result<bool>(const Slice&)> take) const;

 private:
  LocalModel(ModelManifest manifest, Tokenizer tokenizer, OnnxPlan plan)
      : manifest_(std::move(manifest)), tokenizer_(std::move(tokenizer)), plan_(std::move(plan)) {}

  ModelManifest manifest_;
  Tokenizer tokenizer_;
  OnnxPlan plan_;
};

// As goldens are compared: 0 and -0 differ, and a NaN equals itself.
bool same_bits(float a, float b);

}  // namespace korvel::model
