/*
 * Stores a document's windows compactly and moves the cursor over them. Lengths and captures get
 * arrays only once a window needs them, and the earlier windows are then filled in.
 */
#include "algebra/window_stream.h"

#include <algorithm>
#include <utility>

#include "algebra/gallop.h"

namespace korvel::algebra {

void WindowBuffer::clear() {
  starts_.clear();
  lengths_.clear();
  capture_ends_.clear();
  captures_.clear();
}

void WindowBuffer::append(uint32_t start, uint32_t len, std::span<const Capture> captures) {
  // After three windows of length 1, one of length 4 makes the lengths 1, 1, 1, 4.
  if (len != 1 && lengths_.empty()) lengths_.assign(starts_.size(), 1);
  if (len != 1 || !lengths_.empty()) lengths_.push_back(len);
  starts_.push_back(start);
  if (!capture_ends_.empty()) capture_ends_.push_back(static_cast<uint32_t>(captures_.size()));
  add_captures(captures);
}

void WindowBuffer::add_capture(const Capture& capture) {
  // Gives the windows so far an end of 0, meaning no captures; the last one is corrected below.
  if (capture_ends_.empty()) capture_ends_.assign(starts_.size(), 0);
  captures_.push_back(capture);
  capture_ends_.back() = static_cast<uint32_t>(captures_.size());
}

void WindowBuffer::order_captures() {
  if (capture_ends_.empty()) return;
  // The captures of the last window begin where those of the window before it end.
  const auto begin =
      captures_.begin() + (capture_ends_.size() > 1 ? capture_ends_[capture_ends_.size() - 2] : 0);
  std::sort(begin, captures_.end());
  captures_.erase(std::unique(begin, captures_.end()), captures_.end());
  capture_ends_.back() = static_cast<uint32_t>(captures_.size());
}

// Streams keep the room for the windows of the document that had most.
void WindowStream::pay_for_windows() {
  const size_t arrays = 1 + !windows_.lengths.empty() + !windows_.capture_ends.empty();
  // Charges only growth: 2000 windows after 1024 paid add 976 entries per array in use. The caller
  // ensures that the size has grown.
  const size_t more = windows_.size() - std::exchange(paid_windows_, windows_.size());
  if (budget_ != nullptr) budget_->hold(more * arrays * sizeof(uint32_t));
}

uint32_t WindowStream::advance_window(uint32_t min_start) {
  const auto starts = windows().starts;
  cursor_ = gallop(starts, cursor_, min_start);
  advanced_ = cursor_ < starts.size();
  return advanced_ ? starts[cursor_] : NO_POSITION;
}

}  // namespace korvel::algebra
