/*
 * Takes documents and windows from an inner stream unchanged and adds to each window a capture
 * that spans it.
 */
#include "algebra/buffered_stream.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace korvel::algebra {

BufferedStream::BufferedStream(std::unique_ptr<WindowStream> inner, uint16_t capture_id)
    : WindowStream(inner->cost()), inner_(std::move(inner)), capture_id_(capture_id) {}

std::span<const Capture> BufferedStream::captures() {
  return advanced() ? WindowStream::captures() : std::span<const Capture>();
}

uint32_t BufferedStream::find_doc(uint32_t target) { return inner_->seek_doc(target); }

WindowList BufferedStream::load_windows() {
  const WindowList& inner = inner_->windows();
  buffer_.clear();
  for (size_t i = 0; i < inner.size(); ++i) {
    const PositionWindow window = inner[i];
    // The capture's end is inclusive: start 5 and length 3 end at 7, and length 0 counts as 1 and
    // ends at 5. The cap keeps the sum from wrapping past the largest position.
    const uint32_t reach = std::max(window.len, 1u) - 1;
    const uint32_t last =
        window.start + std::min(reach, std::numeric_limits<uint32_t>::max() - window.start);
    buffer_.append(window.start, window.len, window.captures);
    buffer_.add_capture({window.start, last, capture_id_});
  }
  return buffer_.view();
}

}  // namespace korvel::algebra
