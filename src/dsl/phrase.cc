/*
 * Splits phrases into words and joins these into a sequence_imm node, counting on after the words
 * themselves are no longer kept.
 */
#include "dsl/phrase.h"

#include <utility>

#include "base/unicode.h"
#include "base/utf8.h"

namespace korvel::dsl {

std::string_view take_word(std::string_view& text) {
  const char* const end = text.data() + text.size();
  const char* start = text.data();
  const char* at = start;
  while (at != end && base::is_white_space(base::next_code_point(at, end))) start = at;
  // The loop has already read past the first character of the word, so go back to it.
  at = start;
  const char* word_end = start;
  while (at != end && !base::is_white_space(base::next_code_point(at, end))) word_end = at;
  text = {word_end, end};
  return {start, word_end};
}

void PhraseBuilder::add_word(Pattern pattern) {
  const uint64_t bytes = std::visit([](const auto& word) { return word.source.size(); }, pattern);
  const ParsedNode word{.nodes = node_weight(bytes)};
  sequence_.measure_child(word);
  if (sequence_.wide > 0) {
    // The phrase will be refused, so its words are dropped; the measures still grow, since the
    // refusal states the full count.
    words_ = {};
  } else {
    TokenConstraint token;
    token.attrs.push_back({std::string(attr_), AttrOp::Equals, std::move(pattern)});
    words_.emplace_back(std::move(token));
  }
}

ParsedNode PhraseBuilder::build(uint64_t outside) && {
  if (sequence_.args == 1) {
    // Without the sequence node around it, the word counts one node less.
    return {.node = std::move(words_.front()), .nodes = sequence_.nodes - 1};
  }
  if (!sequence_.fits(outside)) words_ = {};
  sequence_.node = {Op{OpKind::SequenceImm, 0, 0, std::move(words_)}};
  return std::move(sequence_);
}

}  // namespace korvel::dsl
