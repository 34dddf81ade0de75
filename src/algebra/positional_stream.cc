/*
 * Joins the arguments on their documents and runs the matcher over the windows of each shared one.
 * find_doc() stops once a first match is in the buffer, and load_windows() continues from that
 * same matcher state, so begin_document() must run exactly once per document. Matches that cross a
 * boundary of the cut are dropped before they reach the buffer.
 */
#include "algebra/positional_stream.h"

namespace korvel::algebra {

template <typename Matcher>
PositionalStream<Matcher>::PositionalStream(uint64_t cost, StreamList arguments,
                                            std::unique_ptr<WindowStream> cut, Matcher matcher)
    : WindowStream(cost),
      arguments_(std::move(arguments)),
      cut_(std::move(cut)),
      documents_(arguments_),
      matcher_(std::move(matcher)),
      windows_(arguments_.size()) {}

// Stops at the first match; the others are looked for when somebody wants the windows.
template <typename Matcher>
uint32_t PositionalStream<Matcher>::find_doc(uint32_t target) {
  for (;;) {
    const uint32_t doc = documents_.seek(target);
    if (doc == NO_DOCUMENT || is_over()) return NO_DOCUMENT;
    current_ = doc;
    if (begin_document() && append_next()) return doc;
    target = doc + 1;
  }
}

template <typename Matcher>
WindowList PositionalStream<Matcher>::load_windows() {
  constexpr size_t WINDOWS_BETWEEN_CHECKS = 1024;
  while (append_next()) {
    // Asking at multiples of 1024 windows keeps the check cheap while a huge document can still be
    // abandoned.
    if (buffer_.size() % WINDOWS_BETWEEN_CHECKS == 0 && is_over()) break;
  }
  return buffer_.view();
}

template <typename Matcher>
bool PositionalStream<Matcher>::begin_document() {
  has_captures_ = false;
  for (size_t i = 0; i < arguments_.size(); ++i) {
    // The pointers stay good while the arguments remain on this document; the matcher reads
    // through them until the next one begins.
    windows_[i] = &arguments_[i]->windows();
    // A stored stream whose read failed has none.
    if (windows_[i]->empty()) return false;
    has_captures_ |= !windows_[i]->capture_ends.empty();
  }
  // Without a cut the boundaries count as read and stay empty, so crosses_cut() finds nothing and
  // cut_ is not touched.
  boundaries_read_ = !cut_;
  boundaries_ = {};
  buffer_.clear();
  matcher_.begin(windows_);
  return true;
}

template <typename Matcher>
bool PositionalStream<Matcher>::append_next() {
  PositionMatch match;
  do {
    // A match one position wide has no room for a boundary after its start, so it needs no check.
    if (!matcher_.next(match)) return false;
  } while (match.len > 1 && crosses_cut(match));

  buffer_.append(match.start, match.len);
  if (has_captures_) {
    for (size_t i = 0; i < windows_.size(); ++i) {
      buffer_.add_captures(windows_[i]->captures_of(matcher_.chosen(i)));
    }
    buffer_.order_captures();
  }
  return true;
}

template <typename Matcher>
bool PositionalStream<Matcher>::crosses_cut(const PositionMatch& match) {
  if (!boundaries_read_) {
    boundaries_read_ = true;
    // The cut may land on a later document; the boundaries then stay empty.
    if (cut_->seek_doc(current_) == current_) boundaries_ = {cut_->windows().starts};
  }
  // A match at 5 of length 3 covers 5 to 7: a boundary at 6 crosses it, one at 8 does not.
  return boundaries_.seek(match.start + 1) && boundaries_.start() - match.start < match.len;
}

template class PositionalStream<AlignedMatcher>;
template class PositionalStream<AdjacentMatcher>;
template class PositionalStream<ChainMatcher>;
template class PositionalStream<GapMatcher>;
template class PositionalStream<InRangeMatcher>;
template class PositionalStream<MirroredMatcher<ChainMatcher>>;
template class PositionalStream<MirroredMatcher<InRangeMatcher>>;

}  // namespace korvel::algebra
