// The normalizer that SentencePiece models carry in compiled form: a double-array trie from short
// sequences of characters to their replacements. Any number of threads may use one at once.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <unicode/brkiter.h>

namespace korvel::model {

class CharacterMap {
 public:
  // From base 64: the trie's length in bytes, the trie, and the replacements, each ended by a zero
  // byte. None if it is not that.
  static std::optional<CharacterMap> decode(std::string_view base64);

  std::string apply(std::string_view text) const;

 private:
  // What the shortest entry that `bytes` begin with stands for.
  std::optional<std::string_view> replacement(std::string_view bytes) const;
  void append_mapped(std::string& out, std::string_view grapheme) const;

  std::vector<uint32_t> units_;
  std::string replacements_;
  // Only ever cloned: an iterator holds its place in a text.
  std::shared_ptr<const icu::BreakIterator> graphemes_;
};

}  // namespace korvel::model
