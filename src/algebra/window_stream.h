// WindowStream is the interface of every position matcher: it walks the documents of one unit in
// ascending order and offers, in each document it stops at, the windows (runs of token positions)
// that match. Leaves read postings and structure boundaries; operators and filters combine other
// streams.
//
// A stream tree belongs to the evaluation of one unit and is used by one thread at a time. A
// composite stream owns the streams it reads.
#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/budget_share.h"

namespace korvel::algebra {

// Stands for "no document"; no stream delivers it.
inline constexpr uint32_t NO_DOCUMENT = 4294967295;

// Token positions count from 1, so 0 stands for "no window".
inline constexpr uint32_t NO_POSITION = 0;

// A named sub-match inside a window. `last` is inclusive; `capture_id` indexes the query's capture
// names and comes first in the order.
struct Capture {
  uint32_t start;
  uint32_t last;
  uint16_t capture_id;

  friend bool operator==(const Capture&, const Capture&) = default;
  friend std::strong_ordering operator<=>(const Capture& a, const Capture& b) {
    if (const auto order = a.capture_id <=> b.capture_id; order != 0) return order;
    if (const auto order = a.start <=> b.start; order != 0) return order;
    return a.last <=> b.last;
  }
};

// Covers the positions start .. start + len - 1.
struct PositionWindow {
  std::span<const Capture> captures;
  uint32_t start;
  uint32_t len;
};

// All windows of one document in flat arrays; a view into the stream that delivered it.
struct WindowList {
  std::span<const uint32_t> starts = {};        // strictly ascending, from 1
  std::span<const uint32_t> lengths = {};       // empty when every window is one position wide
  std::span<const uint32_t> capture_ends = {};  // empty when no window carries captures
  std::span<const Capture> captures = {};       // those of window i end before capture_ends[i]

  size_t size() const { return starts.size(); }
  bool empty() const { return starts.empty(); }

  uint32_t len(size_t index) const { return lengths.empty() ? 1 : lengths[index]; }
  std::span<const Capture> captures_of(size_t index) const {
    if (capture_ends.empty()) return {};
    const uint32_t begin = index == 0 ? 0 : capture_ends[index - 1];
    return captures.subspan(begin, capture_ends[index] - begin);
  }
  PositionWindow operator[](size_t index) const {
    return {captures_of(index), starts[index], len(index)};
  }
};

// Owns the windows of one document, for streams that compute theirs. clear() keeps the memory, so a
// stream that reuses one buffer allocates nothing from document to document.
class WindowBuffer {
 public:
  void clear();

  // `start` must be above the last one appended.
  void append(uint32_t start, uint32_t len, std::span<const Capture> captures = {});

  // Records more captures in the window appended last.
  void add_capture(const Capture& capture);
  void add_captures(std::span<const Capture> captures) {
    for (const Capture& capture : captures) add_capture(capture);
  }

  // Brings the captures of the window appended last into order and drops duplicates, as operators
  // do with what they gather from their arguments.
  void order_captures();

  size_t size() const { return starts_.size(); }
  bool empty() const { return starts_.empty(); }
  WindowList view() const { return {starts_, lengths_, capture_ends_, captures_}; }

 private:
  std::vector<uint32_t> starts_;
  std::vector<uint32_t> lengths_;       // filled from the first window wider than a position on
  std::vector<uint32_t> capture_ends_;  // filled from the first capture on
  std::vector<Capture> captures_;
};

// What an implementation provides is find_doc and load_windows; the cursor over a document's
// windows is the same for all.
class WindowStream {
 public:
  virtual ~WindowStream() = default;
  WindowStream(const WindowStream&) = delete;
  WindowStream& operator=(const WindowStream&) = delete;

  // Roughly what it holds in memory without its windows, for whoever pays for thousands.
  virtual uint64_t held_bytes() const { return 1024; }
  // Who pays for the windows that the stream copies; must outlive it. Once that request is over the
  // stream ends early, and what it has delivered is worth nothing.
  void set_budget(base::BudgetShare& budget) { budget_ = &budget; }

  // Moves to the first document at or after `target`, puts the window cursor on its first window
  // and returns it; NO_DOCUMENT when none remains. Never moves backwards: a target at or below the
  // current document only returns the cursor to the first window.
  uint32_t seek_doc(uint32_t target) {
    if (!started_ || doc_ < target) {
      started_ = true;
      doc_ = find_doc(target);
      loaded_ = false;
      windows_ = {};
    }
    cursor_ = 0;
    advanced_ = false;
    return doc_;
  }

  // The same as seek_doc.
  uint32_t skip_to(uint32_t target) { return seek_doc(target); }

  // Moves the window cursor forward to the first window that starts at or after `min_start` and
  // returns its start; NO_POSITION when there is none, the cursor then stands past the last window.
  uint32_t advance_window(uint32_t min_start);

  // A fixed estimate of the stream's size, for ordering the arguments of an operator.
  uint64_t cost() const { return cost_; }

  uint32_t window_count() { return static_cast<uint32_t>(windows().size()); }

  // The current document, NO_DOCUMENT before the first seek and when exhausted.
  uint32_t doc() const { return doc_; }

  // The window under the cursor: its start, or NO_POSITION; its length, or 1; its captures, valid
  // until the next operation on the stream.
  uint32_t window_start() {
    return cursor_ < windows().size() ? windows_.starts[cursor_] : NO_POSITION;
  }
  uint32_t window_len() { return cursor_ < windows().size() ? windows_.len(cursor_) : 1; }
  virtual std::span<const Capture> captures() {
    return cursor_ < windows().size() ? windows_.captures_of(cursor_) : std::span<const Capture>();
  }

  // Statistics that no stream has to offer yet.
  double stat_1() const { return 0; }
  double stat_2() const { return 0; }

  // All windows of the current document at once, without moving the cursor; empty without a
  // document. Valid until the stream moves to another document.
  const WindowList& windows() {
    if (!loaded_) {
      loaded_ = true;
      if (doc_ != NO_DOCUMENT && !is_over()) windows_ = load_windows();
      if (windows_.size() > paid_windows_) pay_for_windows();
    }
    return windows_;
  }

 protected:
  explicit WindowStream(uint64_t cost) : cost_(cost) {}

  // The first document at or after `target` that has a window, or NO_DOCUMENT. Called with strictly
  // ascending targets above the document found last, and never again once it has returned
  // NO_DOCUMENT.
  virtual uint32_t find_doc(uint32_t target) = 0;

  // The windows of the document that find_doc returned last; called at most once a document, and
  // only when somebody asks for them.
  virtual WindowList load_windows() = 0;

  // Whether advance_window has found the window under the cursor since the last seek.
  bool advanced() const { return advanced_; }

  // Whether nobody waits for the stream's windows any more.
  bool is_over() const { return budget_ != nullptr && budget_->is_over(); }

 private:
  // So few are not worth counting.
  static constexpr size_t FREE_WINDOWS = 1024;

  void pay_for_windows();

  const uint64_t cost_;
  base::BudgetShare* budget_ = nullptr;
  size_t paid_windows_ = FREE_WINDOWS;  // the most that one document had
  WindowList windows_;
  size_t cursor_ = 0;
  uint32_t doc_ = NO_DOCUMENT;
  bool started_ = false;
  bool loaded_ = false;
  bool advanced_ = false;
};

}  // namespace korvel::algebra
