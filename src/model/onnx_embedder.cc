/*
 * Embeds texts with a local encoder. embed tokenizes the texts, runs them through the model in
 * slices and has pool reduce each row to one vector. load ends with verify_goldens, which sends
 * the manifest's inputs through that same embed and compares bits, so a change to the arithmetic
 * in pool can keep a model from loading.
 */
#include "model/onnx_embedder.h"

#include <algorithm>
#include <cmath>

#include "base/result.h"

namespace korvel::model {
namespace {

// Works in doubles and narrows to floats only at the end. Token states (3, 0) and (3, 8) have the
// mean (3, 4) of length 5, which gives (0.6, 0.8).
std::vector<float> pool(const Slice& slice, size_t row) {
  std::vector<double> mean(slice.output.shape[2]);
  double tokens = 0;
  slice.for_each_token(row, [&](std::span<const float> state) {
    tokens += 1;
    for (size_t d = 0; d < state.size(); ++d) mean[d] += state[d];
  });
  // Without tokens the mean stays all zeros; dividing would make it NaN.
  if (tokens > 0) {
    for (double& component : mean) component /= tokens;
  }
  // Adding to -0.0 leaves any number as it is. It isn't greater than 0 either, so an empty mean
  // skips the division, as one of zeros does.
  double squared_length = -0.0;
  for (const double component : mean) squared_length += component * component;
  if (squared_length > 0) {
    const double length = std::sqrt(squared_length);
    for (double& component : mean) component /= length;
  }
  return {mean.begin(), mean.end()};
}

}  // namespace

Result<OnnxEmbedder> OnnxEmbedder::load(const std::string& directory) {
  KORVEL_TRY(manifest, ModelManifest::load(directory));
  KORVEL_TRY(model, LocalModel::load(directory, std::move(manifest)));
  OnnxEmbedder embedder(std::move(model));
  KORVEL_TRY_VOID(embedder.verify_goldens());
  return embedder;
}

Result<Embeddings> OnnxEmbedder::embed(Texts texts, Batching batching) const {
  const uint64_t dim = manifest().dim;
  KORVEL_TRY(encodings, model_.tokenizer().encode(texts));
  Embeddings vectors;
  KORVEL_TRY_VOID(model_.run(encodings, batching, [&](const Slice& slice) -> Result<bool> {
    KORVEL_TRY_VOID(slice.expect_vectors("last_hidden_state", "dim"));
    KORVEL_TRY_VOID(slice.expect_shape(slice.output.shape[2] == dim, "last_hidden_state",
                                       "seq, " + std::to_string(dim)));
    // A width of 0 passes the check above when the manifest says 0 too.
    if (dim == 0) return fail<ModelError::Output>("model emits zero-width embeddings");
    for (size_t row = 0; row < slice.input.batch; ++row) vectors.push_back(pool(slice, row));
    return true;
  }));
  return vectors;
}

Status OnnxEmbedder::verify_goldens() const {
  const std::vector<GoldenVector>& goldens = manifest().golden_vectors;
  std::vector<std::string_view> inputs;
  for (const GoldenVector& golden : goldens) inputs.push_back(golden.input);
  KORVEL_TRY(vectors, embed(inputs, Batching::Whole));
  for (size_t i = 0; i < goldens.size(); ++i) {
    const auto [computed, pinned] =
        std::ranges::mismatch(vectors[i], goldens[i].embedding, same_bits);
    // Reaching the end means that no component differed; otherwise the first that did is reported
    // with both values.
    if (computed == vectors[i].end()) continue;
    const auto component = static_cast<uint64_t>(computed - vectors[i].begin());
    return std::unexpected(
        ModelError::GoldenVector{i, goldens[i].input, component, *computed, *pinned});
  }
  return {};
}

}  // namespace korvel::model
