#include "base/utf8.h"

#include <cstring>

namespace korvel::base {

namespace {

// Reads the sequence at `at`, whose first byte is not ASCII. Whether it is valid or not, `at` then
// stands behind the bytes that belong to it.
bool read_multibyte(const char*& at, const char* end, char32_t& out) {
  const auto first = static_cast<uint8_t>(*at++);
  int following;
  char32_t value;
  // The second byte's range is narrower where a full one would allow overlong forms, surrogates or
  // values above U+10FFFF.
  uint8_t low = 0x80;
  uint8_t high = 0xBF;
  if (first >= 0xC2 && first <= 0xDF) {
    following = 1;
    value = first & 0x1F;
  } else if (first >= 0xE0 && first <= 0xEF) {
    following = 2;
    value = first & 0x0F;
    if (first == 0xE0) low = 0xA0;
    if (first == 0xED) high = 0x9F;
  } else if (first >= 0xF0 && first <= 0xF4) {
    following = 3;
    value = first & 0x07;
    if (first == 0xF0) low = 0x90;
    if (first == 0xF4) high = 0x8F;
  } else {
    return false;
  }
  for (; following > 0; --following) {
    if (at == end) return false;
    const auto byte = static_cast<uint8_t>(*at);
    if (byte < low || byte > high) return false;
    value = value << 6 | (byte & 0x3F);
    ++at;
    low = 0x80;
    high = 0xBF;
  }
  out = value;
  return true;
}

const char* skip_ascii(const char* at, const char* end) {
  while (end - at >= 16) {
    uint64_t words[2];
    std::memcpy(words, at, sizeof(words));
    if (((words[0] | words[1]) & 0x8080808080808080) != 0) break;
    at += 16;
  }
  while (at != end && static_cast<uint8_t>(*at) < 0x80) ++at;
  return at;
}

}  // namespace

size_t valid_utf8_length(std::string_view text) {
  const char* at = text.data();
  const char* const end = at + text.size();
  while (true) {
    at = skip_ascii(at, end);
    // Until two ASCII characters in a row: looking for a long run of them costs more than it saves
    // where single blanks stand between words of another script.
    while (at != end) {
      const char* const start = at;
      const char32_t c = next_code_point(at, end);
      if (c < 0x80 && at != end && static_cast<uint8_t>(*at) < 0x80) break;
      // The replacement character can stand in the text itself.
      if (c == REPLACEMENT_CHARACTER && std::string_view(start, at) != "\uFFFD")
        return static_cast<size_t>(start - text.data());
    }
    if (at == end) return text.size();
  }
}

bool is_valid_utf8(std::string_view text) { return valid_utf8_length(text) == text.size(); }

char32_t detail::decode_multibyte(const char*& at, const char* end) {
  char32_t value;
  return read_multibyte(at, end, value) ? value : REPLACEMENT_CHARACTER;
}

void append_utf8(std::string& out, char32_t code_point) {
  if (code_point > 0x10FFFF || (code_point >= 0xD800 && code_point <= 0xDFFF))
    code_point = REPLACEMENT_CHARACTER;
  const auto continuation = [&](int shift) {
    return static_cast<char>(0x80 | (code_point >> shift & 0x3F));
  };
  if (code_point < 0x80) {
    out += static_cast<char>(code_point);
  } else if (code_point < 0x800) {
    out += static_cast<char>(0xC0 | code_point >> 6);
    out += continuation(0);
  } else if (code_point < 0x10000) {
    out += static_cast<char>(0xE0 | code_point >> 12);
    out += continuation(6);
    out += continuation(0);
  } else {
    out += static_cast<char>(0xF0 | code_point >> 18);
    out += continuation(12);
    out += continuation(6);
    out += continuation(0);
  }
}

std::string to_valid_utf8(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  while (true) {
    const size_t valid = valid_utf8_length(text);
    out.append(text.substr(0, valid));
    text.remove_prefix(valid);
    if (text.empty()) return out;
    const char* at = text.data();
    append_utf8(out, next_code_point(at, text.data() + text.size()));
    text.remove_prefix(static_cast<size_t>(at - text.data()));
  }
}

}  // namespace korvel::base
