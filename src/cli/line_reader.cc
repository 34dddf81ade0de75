/*
 * Hands out lines as views into one buffer, which is refilled only when it holds no complete line.
 * next() searches, refill() drops what was given and reads a block, and await_input() polls before
 * that read, so that a silent pipe can be given up.
 */
#include "cli/line_reader.h"

#include <cerrno>

#include <poll.h>
#include <unistd.h>

#include "base/result.h"

namespace korvel::cli {
namespace {

constexpr size_t BLOCK_BYTES = 64 << 10;
constexpr int SILENCE_MS = 100;

}  // namespace

std::expected<std::optional<std::string_view>, base::IoError> LineReader::next() {
  size_t line_end = buffer_.find('\n', line_start_);
  while (line_end == std::string::npos && !at_end_) {
    // The refill moves the unfinished line to index 0, so its length is where new bytes begin:
    // with line_start_ 10 and 25 bytes held, the search goes on at 15.
    const size_t searched = buffer_.size() - line_start_;
    KORVEL_TRY_VOID(refill());
    line_end = buffer_.find('\n', searched);
  }
  if (line_start_ == buffer_.size()) return std::nullopt;

  const bool is_terminated = line_end != std::string::npos;
  if (!is_terminated) line_end = buffer_.size();
  const auto line = std::string_view(buffer_).substr(line_start_, line_end - line_start_);
  // After an unterminated last line this equals the buffer's size, so the next call returns none.
  line_start_ = is_terminated ? line_end + 1 : line_end;
  return line;
}

std::expected<void, base::IoError> LineReader::await_input() const {
  pollfd input{.fd = file_.fd(), .events = POLLIN, .revents = 0};
  while (true) {
    const int ready = poll(&input, 1, SILENCE_MS);
    if (ready > 0) return {};
    if (ready < 0 && errno != EINTR) return std::unexpected(base::IoError{errno});
    if (!keep_waiting_()) return std::unexpected(base::IoError{ECANCELED});
  }
}

std::expected<void, base::IoError> LineReader::refill() {
  buffer_.erase(0, line_start_);
  line_start_ = 0;
  KORVEL_TRY_VOID(await_input());
  char block[BLOCK_BYTES];
  const ssize_t length = TEMP_FAILURE_RETRY(read(file_.fd(), block, sizeof(block)));
  if (length < 0) return std::unexpected(base::IoError{errno});
  buffer_.append(block, static_cast<size_t>(length));
  at_end_ = length == 0;
  return {};
}

}  // namespace korvel::cli
