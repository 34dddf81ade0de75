/*
 * Cuts a word into the vocabulary tokens whose scores add up highest, by dynamic programming over
 * byte positions. A forward pass keeps the best last token for each reachable position, and a
 * backward pass follows those lengths from the end of the word. Characters without a token of
 * their own can take a penalised unknown step, and neighbouring steps of that kind are merged
 * before ids are written.
 */
#include <algorithm>
#include <limits>
#include <memory_resource>

#include "base/result.h"
#include "model/tokenizer/characters.h"
#include "model/tokenizer/subword_model.h"

namespace korvel::model {
namespace {

// An unknown character scores this much below the worst token.
constexpr double UNKNOWN_PENALTY = 10;

class Unigram final : public SubwordModel {
 public:
  Unigram(const Definition& definition, const std::vector<Token>& tokens,
          std::vector<double> scores)
      : vocabulary_(tokens),
        scores_(std::move(scores)),
        byte_fallback_(definition.flag("byte_fallback", false)) {
    // The minimum of an empty range is undefined, hence the check. With a worst score of -12 an
    // unknown character scores -22.
    if (!scores_.empty()) unknown_score_ = std::ranges::min(scores_) - UNKNOWN_PENALTY;
    if (definition.has("unk_id")) unknown_ = definition.count("unk_id");
    // An empty optional compares below every number, so a definition without "unk_id" passes.
    if (unknown_ >= scores_.size()) definition.refuse("\"unk_id\" lies outside the vocabulary");
  }

  Status encode(std::string_view word, std::vector<TokenId>& ids) const override {
    std::array<std::byte, WORD_SCRATCH_BYTES> scratch;
    std::pmr::monotonic_buffer_resource memory(scratch.data(), scratch.size());
    std::pmr::vector<Path> best(word.size() + 1, &memory);
    KORVEL_TRY_VOID(find_paths(word, best));

    // From the end of the word back, so the tokens come in reverse.
    const size_t first_id = ids.size();
    for (size_t end = word.size(), begin; end > 0; end = begin) {
      begin = end - best[end].last_length;
      if (best[end].last_id != unknown_) {
        ids.push_back(best[end].last_id);
        continue;
      }
      while (begin > 0 && best[begin].last_id == unknown_) begin -= best[begin].last_length;
      // A run may yield several byte ids in reading order. Reversing them here lets the final
      // reversal put them right: 5, 6 becomes 6, 5 and then 5, 6 again.
      const size_t run = ids.size();
      append_unknown(word.substr(begin, end - begin), ids);
      std::reverse(ids.begin() + run, ids.end());
    }
    std::reverse(ids.begin() + first_id, ids.end());
    return {};
  }

 private:
  // The best way to cut the word up to some byte, known by its last token.
  struct Path {
    double score = 0;
    uint32_t last_length = 0;  // 0 while no way is known
    TokenId last_id = 0;

    // Strictly greater, so on a tie the path found first stays.
    bool is_beaten_by(double other) const { return last_length == 0 || other > score; }
  };

  Status find_paths(std::string_view word, std::pmr::vector<Path>& best) const {
    // With a = -1, b = -2 and ab = -2.5, "ab" first gets -2.5 at byte 2; a then b gives -3 and
    // doesn't replace it.
    for (size_t at = 0, length; at < word.size(); at += length) {
      length = first_character(word.substr(at)).size();
      bool is_known = false;
      vocabulary_.trie.for_each_prefix(word.substr(at), TokenTrie::ROOT, [&](const Token& token) {
        const double score = scores_[token.id] + best[at].score;
        Path& path = best[at + token.text.size()];
        if (path.is_beaten_by(score))
          path = {score, static_cast<uint32_t>(token.text.size()), token.id};
        is_known |= token.text.size() == length;
      });
      const double score = unknown_score_ + best[at].score;
      // Each character leaves a path at its end, by a token or as unknown, so the next position
      // can build on a known score.
      if (is_known || !best[at + length].is_beaten_by(score)) continue;
      if (!unknown_)
        return fail<ModelError::Tokenizer>("a character is unknown, and there is no \"unk_id\"");
      best[at + length] = {score, static_cast<uint32_t>(length), *unknown_};
    }
    return {};
  }

  // Unknown characters in a row count as one.
  void append_unknown(std::string_view text, std::vector<TokenId>& ids) const {
    if (const auto id = vocabulary_.trie.find(text)) {
      ids.push_back(*id);
    } else if (!byte_fallback_ || !vocabulary_.append_bytes(text, ids)) {
      ids.push_back(*unknown_);
    }
  }

  Vocabulary vocabulary_;
  std::vector<double> scores_;  // by id
  bool byte_fallback_;
  std::optional<TokenId> unknown_;
  double unknown_score_ = 0;
};

}  // namespace

LoadedModel load_unigram(const Definition& definition) {
  LoadedModel loaded;
  std::vector<double> scores;
  for (const auto& [text, score] : definition.scored_tokens("vocab")) {
    // The id is the token's position in the list, which is what makes scores_[token.id] valid.
    loaded.tokens.push_back({text, static_cast<TokenId>(scores.size())});
    scores.push_back(score);
  }
  loaded.model = std::make_unique<Unigram>(definition, loaded.tokens, std::move(scores));
  return loaded;
}

}  // namespace korvel::model
