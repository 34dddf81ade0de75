/*
 * Picks the loader for a definition's kind of model and holds what the kinds share: the lookup of
 * tokens that stand for single bytes, and the error for a missing unknown token.
 */
#include "model/tokenizer/subword_model.h"

#include <algorithm>

#include <fmt/core.h>

#include "base/text.h"

namespace korvel::model {
namespace {

// Early files name no type: there the options tell.
std::string_view type_of(const Definition& definition) {
  // BPE is told by its merges, WordPiece by its word limit; what has neither counts as Unigram.
  if (definition.has("type")) return definition.text("type");
  if (definition.has("merges")) return "BPE";
  return definition.has("max_input_chars_per_word") ? "WordPiece" : "Unigram";
}

}  // namespace

Vocabulary::Vocabulary(const std::vector<Token>& tokens) : trie(tokens) {
  for (size_t byte = 0; byte < byte_tokens.size(); ++byte)
    byte_tokens[byte] = trie.find(fmt::format("<0x{:02X}>", byte));
}

bool Vocabulary::append_bytes(std::string_view text, std::vector<TokenId>& ids) const {
  // Checked for the whole text before the first id is appended, so a failure leaves `ids` as it
  // was.
  if (!std::ranges::all_of(text, [&](uint8_t byte) { return byte_tokens[byte].has_value(); }))
    return false;
  for (const uint8_t byte : text) ids.push_back(*byte_tokens[byte]);
  return true;
}

std::unexpected<ModelError> lacks_unknown_token(std::string_view text) {
  return fail<ModelError::Tokenizer>("the vocabulary lacks the unknown token " +
                                     base::quoted(text));
}

LoadedModel load_subword_model(const Definition& definition) {
  const std::string_view type = type_of(definition);
  if (type == "WordPiece") return load_word_piece(definition);
  if (type == "BPE") return load_bpe(definition);
  if (type == "Unigram") return load_unigram(definition);
  definition.refuse_type();
  return {};
}

}  // namespace korvel::model
