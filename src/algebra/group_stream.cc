/*
 * Merges the window starts of the streams that stand on one document and keeps those that occur
 * often enough. With a need of 1 every document found has a result, so grouping waits for
 * load_windows. With a higher need, streams may share a document but no start, so find_doc groups
 * at once, moves on when nothing is left and keeps the result for load_windows.
 */
#include "algebra/group_stream.h"

#include <algorithm>
#include <utility>

namespace korvel::algebra {

GroupStream::GroupStream(uint64_t cost, StreamList arguments, size_t need)
    : WindowStream(cost),
      arguments_(std::move(arguments)),
      documents_(arguments_, need),
      need_(need) {}

uint32_t GroupStream::find_doc(uint32_t target) {
  for (;;) {
    const uint32_t doc = documents_.seek(target);
    if (doc == NO_DOCUMENT || need_ == 1) return doc;
    found_ = group();
    if (!found_.empty()) return doc;
    target = doc + 1;
  }
}

WindowList GroupStream::load_windows() { return need_ == 1 ? group() : found_; }

WindowList GroupStream::group() {
  const auto standing = documents_.standing();
  const bool has_captures = std::any_of(standing.begin(), standing.end(), [](WindowStream* stream) {
    return !stream->windows().capture_ends.empty();
  });
  if (has_captures) return group_with_captures(standing);
  // The starts of a single stream need no merging and are handed on directly.
  if (standing.size() == 1) return {.starts = standing.front()->windows().starts};

  starts_.clear();
  for (WindowStream* stream : standing) {
    const auto starts = stream->windows().starts;
    starts_.insert(starts_.end(), starts.begin(), starts.end());
  }
  std::sort(starts_.begin(), starts_.end());
  if (need_ == 1) {
    starts_.erase(std::unique(starts_.begin(), starts_.end()), starts_.end());
    return {.starts = starts_};
  }
  size_t kept = 0;
  for (size_t i = 0, end = 0; i < starts_.size(); i = end) {
    while (end < starts_.size() && starts_[end] == starts_[i]) ++end;
    // Equal starts form a run, whose length is the number of windows there. With a need of 2, the
    // starts 3 3 5 8 8 leave 3 and 8. Writing in place works because `kept` never passes the start
    // of the current run.
    if (end - i >= need_) starts_[kept++] = starts_[i];
  }
  starts_.resize(kept);
  return {.starts = starts_};
}

WindowList GroupStream::group_with_captures(std::span<WindowStream* const> standing) {
  entries_.clear();
  for (uint32_t stream = 0; stream < standing.size(); ++stream) {
    const auto starts = standing[stream]->windows().starts;
    // Sorting mixes the streams, so each entry remembers its stream and window, by which its
    // captures are found again.
    for (size_t i = 0; i < starts.size(); ++i) entries_.push_back({starts[i], stream, i});
  }
  std::sort(entries_.begin(), entries_.end(),
            [](const Entry& a, const Entry& b) { return a.start < b.start; });

  buffer_.clear();
  for (size_t i = 0, end = 0; i < entries_.size(); i = end) {
    while (end < entries_.size() && entries_[end].start == entries_[i].start) ++end;
    if (end - i < need_) continue;
    buffer_.append(entries_[i].start, 1);
    for (size_t at = i; at < end; ++at) {
      const auto& [start, stream, index] = entries_[at];
      // The window gets the captures of every argument that starts here, not just of as many as
      // are needed. They arrive stream by stream and are ordered once all are in.
      buffer_.add_captures(standing[stream]->windows().captures_of(index));
    }
    buffer_.order_captures();
  }
  return buffer_.view();
}

}  // namespace korvel::algebra
