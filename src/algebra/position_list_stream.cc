/*
 * Gallops forward over the ascending docnos and keeps the place in index_, from which the window
 * loader slices out the positions without copying.
 */
#include "algebra/position_list_stream.h"

#include <utility>

#include "algebra/gallop.h"

namespace korvel::algebra {

PositionListStream::PositionListStream(PostingList postings)
    : WindowStream(postings.size()), postings_(postings) {}

// The base is initialized first, so normalize() has finished before the move empties the
// parameter.
PositionListStream::PositionListStream(PostingListBuilder postings)
    : WindowStream(postings.normalize()), owned_(std::move(postings)), postings_(owned_.view()) {}

uint32_t PositionListStream::find_doc(uint32_t target) {
  index_ = gallop(postings_.docnos, index_, target);
  return index_ < postings_.size() ? postings_.docnos[index_] : NO_DOCUMENT;
}

WindowList PositionListStream::load_windows() { return {.starts = postings_.positions_of(index_)}; }

}  // namespace korvel::algebra
