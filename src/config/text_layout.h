// Lays out running text for a terminal or a file.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace korvel::config {

// The lines of `text`, broken at blanks so that none is longer than `width` characters unless a
// single word is. Line breaks in the text stay. The views point into `text`.
std::vector<std::string_view> wrap_text(std::string_view text, size_t width);

// The words with `separator` between them.
std::string join_words(std::span<const std::string_view> words, std::string_view separator);

}  // namespace korvel::config
