// The classes of characters that tokenizer definitions go by, and walking over a text's characters.
// Texts are valid UTF-8 throughout the tokenizer.
#pragma once

#include <string_view>

#include "base/utf8.h"

namespace korvel::model {

// Calls visit(code point, its bytes) for each character.
template <typename Visit>
void for_each_character(std::string_view text, Visit visit) {
  const char* const end = text.data() + text.size();
  for (const char* at = text.data(); at != end;) {
    const char* const begin = at;
    const char32_t c = base::next_code_point(at, end);
    visit(c, std::string_view(begin, at));
  }
}

// The bytes of one character; empty for an empty text.
std::string_view first_character(std::string_view text);
std::string_view last_character(std::string_view text);
char32_t code_point_of(std::string_view character);

std::string_view without_leading_space(std::string_view text);
std::string_view without_trailing_space(std::string_view text);

bool is_ascii(std::string_view text);

// What regular expressions call \w.
bool is_word_character(char32_t c);
// The category Punctuation, and the symbols of ASCII too.
bool is_punctuation(char32_t c);
bool is_mark(char32_t c);
bool is_nonspacing_mark(char32_t c);
// Control, format and private-use characters, but for tab and line ends.
bool is_invisible(char32_t c);
// The blocks of CJK ideographs as BERT lists them.
bool is_ideograph(char32_t c);

}  // namespace korvel::model
