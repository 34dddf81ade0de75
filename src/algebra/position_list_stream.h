// The leaf stream over a list of postings: every position of a document is one window, one position
// wide. It serves a term's occurrences and the starts of structure instances alike.
#pragma once

#include <cstdint>

#include "algebra/posting_list.h"
#include "algebra/window_stream.h"

namespace korvel::algebra {

class PositionListStream final : public WindowStream {
 public:
  // Reads postings owned by somebody else, who must outlive the stream.
  explicit PositionListStream(PostingList postings);

  // Owns its postings; normalizes them first.
  explicit PositionListStream(PostingListBuilder postings);

 protected:
  uint32_t find_doc(uint32_t target) override;
  WindowList load_windows() override;

 private:
  PostingListBuilder owned_;
  PostingList postings_;
  size_t index_ = 0;
};

}  // namespace korvel::algebra
