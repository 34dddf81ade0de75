// Texts to weighted terms, by a masked-language model: a token of the vocabulary weighs the
// logarithm of one plus its highest logit at any position of the text.
//
// Threads: any number may expand at once.
#pragma once

#include <string>
#include <vector>

#include "base/function_ref.h"
#include "model/expanded_term.h"
#include "model/local_model.h"

namespace korvel::model {

inline constexpr size_t EXPANSION_TERMS_MAX = 400;

class SparseExpander {
 public:
  // Succeeds only if the model has golden expansions and reproduces them.
  static Result<SparseExpander> load(const std::string& directory);

  const ModelManifest& manifest() const { return model_.manifest(); }

  Result<std::vector<Expansion>> expand(Texts texts, Batching batching = Batching::Sliced) const;
  // For calls whose result may be too large to hold: gives the expansions in the order of the
  // texts, until `take` returns false.
  Status expand_each(Texts texts, Batching batching, base::FunctionRef<bool(Expansion)> take) const;

 private:
  struct Term {
    TokenId id;
    std::string text;
  };

  explicit SparseExpander(LocalModel model)
      : model_(std::move(model)), terms_(invert_vocabulary(model_.tokenizer())) {}

  // By id, without markers such as "[CLS]" and "<s>".
  static std::vector<Term> invert_vocabulary(const Tokenizer& tokenizer);
  Expansion expansion_of(const Slice& slice, size_t row) const;
  Status verify_goldens() const;

  LocalModel model_;
  std::vector<Term> terms_;
};

}  // namespace korvel::model
