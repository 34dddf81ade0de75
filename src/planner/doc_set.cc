/*
 * Filters one stream of windows by another, document by document. Exclusion compares document
 * numbers alone, while the window filter compares positions. The latter's find_doc does just
 * enough work to know that a document stays, and load_windows resumes from the same next_window_
 * and kept_.
 */
#include "planner/doc_set.h"

#include <algorithm>
#include <utility>

namespace korvel::planner {

using algebra::NO_DOCUMENT;
using algebra::WindowList;
using algebra::WindowStream;

// The base is initialized before the members, so the cost is read while `positive` still owns its
// stream.
ExcludeDocSet::ExcludeDocSet(std::unique_ptr<WindowStream> positive,
                             std::unique_ptr<WindowStream> negative)
    : WindowStream(positive->cost()),
      positive_(std::move(positive)),
      negative_(std::move(negative)) {}

uint32_t ExcludeDocSet::find_doc(uint32_t target) {
  uint32_t doc = positive_->seek_doc(target);
  while (doc != NO_DOCUMENT && negative_->seek_doc(doc) == doc) doc = positive_->seek_doc(doc + 1);
  return doc;
}

WindowDocSet::WindowDocSet(std::unique_ptr<WindowStream> inner,
                           std::unique_ptr<WindowStream> boundaries)
    : WindowStream(inner->cost()), inner_(std::move(inner)), boundaries_(std::move(boundaries)) {}

// Stops at the first window that stays; the others are looked at when somebody wants them.
uint32_t WindowDocSet::find_doc(uint32_t target) {
  for (;;) {
    const uint32_t doc = inner_->seek_doc(target);
    // Windows one position wide cross nothing.
    if (doc == NO_DOCUMENT || inner_->windows().lengths.empty()) return doc;
    // Cleared for each document, or one without boundaries would be filtered by the starts of an
    // earlier one.
    boundary_ = {};
    if (boundaries_->seek_doc(doc) == doc) boundary_ = {boundaries_->windows().starts};
    next_window_ = 0;
    kept_.clear();
    if (append_next()) return doc;
    target = doc + 1;
  }
}

WindowList WindowDocSet::load_windows() {
  // For such a document find_doc returned before it cleared kept_, which may still hold windows of
  // another document.
  if (inner_->windows().lengths.empty()) return inner_->windows();
  while (append_next()) {
  }
  return kept_.view();
}

bool WindowDocSet::append_next() {
  const WindowList& windows = inner_->windows();
  while (next_window_ < windows.size()) {
    const auto [captures, start, width] = windows[next_window_++];
    const uint32_t len = std::max(width, 1u);
    // The search begins one past the start, as a boundary there is allowed. A window at 3 of width
    // 3 is dropped for a boundary at 5, since 5 - 3 < 3, but not for one at 6.
    if (len > 1 && boundary_.seek(start + 1) && boundary_.start() - start < len) continue;
    kept_.append(start, len, captures);
    return true;
  }
  return false;
}

std::unique_ptr<WindowStream> doc_set::exclude(std::unique_ptr<WindowStream> positive,
                                               std::unique_ptr<WindowStream> negative) {
  return std::make_unique<ExcludeDocSet>(std::move(positive), std::move(negative));
}

std::vector<uint32_t> doc_set::collect_docnos(WindowStream& stream) {
  std::vector<uint32_t> docnos;
  for (uint32_t doc = stream.seek_doc(0); doc != NO_DOCUMENT; doc = stream.seek_doc(doc + 1)) {
    docnos.push_back(doc);
  }
  return docnos;
}

}  // namespace korvel::planner
