/*
 * Splits a word greedily: the longest token that starts the word, then repeatedly the longest one
 * among those that continue a word. If some rest matches nothing, or the word has too many
 * characters, the whole word becomes the unknown token.
 */
#include <algorithm>

#include "base/utf8.h"
#include "model/tokenizer/subword_model.h"

namespace korvel::model {
namespace {

class WordPiece final : public SubwordModel {
 public:
  WordPiece(const Definition& definition, const std::vector<Token>& tokens)
      : trie_(tokens),
        continuations_(trie_.walk(definition.text("continuing_subword_prefix"))),
        unknown_text_(definition.text("unk_token")),
        unknown_(trie_.find(unknown_text_)),
        word_characters_max_(definition.count("max_input_chars_per_word")) {}

  Status encode(std::string_view word, std::vector<TokenId>& ids) const override {
    const size_t ids_before = ids.size();
    if (!is_too_long(word) && append_pieces(word, ids)) return {};
    // A word is known whole or not at all.
    if (!unknown_) return lacks_unknown_token(unknown_text_);
    // Drops the pieces found before the failure. If "play" matched in "playx" but "x" did not, its
    // id goes and only the unknown id stays.
    ids.resize(ids_before);
    ids.push_back(*unknown_);
    return {};
  }

 private:
  bool is_too_long(std::string_view word) const {
    // Bytes are never fewer than characters, so short words skip the count. With a limit of 100,
    // 60 two-byte characters are 120 bytes less 60 continuation bytes, so they fit.
    return word.size() > word_characters_max_ &&
           word.size() - std::ranges::count_if(word, base::is_utf8_continuation) >
               word_characters_max_;
  }

  bool append_pieces(std::string_view word, std::vector<TokenId>& ids) const {
    // A piece once taken is not reconsidered, even if a shorter one would let the rest match.
    for (TokenTrie::Node from = TokenTrie::ROOT; !word.empty(); from = continuations_) {
      const auto piece = trie_.longest_prefix(word, from);
      if (!piece) return false;
      ids.push_back(piece->id);
      word.remove_prefix(piece->text.size());
    }
    return true;
  }

  // Members are initialised in this order: the trie must precede the node and the id looked up in
  // it, and the unknown text its id.
  TokenTrie trie_;
  TokenTrie::Node continuations_;  // where the tokens begin that stand inside a word
  std::string unknown_text_;
  std::optional<TokenId> unknown_;
  size_t word_characters_max_;
};

}  // namespace

LoadedModel load_word_piece(const Definition& definition) {
  LoadedModel loaded{.model = nullptr, .tokens = definition.tokens("vocab")};
  loaded.model = std::make_unique<WordPiece>(definition, loaded.tokens);
  return loaded;
}

}  // namespace korvel::model
