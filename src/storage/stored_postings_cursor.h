// The postings cursor over a stored segment. Frames are read when the cursor comes to them and
// positions when somebody wants them.
#pragma once

#include <cstdint>
#include <expected>
#include <span>

#include "algebra/gallop.h"
#include "index/postings_cursor.h"
#include "storage/term_frames.h"

namespace korvel::storage {

class StoredPostingsCursor final : public index::PostingsCursor {
 public:
  // Seek before anything else: a cursor begins before its first posting.
  StoredPostingsCursor(const SegmentReader& segment, uint32_t term_id)
      : frames_(segment, term_id) {}

  std::expected<void, index::IndexError> seek(uint32_t target) override {
    if (target <= doc_ && started_) return {};
    const auto docnos = frames_.docnos();
    if (docnos.empty() || target > docnos.back()) return seek_frame(target);
    settle(algebra::gallop(docnos, index_ + 1, target));
    return {};
  }

  uint32_t doc() const override { return doc_; }
  uint32_t freq() const override { return freq_; }
  std::expected<std::span<const uint32_t>, index::IndexError> positions() override;
  uint64_t blocks_entered() const override { return frames_.frames_read(); }

  // What positions() answers with, while a posting is left.
  Result<TermFrames::Positions> read_positions() { return frames_.positions(index_); }

 private:
  std::expected<void, index::IndexError> seek_frame(uint32_t target);
  void settle(size_t index) {
    index_ = index;
    doc_ = frames_.docnos()[index];
    freq_ = frames_.frequencies()[index];
  }

  TermFrames frames_;
  size_t index_ = 0;  // in the current frame
  uint32_t doc_ = index::NO_DOCUMENT;
  uint32_t freq_ = 0;
  bool started_ = false;
};

}  // namespace korvel::storage
