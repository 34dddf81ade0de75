/*
 * Walks several streams forward through their documents together. Conjunction sorts its streams
 * here and leapfrogs in its inline seek, while Quorum keeps a min-heap by current document, lifts
 * the top until it reaches the target and then counts the streams that share it.
 */
#include "algebra/document_join.h"

#include <algorithm>

#include "base/assert.h"

namespace korvel::algebra {

Conjunction::Conjunction(const StreamList& streams) {
  KORVEL_ASSERT(!streams.empty(), "a conjunction has members");
  for (const auto& stream : streams) streams_.push_back(stream.get());
  std::stable_sort(streams_.begin(), streams_.end(),
                   [](const auto* a, const auto* b) { return a->cost() < b->cost(); });
}

Quorum::Quorum(const StreamList& streams, size_t need) : need_(std::max<size_t>(need, 1)) {
  for (const auto& stream : streams) heap_.push_back({0, stream.get()});
}

uint32_t Quorum::seek(uint32_t target) {
  if (!started_) {
    started_ = true;
    // Until now every member had the placeholder document 0. The first seek places them all, and
    // the heap is then built from the last parent up to the root.
    for (Member& member : heap_) member.doc = member.stream->seek_doc(target);
    std::erase_if(heap_, [](const Member& member) { return member.doc == NO_DOCUMENT; });
    for (size_t i = heap_.size() / 2; i > 0; --i) sift_down(i - 1);
  }
  for (;;) {
    while (!heap_.empty() && heap_.front().doc < target) advance_top(target);
    if (heap_.size() < need_) return NO_DOCUMENT;
    const uint32_t doc = heap_.front().doc;
    // With a need of 2 and streams on 4, 7 and 7, document 4 has one stream only, so the target
    // becomes 5 and the next round returns 7.
    if (need_ == 1 || standing().size() >= need_) return doc;
    target = doc + 1;
  }
}

std::span<WindowStream* const> Quorum::standing() {
  const uint32_t doc = heap_.front().doc;
  // No entry is smaller than its parent, so those equal to the top hang together from the root.
  // The list grows while it is walked, and larger entries end their branch.
  equal_.assign(1, 0);
  standing_.clear();
  for (size_t i = 0; i < equal_.size(); ++i) {
    const size_t at = equal_[i];
    standing_.push_back(heap_[at].stream);
    for (const size_t child : {2 * at + 1, 2 * at + 2}) {
      if (child < heap_.size() && heap_[child].doc == doc) equal_.push_back(child);
    }
  }
  return standing_;
}

void Quorum::advance_top(uint32_t target) {
  Member& top = heap_.front();
  top.doc = top.stream->seek_doc(target);
  if (top.doc == NO_DOCUMENT) {
    top = heap_.back();
    heap_.pop_back();
  }
  if (heap_.size() > 1) sift_down(0);
}

void Quorum::sift_down(size_t index) {
  const Member moved = heap_[index];
  for (size_t child = 2 * index + 1; child < heap_.size(); child = 2 * index + 1) {
    // Which child is smaller cannot be predicted, so no branch depends on it.
    if (child + 1 < heap_.size()) child += heap_[child + 1].doc < heap_[child].doc;
    if (heap_[child].doc >= moved.doc) break;
    heap_[index] = heap_[child];
    index = child;
  }
  heap_[index] = moved;
}

}  // namespace korvel::algebra
