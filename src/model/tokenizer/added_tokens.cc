/*
 * Cuts a text at its added tokens, in one pass that hands on the stretches between them and
 * appends the tokens' ids in the same order. `done` marks the end of what has been dealt with, and
 * `at` where the search goes on. An error from `between` ends the pass.
 */
#include "model/tokenizer/added_tokens.h"

#include <algorithm>

#include "base/result.h"
#include "model/tokenizer/characters.h"

namespace korvel::model {
namespace {

// At either end of the text the code point is 0, which is no word character, so the ends count as
// boundaries.
bool touches_word(std::string_view text, size_t begin, size_t end) {
  return is_word_character(code_point_of(last_character(text.substr(0, begin)))) ||
         is_word_character(code_point_of(first_character(text.substr(end))));
}

}  // namespace

AddedTokens::AddedTokens(std::vector<AddedToken> tokens) : tokens_(std::move(tokens)) {
  // The trie holds places in `tokens_` instead of token ids, so that a match leads to the token's
  // flags.
  std::vector<Token> places;
  // Backwards, for of two that normalize to the same text the first counts.
  for (TokenId place = tokens_.size(); place-- > 0;) places.push_back({tokens_[place].text, place});
  places_ = TokenTrie(std::move(places));
}

Status AddedTokens::extract(Piece piece, std::vector<TokenId>& ids,
                            base::FunctionRef<Status(Piece)> between) const {
  const std::string_view text = piece.text;
  size_t done = 0;
  for (size_t at = 0; at < text.size() && !places_.empty();) {
    const auto found = places_.longest_prefix(text.substr(at));
    if (!found) {
      ++at;
      continue;
    }
    const AddedToken& token = tokens_[found->id];
    // The search moves behind the match even if it is refused just below. The refused text then
    // stays part of the next stretch, and no shorter token is tried there.
    const size_t begin = std::exchange(at, at + found->text.size());
    if (token.single_word && touches_word(text, begin, at)) continue;

    // The token before may have taken the white space that this one consists of.
    std::string_view before = text.substr(done, std::max(begin, done) - done);
    if (token.takes_space_before) before = without_trailing_space(before);
    if (!before.empty()) KORVEL_TRY_VOID(between(piece.narrowed_to(before)));
    const size_t end =
        token.takes_space_behind
            ? text.size() - without_leading_space(text.substr(std::max(at, done))).size()
            : at;
    // A token that takes the space before it is left out if its text was already swallowed whole.
    if (!token.takes_space_before || end > done) ids.push_back(token.id);
    done = end;
  }
  return done < text.size() ? between(piece.narrowed_to(text.substr(done))) : Status();
}

}  // namespace korvel::model
