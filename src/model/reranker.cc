/*
 * Scores documents against a query with a local model and returns its logits unchanged. load
 * accepts only a manifest with golden scores, then has verify_goldens repeat each golden query
 * through the same rerank that callers use.
 */
#include "model/reranker.h"

#include <algorithm>

#include "base/result.h"

namespace korvel::model {

Result<Reranker> Reranker::load(const std::string& directory) {
  KORVEL_TRY(manifest, ModelManifest::load(directory));
  // Looked at before the model is loaded, and before the manifest is moved into it.
  if (manifest.golden_reranks.empty())
    return fail<ModelError::Manifest>("no golden rerank scores — this is not a reranking artifact");
  KORVEL_TRY(model, LocalModel::load(directory, std::move(manifest)));
  Reranker reranker(std::move(model));
  KORVEL_TRY_VOID(reranker.verify_goldens());
  return reranker;
}

Result<std::vector<float>> Reranker::rerank(std::string_view query, Texts documents,
                                            Batching batching) const {
  std::vector<float> scores;
  if (documents.empty()) return scores;
  KORVEL_TRY(encodings, model_.tokenizer().encode_pairs(query, documents));
  KORVEL_TRY_VOID(model_.run(encodings, batching, [&](const Slice& slice) -> Result<bool> {
    const PlanOutput& output = slice.output;
    // With one column a row, the flat values are the scores themselves: 3 documents in a slice
    // give a shape of [3, 1] and three floats.
    KORVEL_TRY_VOID(
        slice.expect_shape(output.shape.size() == 2 && output.shape[1] == 1, "logits", "1"));
    scores.insert(scores.end(), output.values.begin(), output.values.end());
    return true;
  }));
  return scores;
}

Status Reranker::verify_goldens() const {
  const std::vector<GoldenRerank>& goldens = manifest().golden_reranks;
  for (size_t i = 0; i < goldens.size(); ++i) {
    const std::vector<std::string_view> documents(goldens[i].docs.begin(), goldens[i].docs.end());
    KORVEL_TRY(scores, rerank(goldens[i].query, documents, Batching::Whole));
    // The lengths are compared too, so a missing or extra score fails just as a differing bit
    // does.
    if (!std::ranges::equal(scores, goldens[i].scores, same_bits))
      return std::unexpected(ModelError::GoldenRerank{i, goldens[i].query});
  }
  return {};
}

}  // namespace korvel::model
