// The third stage of a tokenizer: a vocabulary, and one of three ways to cut a word into its
// tokens. Any number of threads may use one at once.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "model/tokenizer/definition.h"
#include "model/tokenizer/token_trie.h"

namespace korvel::model {

class SubwordModel {
 public:
  virtual ~SubwordModel() = default;

  // Appends the tokens of a word, which is not empty.
  virtual Status encode(std::string_view word, std::vector<TokenId>& ids) const = 0;
};

// A model's tokens, to look up by their text.
struct Vocabulary {
  explicit Vocabulary(const std::vector<Token>& tokens);

  // Appends the tokens "<0x41>" that spell `text` byte by byte. False, with nothing appended, if
  // one is missing.
  bool append_bytes(std::string_view text, std::vector<TokenId>& ids) const;

  TokenTrie trie;
  std::array<std::optional<TokenId>, 256> byte_tokens;
};

// What the loaders below give. `tokens` points into the definition's file.
struct LoadedModel {
  std::unique_ptr<SubwordModel> model;
  std::vector<Token> tokens;
};

// The longest token that fits, again and again.
LoadedModel load_word_piece(const Definition& definition);
// Characters, merged pair by pair in the order in which the pairs were learned.
LoadedModel load_bpe(const Definition& definition);
// The tokens whose scores have the highest sum.
LoadedModel load_unigram(const Definition& definition);

LoadedModel load_subword_model(const Definition& definition);

std::unexpected<ModelError> lacks_unknown_token(std::string_view text);

// Room on the stack for the work on one word; only unusually long ones need more.
inline constexpr size_t WORD_SCRATCH_BYTES = 4096;

}  // namespace korvel::model
