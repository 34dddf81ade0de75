#include "algebra/document_join.h"

#include <algorithm>

#include "base/assert.h"

namespace korvel::algebra {

namespace {

bool later(const Quorum::Member& a, const Quorum::Member& b) { return a.doc > b.doc; }

}  // namespace

Conjunction::Conjunction(const StreamList& streams) {
  KORVEL_ASSERT(!streams.empty(), "a conjunction has members");
  for (const auto& stream : streams) streams_.push_back(stream.get());
  std::stable_sort(streams_.begin(), streams_.end(),
                   [](const auto* a, const auto* b) { return a->cost() < b->cost(); });
}

Quorum::Quorum(const StreamList& streams, size_t need) : need_(std::max<size_t>(need, 1)) {
  for (const auto& stream : streams) members_.push_back({0, stream.get()});
}

uint32_t Quorum::seek(uint32_t target) {
  for (;;) {
    advance_standing(target);
    while (waiting_ > 0 && members_.front().doc < target) advance_top(target);
    if (waiting_ < need_) return NO_DOCUMENT;

    const uint32_t doc = members_.front().doc;
    while (waiting_ > 0 && members_.front().doc == doc) {
      std::pop_heap(members_.begin(), members_.begin() + static_cast<ptrdiff_t>(waiting_), later);
      --waiting_;
    }
    if (members_.size() - waiting_ >= need_) return doc;
    target = doc + 1;
  }
}

// Moves the standing streams to `target` and back into the heap; exhausted ones leave for good.
void Quorum::advance_standing(uint32_t target) {
  while (waiting_ < members_.size()) {
    Member& member = members_[waiting_];
    member.doc = member.stream->seek_doc(target);
    if (member.doc == NO_DOCUMENT) {
      member = members_.back();
      members_.pop_back();
    } else {
      ++waiting_;
      std::push_heap(members_.begin(), members_.begin() + static_cast<ptrdiff_t>(waiting_), later);
    }
  }
}

void Quorum::advance_top(uint32_t target) {
  std::pop_heap(members_.begin(), members_.begin() + static_cast<ptrdiff_t>(waiting_), later);
  --waiting_;
  advance_standing(target);
}

}  // namespace korvel::algebra
