// A place in a query text, which both languages read character by character.
#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

#include "base/utf8.h"

namespace korvel::dsl {

class TextCursor {
 public:
  explicit TextCursor(std::string_view text, size_t position = 0)
      : text_(text), position_(position) {}

  // In bytes.
  size_t position() const { return position_; }

 protected:
  bool at_end() const { return position_ == text_.size(); }

  // The next character, or none at the end of the text.
  std::optional<char32_t> peek() const {
    if (at_end()) return std::nullopt;
    const char* at = text_.data() + position_;
    return base::next_code_point(at, text_.data() + text_.size());
  }

  // Moves behind the character that peek() shows.
  void step() {
    const char* at = text_.data() + position_;
    base::next_code_point(at, text_.data() + text_.size());
    position_ = static_cast<size_t>(at - text_.data());
  }

  template <typename Predicate>
  void skip_while(Predicate predicate) {
    for (auto c = peek(); c && predicate(*c); c = peek()) step();
  }

  std::string_view text_;
  size_t position_;
};

}  // namespace korvel::dsl
