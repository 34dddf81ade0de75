// Cutting up the bucket's small text records.
#pragma once

#include <string_view>

namespace korvel::server {

// Takes everything before the first `separator` off `text`, and the separator with it.
inline std::string_view take_until(std::string_view& text, char separator) {
  const std::string_view piece = text.substr(0, text.find(separator));
  text.remove_prefix(piece.size() == text.size() ? piece.size() : piece.size() + 1);
  return piece;
}

// Takes the first line off `text`. It ends in "\n" or "\r\n", or with the text.
inline std::string_view take_line(std::string_view& text) {
  const size_t size = text.size();
  std::string_view line = take_until(text, '\n');
  if (line.size() < size && line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

}  // namespace korvel::server
