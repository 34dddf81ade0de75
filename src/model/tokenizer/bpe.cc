#include <algorithm>
#include <bit>
#include <functional>
#include <memory_resource>
#include <span>

#include <fmt/core.h>

#include "base/result.h"
#include "base/text.h"
#include "model/tokenizer/characters.h"
#include "model/tokenizer/subword_model.h"

namespace korvel::model {
namespace {

// What two neighbouring tokens merge into. Open addressing: this look-up is most of the work.
class MergeTable {
 public:
  struct Merge {
    uint64_t pair = NO_PAIR;
    uint32_t rank = 0;  // the lowest goes first
    TokenId merged = 0;
  };

  explicit MergeTable(size_t merges) : slots_(std::bit_ceil(2 * merges + 1)) {}

  void add(TokenId left, TokenId right, uint32_t rank, TokenId merged) {
    slots_[slot_of(pair_of(left, right))] = {pair_of(left, right), rank, merged};
  }

  const Merge* find(TokenId left, TokenId right) const {
    const Merge& merge = slots_[slot_of(pair_of(left, right))];
    return merge.pair == NO_PAIR ? nullptr : &merge;
  }

 private:
  static constexpr uint64_t NO_PAIR = UINT64_MAX;

  static uint64_t pair_of(TokenId left, TokenId right) { return uint64_t{left} << 32 | right; }

  size_t slot_of(uint64_t pair) const {
    const size_t mask = slots_.size() - 1;
    size_t slot = (pair * 0x9E3779B97F4A7C15) >> 32 & mask;
    while (slots_[slot].pair != pair && slots_[slot].pair != NO_PAIR) slot = (slot + 1) & mask;
    return slot;
  }

  std::vector<Merge> slots_;
};

// Merges the tokens of a word in place, the lowest rank first and from left to right, and returns
// how many are left. The pairs wait in a heap, so a word of any length takes n log n steps.
size_t merge_all(const MergeTable& merges, std::span<TokenId> ids) {
  // The neighbours of each token that is left; one that was merged away has no `next`.
  constexpr uint32_t NONE = UINT32_MAX;
  struct Links {
    uint32_t previous;
    uint32_t next;
  };
  std::array<std::byte, WORD_SCRATCH_BYTES> scratch;
  std::pmr::monotonic_buffer_resource memory(scratch.data(), scratch.size());
  std::pmr::vector<Links> links(ids.size(), &memory);
  std::pmr::vector<uint64_t> heap(&memory);  // of rank and place
  heap.reserve(ids.size());

  const auto merge_at = [&](uint32_t place) {
    if (place == NONE || links[place].next == NONE)
      return static_cast<const MergeTable::Merge*>(nullptr);
    return merges.find(ids[place], ids[links[place].next]);
  };
  const auto offer = [&](uint32_t place) {
    if (const auto* merge = merge_at(place)) {
      heap.push_back(uint64_t{merge->rank} << 32 | place);
      std::ranges::push_heap(heap, std::greater());
    }
  };
  for (uint32_t place = 0; place < ids.size(); ++place) {
    links[place] = {place == 0 ? NONE : place - 1, place + 1 == ids.size() ? NONE : place + 1};
    offer(place);
  }

  while (!heap.empty()) {
    std::ranges::pop_heap(heap, std::greater());
    const uint32_t rank = heap.back() >> 32;
    const auto place = static_cast<uint32_t>(heap.back());
    heap.pop_back();
    const auto* merge = merge_at(place);
    // One of the two may have gone into another merge since the pair was offered.
    if (merge == nullptr || merge->rank != rank) continue;
    ids[place] = merge->merged;
    const uint32_t next = std::exchange(links[links[place].next].next, NONE);
    links[place].next = next;
    if (next != NONE) links[next].previous = place;
    offer(links[place].previous);
    offer(place);
  }

  size_t left = 0;
  for (uint32_t place = 0; place != NONE; place = links[place].next) ids[left++] = ids[place];
  return left;
}

class Bpe final : public SubwordModel {
 public:
  Bpe(const Definition& definition, const std::vector<Token>& tokens)
      : vocabulary_(tokens),
        prefix_(definition.text("continuing_subword_prefix", "")),
        suffix_(definition.text("end_of_word_suffix", "")),
        fuse_unknown_(definition.flag("fuse_unk", false)),
        byte_fallback_(definition.flag("byte_fallback", false)),
        whole_words_first_(definition.flag("ignore_merges", false)),
        merges_(read_merges(definition)) {
    if (definition.has("unk_token")) unknown_text_ = definition.text("unk_token");
    if (definition.number("dropout", 0) != 0)
      definition.refuse("\"dropout\" makes tokens a matter of chance");
  }

  Status encode(std::string_view word, std::vector<TokenId>& ids) const override {
    if (const auto whole = whole_words_first_ ? vocabulary_.trie.find(word) : std::nullopt) {
      ids.push_back(*whole);
      return {};
    }
    const size_t begin = ids.size();
    KORVEL_TRY_VOID(append_characters(word, ids));
    if (ids.size() - begin > 1)
      ids.resize(begin + merge_all(merges_, std::span(ids).subspan(begin)));
    return {};
  }

 private:
  MergeTable read_merges(const Definition& definition) const {
    const auto pairs = definition.token_pairs("merges");
    const TokenTrie& trie = vocabulary_.trie;
    MergeTable merges(pairs.size());
    for (uint32_t rank = 0; rank < pairs.size(); ++rank) {
      const auto [left, right] = pairs[rank];
      const auto left_id = trie.find(left);
      const auto right_id = trie.find(right);
      const auto merged =
          trie.find(right.substr(std::min(prefix_.size(), right.size())), trie.walk(left));
      if (left_id && right_id && merged) {
        merges.add(*left_id, *right_id, rank, *merged);
      } else {
        definition.refuse(fmt::format("the merge of {} and {} names a token outside the vocabulary",
                                      base::quoted(left), base::quoted(right)));
      }
    }
    return merges;
  }

  // The token of each character. Without an unknown token, characters that have none are left out.
  Status append_characters(std::string_view word, std::vector<TokenId>& ids) const {
    // Held back until a known character follows, so that the next unknown one can be fused with it.
    std::optional<TokenId> unknown;
    const auto flush_unknown = [&] {
      if (unknown) ids.push_back(*std::exchange(unknown, std::nullopt));
    };
    std::string affixed;
    for (std::string_view rest = word; !rest.empty();) {
      const bool is_first = rest.size() == word.size();
      std::string_view symbol = first_character(rest);
      rest.remove_prefix(symbol.size());
      if (!prefix_.empty() || !suffix_.empty()) {
        symbol = affixed.assign(is_first ? std::string_view() : prefix_)
                     .append(symbol)
                     .append(rest.empty() ? suffix_ : std::string_view());
      }
      if (const auto id = vocabulary_.trie.find(symbol)) {
        flush_unknown();
        ids.push_back(*id);
      } else if (!(byte_fallback_ && vocabulary_.append_bytes(symbol, ids)) && unknown_text_) {
        if (!fuse_unknown_) flush_unknown();
        unknown = vocabulary_.trie.find(*unknown_text_);
        if (!unknown) return lacks_unknown_token(*unknown_text_);
      }
    }
    flush_unknown();
    return {};
  }

  Vocabulary vocabulary_;
  std::string prefix_;  // of every character but the first
  std::string suffix_;  // of the last
  std::optional<std::string> unknown_text_;
  bool fuse_unknown_;
  bool byte_fallback_;
  bool whole_words_first_;
  MergeTable merges_;
};

}  // namespace

LoadedModel load_bpe(const Definition& definition) {
  LoadedModel loaded{.model = nullptr, .tokens = definition.tokens("vocab")};
  loaded.model = std::make_unique<Bpe>(definition, loaded.tokens);
  return loaded;
}

}  // namespace korvel::model
