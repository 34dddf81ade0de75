// Turns text into the tokens that the index stores and queries match: lower-cased, in some versions
// stemmed runs of letters and digits. Tokens are stored, so the output of a version never changes.
//
// Threads: free functions without shared state; call them from any thread at once.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"

namespace korvel::index {

// 2 = classic, 3 = classic + English stemming, 4 = classic + URL runs not indexed, 5 = both. Any
// other number analyzes like 2; a namespace refuses it when it is created.
inline constexpr uint32_t ANALYZER_VERSION_DEFAULT = 4;

// `start` and `end` are the token's byte range in the analyzed text, whose length may differ from
// that of `text`. Positions count from 1 without gaps.
struct AnalyzedToken {
  std::string_view text;
  uint32_t start;
  uint32_t end;
  uint32_t position;
};

// The tokens of one text in text order. Their texts lie in one arena and live as long as the list
// stays unchanged; clear() keeps the memory for the next text.
class TokenList {
 public:
  size_t size() const { return tokens_.size(); }
  bool empty() const { return tokens_.empty(); }

  AnalyzedToken operator[](size_t index) const {
    return {text(index), start(index), end(index), static_cast<uint32_t>(index + 1)};
  }
  std::string_view text(size_t index) const {
    const uint32_t begin = index == 0 ? 0 : tokens_[index - 1].text_end;
    return {arena_.data() + begin, tokens_[index].text_end - begin};
  }
  // The first eight bytes of the text, padded with zeros, as a number that orders like them.
  uint64_t prefix(size_t index) const {
    const std::string_view token = text(index);
    const uint64_t bytes = base::load_be64(token.data());
    return token.size() < 8 ? bytes & ~(~uint64_t{0} >> (8 * token.size())) : bytes;
  }
  uint32_t start(size_t index) const { return tokens_[index].start; }
  uint32_t end(size_t index) const { return tokens_[index].end; }

  void clear() {
    tokens_.clear();
    arena_.clear();
  }

 private:
  friend class Tokenizer;

  static constexpr size_t ARENA_SLACK = 8;

  struct Token {
    uint32_t start;
    uint32_t end;
    uint32_t text_end;  // in the arena; the text begins where the previous one ends
  };

  std::vector<Token> tokens_;
  // Ends with ARENA_SLACK bytes that belong to no token, so that prefix() may read on.
  std::string arena_;
};

namespace analyze {

// Far above what any write may carry; keeps offsets in 32 bits.
inline constexpr size_t TEXT_BYTES_MAX = size_t{1} << 30;

// `text` is UTF-8. The second form replaces what is in `out` and reuses its memory.
TokenList analyze(uint32_t version, std::string_view text);
void analyze(uint32_t version, std::string_view text, TokenList& out);

// A range of bytes that yields no tokens.
struct UrlRun {
  uint32_t start;
  uint32_t end;
};

// The tokenizer alone, without stemming. The runs of `skip` ascend and do not overlap; they count
// as separators.
void split_tokens(std::string_view text, std::span<const UrlRun> skip, TokenList& out);

}  // namespace analyze

}  // namespace korvel::index
