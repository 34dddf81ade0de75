/*
 * Loads the stages of a tokenizer from one definition and runs texts through them. A text is cut
 * at the raw added tokens, the rest is normalized and cut at the normalized ones, and what is left
 * goes word by word to the model, which appends to one list of ids. The rows are then ranges of an
 * id store in the encodings, cut by the truncation rule. Loading fills the normalizer and the
 * vocabulary before the added tokens, which need both.
 */
#include "model/tokenizer/tokenizer.h"

#include <algorithm>

#include "base/result.h"
#include "base/utf8.h"

namespace korvel::model {
namespace {

constexpr size_t ALL_TOKENS = SIZE_MAX;

}  // namespace

Result<Tokenizer> load_tokenizer(std::string_view bytes) {
  DefinitionFile file(bytes);
  const Definition root = file.root();
  root.ignore({"decoder"});
  if (root.text("version", "1.0") != "1.0") root.refuse("unknown version");

  Tokenizer tokenizer;
  if (root.has("normalizer")) tokenizer.normalizer_ = Normalizer(root.child("normalizer"));
  if (root.has("pre_tokenizer"))
    tokenizer.pre_tokenizer_ = PreTokenizer(root.child("pre_tokenizer"));
  if (root.has("post_processor")) tokenizer.layout_.apply(root.child("post_processor"));
  if (root.has("truncation")) tokenizer.truncation_ = Truncation::load(root.child("truncation"));
  if (root.has("padding")) tokenizer.padding_ = Padding::load(root.child("padding"));
  // The tokens are views into `file`, so their texts are copied into the vocabulary while it
  // lives.
  auto [model, tokens] = load_subword_model(root.child("model"));
  tokenizer.model_ = std::move(model);
  for (const Token& token : tokens) tokenizer.vocabulary_[std::string(token.text)] = token.id;
  if (root.has("added_tokens"))
    KORVEL_TRY_VOID(tokenizer.load_added_tokens(root.children("added_tokens"), tokens.size()));
  // Refusals are noted while loading goes on and come out here, so this has to follow the last
  // read of an option.
  KORVEL_TRY_VOID(file.finish());
  return tokenizer;
}

Status Tokenizer::load_added_tokens(const std::vector<Definition>& definitions,
                                    size_t model_tokens) {
  std::vector<AddedToken> raw;
  std::vector<AddedToken> normalized;
  // The ids in the file only record what this rule gave when it was written: a token that the model
  // has keeps its id, the others are numbered on behind the model's.
  TokenId next_id = model_tokens;
  for (const Definition& definition : definitions) {
    definition.ignore({"id", "special"});
    AddedToken token{.text = std::string(definition.text("content")),
                     .id = 0,
                     .single_word = definition.flag("single_word"),
                     .takes_space_before = definition.flag("lstrip"),
                     .takes_space_behind = definition.flag("rstrip")};
    const bool is_normalized = definition.flag("normalized");
    if (token.text.empty()) continue;
    // A text that is known keeps its id, whether from the model or from an earlier added token.
    // With 3 model tokens numbered from 0, a new one gets 3 and the next new one 4.
    token.id = vocabulary_.try_emplace(token.text, next_id).first->second;
    next_id = std::max(next_id, token.id + 1);
    if (is_normalized) {
      // The vocabulary keeps the spelling of the file; just the text to search for is normalized.
      KORVEL_TRY_ASSIGN(token.text, normalizer_.apply(token.text));
    }
    (is_normalized ? normalized : raw).push_back(std::move(token));
  }
  raw_tokens_ = AddedTokens(std::move(raw));
  normalized_tokens_ = AddedTokens(std::move(normalized));
  return {};
}

Status Tokenizer::tokenize_words(Piece normalized, size_t enough, std::vector<TokenId>& ids) const {
  Status encoded;
  KORVEL_TRY_VOID(pre_tokenizer_.split(normalized, [&](Piece word) {
    // The sink cannot stop the split, so after an error or with enough ids it lets the other words
    // pass. The last word may bring more ids than enough; the cut takes them off.
    if (encoded && ids.size() < enough) encoded = model_->encode(word.text, ids);
  }));
  return encoded;
}

Status Tokenizer::tokenize(std::string_view text, size_t enough, std::vector<TokenId>& ids) const {
  if (!base::is_valid_utf8(text)) return fail<ModelError::Tokenizer>("a text is not valid UTF-8");
  return raw_tokens_.extract({text, true}, ids, [&](Piece raw) -> Status {
    // Asked before the normalizer runs, to spare its work on text that would be cut off.
    if (ids.size() >= enough) return {};
    KORVEL_TRY(normalized, normalizer_.apply(raw.text));
    // What is left of a text whose first character was removed no longer stands at its start.
    const bool is_first = raw.is_first && !normalizer_.drops_start_of(raw.text);
    return normalized_tokens_.extract({normalized, is_first}, ids, [&](Piece piece) {
      return tokenize_words(piece, enough, ids);
    });
  });
}

Encodings::Tokens Tokenizer::kept_part(Encodings::Tokens tokens, size_t length) const {
  // Cutting on the left keeps the end: 2 of 9 tokens begin at 7. `length` must not exceed the
  // tokens there are.
  return {tokens.begin + (truncation_.side == Side::Left ? tokens.length - length : 0), length};
}

Encodings::Tokens Tokenizer::keep(const std::vector<TokenId>& ids, size_t length,
                                  Encodings& encodings) const {
  const auto first = ids.begin() + kept_part({0, ids.size()}, length).begin;
  encodings.ids_.insert(encodings.ids_.end(), first, first + length);
  return {encodings.ids_.size() - length, length};
}

Result<Encodings> Tokenizer::encode(Texts texts) const {
  // One more than fits tells that the text is too long.
  const size_t enough = truncation_.side == Side::Right ? truncation_.max_length + 1 : ALL_TOKENS;
  Encodings encodings(layout_.single, padding_, false);
  std::vector<TokenId> ids;
  for (const std::string_view text : texts) {
    ids.clear();
    KORVEL_TRY_VOID(tokenize(text, enough, ids));
    KORVEL_TRY(kept, truncation_.cut(ids.size(), std::nullopt));
    encodings.add({keep(ids, kept.first, encodings), {}});
  }
  return encodings;
}

Result<Encodings> Tokenizer::encode_pairs(std::string_view first, Texts seconds) const {
  Encodings encodings(layout_.pair, padding_, true);
  // Stored once at the front of the ids, where each row refers to it by its range.
  KORVEL_TRY_VOID(tokenize(first, ALL_TOKENS, encodings.ids_));
  const Encodings::Tokens first_tokens{0, encodings.ids_.size()};
  // How a pair is cut also depends on which text is the longer.
  const size_t enough = truncation_.side == Side::Right
                            ? std::max(truncation_.max_length + 1, first_tokens.length)
                            : ALL_TOKENS;
  std::vector<TokenId> ids;
  for (const std::string_view second : seconds) {
    ids.clear();
    KORVEL_TRY_VOID(tokenize(second, enough, ids));
    KORVEL_TRY(kept, truncation_.cut(first_tokens.length, ids.size()));
    encodings.add({kept_part(first_tokens, kept.first), keep(ids, kept.second, encodings)});
  }
  return encodings;
}

}  // namespace korvel::model
