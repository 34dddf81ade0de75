/*
 * Streams that take their documents and captures from a leading argument. DiffStream drops the
 * starts that a second stream has too, ShiftStream moves each start by one position, and
 * BetweenStream keeps starts that lie between those of two others. The latter two must build their
 * windows in find_doc to learn whether a document keeps any, so their load_windows only hands out
 * the buffer; DiffStream merely tests there and builds on loading.
 */
#include "algebra/lead_stream.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "algebra/start_cursor.h"

namespace korvel::algebra {

namespace {

std::span<const uint32_t> starts_in(WindowStream& stream, uint32_t doc) {
  // A seek may land on a later document, whose starts must not be taken for those of `doc`.
  return stream.seek_doc(doc) == doc ? stream.windows().starts : std::span<const uint32_t>();
}

void append_single(WindowBuffer& buffer, uint32_t start, std::span<const Capture> captures) {
  buffer.append(start, 1, captures);
  buffer.order_captures();
}

}  // namespace

DiffStream::DiffStream(std::unique_ptr<WindowStream> from, std::unique_ptr<WindowStream> taken)
    : WindowStream(from->cost()), from_(std::move(from)), taken_(std::move(taken)) {}

uint32_t DiffStream::find_doc(uint32_t target) {
  for (;;) {
    const uint32_t doc = from_->seek_doc(target);
    // When the second stream lacks the document, nothing can be removed from it.
    if (doc == NO_DOCUMENT || taken_->seek_doc(doc) != doc) return doc;
    const auto starts = from_->windows().starts;
    const auto taken = taken_->windows().starts;
    // A document is passed over only if all its starts are taken. More starts than taken ones rule
    // that out without comparing them one by one.
    if (starts.size() > taken.size() ||
        !std::includes(taken.begin(), taken.end(), starts.begin(), starts.end())) {
      return doc;
    }
    target = doc + 1;
  }
}

WindowList DiffStream::load_windows() {
  const WindowList& from = from_->windows();
  // After find_doc the second stream may already stand on a later document; then nothing is taken
  // from this one.
  const auto taken =
      taken_->doc() == doc() ? taken_->windows().starts : std::span<const uint32_t>();
  if (from.capture_ends.empty()) {
    if (taken.empty()) return {.starts = from.starts};
    // What lies between two taken starts is copied at once: `from` may be every position.
    starts_.clear();
    StartCursor cursor{from.starts};
    // With starts 1 2 3 5 9 and 2 5 taken, the first round copies 1 and steps over 2, the second
    // copies 3 and steps over 5, and the copy after the loop adds 9.
    for (const uint32_t start : taken) {
      const size_t begin = cursor.at;
      const bool found = cursor.seek(start);
      starts_.insert(starts_.end(), from.starts.begin() + static_cast<ptrdiff_t>(begin),
                     from.starts.begin() + static_cast<ptrdiff_t>(cursor.at));
      if (found && cursor.start() == start) ++cursor.at;
    }
    starts_.insert(starts_.end(), from.starts.begin() + static_cast<ptrdiff_t>(cursor.at),
                   from.starts.end());
    return {.starts = starts_};
  }

  buffer_.clear();
  StartCursor cursor{taken};
  // Both lists ascend, so one cursor that only moves forward serves all windows.
  for (size_t i = 0; i < from.size(); ++i) {
    if (cursor.seek(from.starts[i]) && cursor.start() == from.starts[i]) continue;
    append_single(buffer_, from.starts[i], from.captures_of(i));
  }
  return buffer_.view();
}

ShiftStream::ShiftStream(std::unique_ptr<WindowStream> argument, bool forward)
    : WindowStream(argument->cost()), argument_(std::move(argument)), forward_(forward) {}

uint32_t ShiftStream::find_doc(uint32_t target) {
  for (;;) {
    const uint32_t doc = argument_->seek_doc(target);
    if (doc == NO_DOCUMENT) return NO_DOCUMENT;
    buffer_.clear();
    const WindowList& windows = argument_->windows();
    for (size_t i = 0; i < windows.size(); ++i) {
      const uint32_t start = windows.starts[i];
      // A step forward from the largest position would wrap to 0, and a step back from 1 would
      // arrive at 0, so these windows are dropped. Going back, starts 1 and 4 leave only 3.
      if (start == (forward_ ? std::numeric_limits<uint32_t>::max() : 1)) continue;
      append_single(buffer_, forward_ ? start + 1 : start - 1, windows.captures_of(i));
    }
    if (!buffer_.empty()) return doc;
    target = doc + 1;
  }
}

WindowList ShiftStream::load_windows() { return buffer_.view(); }

// At least two arguments are needed, as find_doc reads the second. With exactly two, the second is
// also the last and sets both bounds.
BetweenStream::BetweenStream(StreamList arguments)
    : WindowStream(arguments.front()->cost()), arguments_(std::move(arguments)) {}

uint32_t BetweenStream::find_doc(uint32_t target) {
  for (;;) {
    const uint32_t doc = arguments_.front()->seek_doc(target);
    if (doc == NO_DOCUMENT) return NO_DOCUMENT;
    const auto before = starts_in(*arguments_[1], doc);
    const auto after = starts_in(*arguments_.back(), doc);
    buffer_.clear();
    if (!before.empty() && !after.empty()) {
      const WindowList& windows = arguments_.front()->windows();
      for (size_t i = 0; i < windows.size(); ++i) {
        const uint32_t start = windows.starts[i];
        // The outermost starts suffice: some start lies before the window exactly when the first
        // one does, and likewise the last one after it. With 3 8 before and 6 12 after, starts
        // from 4 to 11 stay.
        if (before.front() < start && start < after.back()) {
          append_single(buffer_, start, windows.captures_of(i));
        }
      }
    }
    if (!buffer_.empty()) return doc;
    target = doc + 1;
  }
}

WindowList BetweenStream::load_windows() { return buffer_.view(); }

}  // namespace korvel::algebra
