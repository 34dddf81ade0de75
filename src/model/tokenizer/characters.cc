/*
 * Takes single UTF-8 characters off either end of a text and sorts code points into the classes
 * that tokenizers split and clean by. The class tests mostly settle ASCII by plain comparisons and
 * ask ICU for the general category of the rest. An empty text yields an empty character, whose
 * code point is given as 0.
 */
#include "model/tokenizer/characters.h"

#include <algorithm>

#include <unicode/uchar.h>

#include "base/unicode.h"

namespace korvel::model {
namespace {

// The macro gives a category as one bit, so a single test covers several.
bool is_in(char32_t c, uint32_t categories) { return (U_GET_GC_MASK(c) & categories) != 0; }

}  // namespace

std::string_view first_character(std::string_view text) {
  size_t length = text.empty() ? 0 : 1;
  while (length < text.size() && base::is_utf8_continuation(text[length])) ++length;
  return text.substr(0, length);
}

// Steps back over continuation bytes to the lead byte: for "aé", of 3 bytes, it starts at 1.
std::string_view last_character(std::string_view text) {
  size_t begin = text.empty() ? 0 : text.size() - 1;
  while (begin > 0 && base::is_utf8_continuation(text[begin])) --begin;
  return text.substr(begin);
}

char32_t code_point_of(std::string_view character) {
  const char* at = character.data();
  return character.empty() ? 0 : base::next_code_point(at, at + character.size());
}

// The loop ends on an empty text because 0, its code point, isn't white space.
std::string_view without_leading_space(std::string_view text) {
  while (base::is_white_space(code_point_of(first_character(text))))
    text.remove_prefix(first_character(text).size());
  return text;
}

std::string_view without_trailing_space(std::string_view text) {
  while (base::is_white_space(code_point_of(last_character(text))))
    text.remove_suffix(last_character(text).size());
  return text;
}

bool is_ascii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<uint8_t>(c) < 0x80; });
}

// Beyond letters and digits, marks, connectors such as "_" and the zero-width joiners count, so a
// word isn't cut at them.
bool is_word_character(char32_t c) {
  if (c < 0x80) return base::is_alphanumeric(c) || c == '_';
  return base::is_alphabetic(c) || is_in(c, U_GC_M_MASK | U_GC_ND_MASK | U_GC_PC_MASK) ||
         u_hasBinaryProperty(c, UCHAR_JOIN_CONTROL);
}

// ASCII symbols such as "$" and "+" count too, but beyond ASCII only the punctuation categories
// do, so "€" doesn't.
bool is_punctuation(char32_t c) {
  return c < 0x80 ? c > ' ' && c < 0x7F && !base::is_alphanumeric(c) : is_in(c, U_GC_P_MASK);
}

bool is_mark(char32_t c) { return c >= 0x80 && is_in(c, U_GC_M_MASK); }

bool is_nonspacing_mark(char32_t c) { return c >= 0x80 && is_in(c, U_GC_MN_MASK); }

bool is_invisible(char32_t c) {
  // Tab, line feed and carriage return stay visible, as they separate words. Delete, 0x7F, falls
  // through to the categories, where it is a control.
  if (c < 0x7F) return c < ' ' && c != '\t' && c != '\n' && c != '\r';
  return is_in(c, U_GC_CC_MASK | U_GC_CF_MASK | U_GC_CO_MASK);
}

bool is_ideograph(char32_t c) {
  constexpr std::pair<char32_t, char32_t> BLOCKS[] = {
      {0x3400, 0x4DBF},   {0x4E00, 0x9FFF},   {0xF900, 0xFAFF},  {0x20000, 0x2A6DF},
      {0x2A700, 0x2B81F}, {0x2B920, 0x2CEAF}, {0x2F800, 0x2FA1F}};
  // The blocks ascend, so the first comparison settles everything below 0x3400, Latin text
  // included, without a search.
  return c >= BLOCKS[0].first && std::ranges::any_of(BLOCKS, [&](const auto& block) {
           return c >= block.first && c <= block.second;
         });
}

}  // namespace korvel::model
