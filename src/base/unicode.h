// The Unicode properties and the lower-case mapping that analysis, the query languages and schemas
// depend on. They must agree on every node of a cluster, since analyzed text is stored: all of them
// come from the one Unicode library the build links. Callable from any thread.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace korvel::base {

namespace detail {

enum CharacterClass : uint8_t { ALPHABETIC = 1, NUMBER = 2, WHITE_SPACE = 4 };

// The classes of 256 neighbouring characters each, looked up in the Unicode library once and kept:
// text beyond ASCII asks for them with every character.
using ClassPage = std::array<uint8_t, 256>;
inline constexpr size_t CLASS_PAGES = 0x110000 / 256;
extern std::atomic<const ClassPage*> class_pages[CLASS_PAGES];
const ClassPage* make_class_page(size_t page);

inline uint8_t classes_of(char32_t c) {
  const size_t page = c / 256;
  if (page >= CLASS_PAGES) [[unlikely]]
    return 0;
  const ClassPage* classes = class_pages[page].load(std::memory_order_acquire);
  if (classes == nullptr) [[unlikely]]
    classes = make_class_page(page);
  return (*classes)[c % 256];
}

}  // namespace detail

constexpr bool is_ascii_letter(char32_t c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
constexpr bool is_ascii_digit(char32_t c) { return c >= '0' && c <= '9'; }
constexpr char to_ascii_lower_case(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c;
}
// For names that ignore the case of ASCII letters: every other byte stays as it is.
std::string to_ascii_lower_case(std::string_view name);

// The property Alphabetic.
inline bool is_alphabetic(char32_t c) {
  return c < 0x80 ? is_ascii_letter(c) : (detail::classes_of(c) & detail::ALPHABETIC) != 0;
}
// The general category Number: Nd, Nl and No.
inline bool is_number(char32_t c) {
  return c < 0x80 ? is_ascii_digit(c) : (detail::classes_of(c) & detail::NUMBER) != 0;
}
inline bool is_alphanumeric(char32_t c) {
  if (c < 0x80) return is_ascii_letter(c) || is_ascii_digit(c);
  return (detail::classes_of(c) & (detail::ALPHABETIC | detail::NUMBER)) != 0;
}
// The property White_Space.
inline bool is_white_space(char32_t c) {
  if (c < 0x80) return c == ' ' || (c >= 9 && c <= 13);
  return (detail::classes_of(c) & detail::WHITE_SPACE) != 0;
}

// False for control, format, unassigned, private-use and separator characters other than the blank.
bool is_printable(char32_t c);
// The property Grapheme_Extend: combining marks and their like.
bool is_grapheme_extender(char32_t c);

// `text` without White_Space at either end.
std::string_view trim_white_space(std::string_view text);

// The lower-case form of a whole token under the root locale; the context within the token counts
// (a capital sigma at its end becomes the final form). The result is `token` itself when nothing
// changes, else it lies in `scratch`, which keeps its memory from call to call.
std::string_view to_lower_case(std::string_view token, std::string& scratch);

}  // namespace korvel::base
