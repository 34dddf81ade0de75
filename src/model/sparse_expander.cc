/*
 * Inverts the tokenizer's vocabulary once, at construction, into a list by ascending id, and walks
 * that list beside the highest logits of each text to build its terms. Texts are encoded together,
 * run in slices and handed on row by row; gathering them in a vector and checking the goldens both
 * build on that one path. `load` gives out an expander only after its goldens have come out as
 * recorded.
 */
#include "model/sparse_expander.h"

#include <algorithm>

#include "base/logarithm.h"
#include "base/result.h"

namespace korvel::model {
namespace {

// Both ends must fit: a lone "<" stays a term, while "<>" and "[]" count as markers.
bool is_marker(std::string_view token) {
  return (token.starts_with('<') && token.ends_with('>')) ||
         (token.starts_with('[') && token.ends_with(']'));
}

}  // namespace

Result<SparseExpander> SparseExpander::load(const std::string& directory) {
  KORVEL_TRY(manifest, ModelManifest::load(directory));
  if (manifest.golden_expansions.empty()) {
    return fail<ModelError::Manifest>(
        "no golden expansions — this is not a sparse artifact (an embedding manifest cannot back "
        "the sparse slot)");
  }
  // The manifest is moved into the model, so from here on it is read through `manifest()`.
  KORVEL_TRY(model, LocalModel::load(directory, std::move(manifest)));
  SparseExpander expander(std::move(model));
  KORVEL_TRY_VOID(expander.verify_goldens());
  return expander;
}

std::vector<SparseExpander::Term> SparseExpander::invert_vocabulary(const Tokenizer& tokenizer) {
  std::vector<Term> terms;
  for (const auto& [text, id] : tokenizer.vocabulary()) {
    if (!is_marker(text)) terms.push_back({id, text});
  }
  // Of tokens that share an id, the smallest text stays.
  std::ranges::stable_sort(terms, {}, &Term::id);
  terms.erase(std::ranges::unique(terms, {}, &Term::id).begin(), terms.end());
  return terms;
}

Expansion SparseExpander::expansion_of(const Slice& slice, size_t row) const {
  // The logarithm ascends, so it is taken of the highest logit alone. A NaN is never the higher.
  std::vector<float> highest(slice.output.shape[2]);
  // `highest` starts at zero, so an id whose logits are all negative or NaN stays there and is
  // dropped below. Logits of -1, 2 and 0.5 leave 2, which weighs ln 3, about 1.1.
  slice.for_each_token(row, [&](std::span<const float> logits) {
    for (size_t id = 0; id < logits.size(); ++id) highest[id] = std::max(highest[id], logits[id]);
  });

  // The negated weight and the text: they sort as expansions do.
  std::vector<std::pair<float, std::string_view>> ranked;
  for (const Term& term : terms_) {
    // The terms ascend by id, so once one lies beyond the logits, all later ones do too.
    if (term.id >= highest.size()) break;
    if (highest[term.id] > 0)
      ranked.emplace_back(-static_cast<float>(base::natural_log_1p(highest[term.id])), term.text);
  }
  const size_t kept = std::min(ranked.size(), EXPANSION_TERMS_MAX);
  // Only the kept terms are put in order. Equal weights go by text, so ties at the limit are cut
  // the same way each time.
  std::ranges::partial_sort(ranked, ranked.begin() + kept);

  Expansion expansion;
  for (const auto& [weight, text] : std::span(ranked).first(kept))
    expansion.push_back({std::string(text), -weight});
  return expansion;
}

Status SparseExpander::expand_each(Texts texts, Batching batching,
                                   base::FunctionRef<bool(Expansion)> take) const {
  KORVEL_TRY(encodings, model_.tokenizer().encode(texts));
  return model_.run(encodings, batching, [&](const Slice& slice) -> Result<bool> {
    KORVEL_TRY_VOID(slice.expect_vectors("logits", "vocab"));
    // Without this, every text would get an empty expansion instead of an error.
    if (slice.output.shape[2] == 0)
      return fail<ModelError::Output>("model emits zero-width logits");
    for (size_t row = 0; row < slice.input.batch; ++row) {
      if (!take(expansion_of(slice, row))) return false;
    }
    return true;
  });
}

Result<std::vector<Expansion>> SparseExpander::expand(Texts texts, Batching batching) const {
  std::vector<Expansion> expansions;
  KORVEL_TRY_VOID(expand_each(texts, batching, [&](Expansion expansion) {
    expansions.push_back(std::move(expansion));
    return true;
  }));
  return expansions;
}

Status SparseExpander::verify_goldens() const {
  const std::vector<GoldenExpansion>& goldens = manifest().golden_expansions;
  std::vector<std::string_view> inputs;
  for (const GoldenExpansion& golden : goldens) inputs.push_back(golden.input);
  KORVEL_TRY(expansions, expand(inputs, Batching::Whole));
  for (size_t i = 0; i < goldens.size(); ++i) {
    // Order counts as well as content, and a golden of another length is a mismatch.
    if (std::ranges::equal(expansions[i], goldens[i].terms, {}, &ExpandedTerm::term) &&
        std::ranges::equal(expansions[i], goldens[i].weights, same_bits, &ExpandedTerm::weight))
      continue;
    return std::unexpected(ModelError::GoldenExpansion{i, goldens[i].input});
  }
  return {};
}

}  // namespace korvel::model
