#include "config/text_layout.h"

#include <algorithm>

#include "base/utf8.h"

namespace korvel::config {
namespace {

size_t count_characters(std::string_view text) {
  return static_cast<size_t>(
      std::ranges::count_if(text, [](char c) { return !base::is_utf8_continuation(c); }));
}

}  // namespace

std::vector<std::string_view> wrap_text(std::string_view text, size_t width) {
  std::vector<std::string_view> lines;
  size_t start = 0;  // of the current line
  size_t end = 0;    // of the last word that fits on it
  while (end < text.size()) {
    if (text[end] == '\n') {
      lines.push_back(text.substr(start, end - start));
      start = ++end;
      continue;
    }
    const size_t word_end = std::min(text.find_first_of(" \n", end + 1), text.size());
    if (end > start && count_characters(text.substr(start, word_end - start)) > width) {
      lines.push_back(text.substr(start, end - start));
      start = end = end + 1;  // behind the blank
      continue;
    }
    end = word_end;
  }
  if (end > start) lines.push_back(text.substr(start, end - start));
  return lines;
}

std::string join_words(std::span<const std::string_view> words, std::string_view separator) {
  std::string out;
  for (size_t at = 0; at < words.size(); ++at) {
    if (at > 0) out += separator;
    out += words[at];
  }
  return out;
}

}  // namespace korvel::config
