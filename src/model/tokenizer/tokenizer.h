// Turns texts into the token ids of a model, as its tokenizer.json says: added tokens are picked
// out, the rest is normalized, split into words, and each word cut into tokens. Start and end
// markers are never added, and nothing is decoded.
//
// Threads: it never changes after loading; any number may encode at once.
#pragma once

#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "model/tokenizer/added_tokens.h"
#include "model/tokenizer/encodings.h"
#include "model/tokenizer/normalizer.h"
#include "model/tokenizer/pre_tokenizer.h"
#include "model/tokenizer/row_rules.h"
#include "model/tokenizer/subword_model.h"

namespace korvel::model {

using Texts = std::span<const std::string_view>;

class Tokenizer {
 public:
  // One row for each text. Texts must be valid UTF-8.
  Result<Encodings> encode(Texts texts) const;
  // One row for each of `seconds`, paired with `first`.
  Result<Encodings> encode_pairs(std::string_view first, Texts seconds) const;

  // The model's tokens and the added ones.
  const std::map<std::string, TokenId, std::less<>>& vocabulary() const { return vocabulary_; }

 private:
  friend Result<Tokenizer> load_tokenizer(std::string_view bytes);

  Tokenizer() = default;
  Status load_added_tokens(const std::vector<Definition>& definitions, size_t model_tokens);

  // Appends the tokens of `text`; may stop once there are `enough`.
  Status tokenize(std::string_view text, size_t enough, std::vector<TokenId>& ids) const;
  Status tokenize_words(Piece normalized, size_t enough, std::vector<TokenId>& ids) const;
  Encodings::Tokens kept_part(Encodings::Tokens tokens, size_t length) const;
  Encodings::Tokens keep(const std::vector<TokenId>& ids, size_t length,
                         Encodings& encodings) const;

  AddedTokens raw_tokens_;         // found in the text as it came
  AddedTokens normalized_tokens_;  // found in what the normalizer makes of it
  Normalizer normalizer_;
  PreTokenizer pre_tokenizer_;
  std::unique_ptr<SubwordModel> model_;
  Truncation truncation_;
  Padding padding_;
  RowLayout layout_;
  std::map<std::string, TokenId, std::less<>> vocabulary_;
};

// A type or an option that is not known here is refused by name.
Result<Tokenizer> load_tokenizer(std::string_view bytes);

}  // namespace korvel::model
