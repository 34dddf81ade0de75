// Reads a file or a pipe line by line, holding no more of it than the longest line and one block.
#pragma once

#include <cstddef>
#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/file.h"

namespace korvel::cli {

class LineReader {
 public:
  // Asked now and then while a pipe stays silent. False gives up waiting, with ECANCELED.
  using KeepWaiting = std::function<bool()>;

  LineReader(base::File file, KeepWaiting keep_waiting)
      : file_(std::move(file)), keep_waiting_(std::move(keep_waiting)) {}

  // The next line without its "\n", valid until the next call; none at the end of the file.
  std::expected<std::optional<std::string_view>, base::IoError> next();

 private:
  std::expected<void, base::IoError> await_input() const;
  // Drops the lines already given, and appends a block.
  std::expected<void, base::IoError> refill();

  base::File file_;
  KeepWaiting keep_waiting_;
  std::string buffer_;
  size_t line_start_ = 0;
  bool at_end_ = false;
};

}  // namespace korvel::cli
