// How operators find their documents: those that all of their arguments hold, or those that enough
// of them do. Both only move forward, and both leave the arguments they deliver standing on the
// document.
//
// The streams belong to the operator, which must keep them in place.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "algebra/window_stream.h"

namespace korvel::algebra {

using StreamList = std::vector<std::unique_ptr<WindowStream>>;

// The documents that every stream holds. The rarest stream leads, so the others skip most of
// theirs.
class Conjunction {
 public:
  explicit Conjunction(const StreamList& streams);

  // The first document at or after `target`, or NO_DOCUMENT.
  uint32_t seek(uint32_t target) {
    uint32_t doc = streams_[0]->seek_doc(target);
    for (size_t i = 1; i < streams_.size() && doc != NO_DOCUMENT;) {
      const uint32_t other = streams_[i]->seek_doc(doc);
      if (other == doc) {
        ++i;
      } else {
        doc = streams_[0]->seek_doc(other);
        i = 1;
      }
    }
    return doc;
  }

 private:
  std::vector<WindowStream*> streams_;  // by ascending cost
};

// The documents that at least `need` streams hold. A heap, so that hundreds of streams cost a
// document no more than those that stand on it.
class Quorum {
 public:
  Quorum(const StreamList& streams, size_t need);

  // The first document at or after `target`, or NO_DOCUMENT.
  uint32_t seek(uint32_t target);

  // The streams that hold the document found last, in no particular order; valid until the next
  // seek.
  std::span<WindowStream* const> standing();

 private:
  struct Member {
    uint32_t doc;
    WindowStream* stream;
  };

  void advance_top(uint32_t target);
  void sift_down(size_t index);

  std::vector<Member> heap_;  // by document; exhausted streams have left
  size_t need_;
  bool started_ = false;
  std::vector<WindowStream*> standing_;
  std::vector<size_t> equal_;  // the heap's entries with the document on top
};

}  // namespace korvel::algebra
