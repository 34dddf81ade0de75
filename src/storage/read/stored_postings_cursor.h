// The postings cursor over a stored segment. Frames are read when the cursor comes to them and
// positions when somebody wants them.
#pragma once

#include <cstdint>
#include <expected>
#include <span>

#include "algebra/gallop.h"
#include "index/postings_cursor.h"
#include "storage/read/term_frames.h"

namespace korvel::storage {

class StoredPostingsCursor final : public index::PostingsCursor {
 public:
  // Seek before anything else: a cursor begins before its first posting.
  StoredPostingsCursor(const SegmentReader& segment, uint32_t term_id)
      : frames_(segment, term_id) {}

  std::expected<void, index::IndexError> seek(uint32_t target) override {
    if (target > last_docno_) return seek_frame(target);
    if (target > doc_) {
      ++index_;
      if (docnos_[index_] < target) index_ = algebra::gallop(frames_.docnos(), index_, target);
      doc_ = docnos_[index_];
    }
    return {};
  }

  uint32_t doc() const override { return doc_; }
  uint32_t freq() const override { return frequencies_[index_]; }
  std::expected<std::span<const uint32_t>, index::IndexError> positions() override;
  index::PostingRun rest_of_block() override {
    return {frames_.docnos().subspan(index_), frames_.frequencies().subspan(index_)};
  }
  uint64_t blocks_entered() const override { return frames_.frames_read(); }
  // Its scans hold blocks of the store, more of them once positions are read.
  uint64_t held_bytes() const override { return 64 * 1024; }

 private:
  static constexpr uint32_t NO_POSTING = 0;  // the frequency of none

  std::expected<void, index::IndexError> seek_frame(uint32_t target);
  TermFrames frames_;
  uint32_t doc_ = index::NO_DOCUMENT;
  // Of the current frame; below every target before the first one, above all when none is left.
  int64_t last_docno_ = -1;
  const uint32_t* docnos_ = nullptr;
  const uint32_t* frequencies_ = &NO_POSTING;
  size_t index_ = 0;
};

}  // namespace korvel::storage
