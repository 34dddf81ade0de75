// The Unicode properties and the lower-case mapping that analysis, the query languages and schemas
// depend on. They must agree on every node of a cluster, since analyzed text is stored: all of them
// come from the one Unicode library the build links. Callable from any thread.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace korvel::base {

namespace detail {
bool is_alphabetic_beyond_ascii(char32_t c);
bool is_number_beyond_ascii(char32_t c);
bool is_white_space_beyond_ascii(char32_t c);
}  // namespace detail

constexpr bool is_ascii_letter(char32_t c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
constexpr bool is_ascii_digit(char32_t c) { return c >= '0' && c <= '9'; }

// The property Alphabetic.
inline bool is_alphabetic(char32_t c) {
  return c < 0x80 ? is_ascii_letter(c) : detail::is_alphabetic_beyond_ascii(c);
}
// The general category Number: Nd, Nl and No.
inline bool is_number(char32_t c) {
  return c < 0x80 ? is_ascii_digit(c) : detail::is_number_beyond_ascii(c);
}
inline bool is_alphanumeric(char32_t c) { return is_alphabetic(c) || is_number(c); }
// The property White_Space.
inline bool is_white_space(char32_t c) {
  return c < 0x80 ? c == ' ' || (c >= 9 && c <= 13) : detail::is_white_space_beyond_ascii(c);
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
