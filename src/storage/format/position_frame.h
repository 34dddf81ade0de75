// The token positions of the postings of one frame, as t_pos keeps them beside the frame in t_post:
// one list a posting, in the frame's order.
//
// Keep one and decode into it again and again: that allocates nothing. It belongs to one thread at
// a time.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "index/large_array.h"
#include "storage/format/decode_limits.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

class PositionFrame {
 public:
  // Replaces what the frame holds; the order of the positions is not checked. After an error the
  // frame is empty.
  Status decode(std::string_view value, const DecodeLimits& limits = {});

  // Number of postings.
  size_t size() const { return offsets_.empty() ? 0 : offsets_.size() - 1; }

  std::span<const uint32_t> operator[](size_t posting) const {
    return positions().subspan(offsets_[posting], offsets_[posting + 1] - offsets_[posting]);
  }

  // All positions end to end, and where each posting's begin: with the frame's docnos these are the
  // parts of an algebra::PostingList. `offsets` is empty before the first decode.
  std::span<const uint32_t> positions() const { return {positions_.data(), position_count_}; }
  std::span<const uint32_t> offsets() const { return offsets_; }

 private:
  index::LargeArray offsets_;
  // Both longer than what they hold:
  index::LargeArray words_;  // the value in the machine's byte order
  index::LargeArray positions_;
  size_t position_count_ = 0;
};

// Appends the value that belongs to a frame of postings. `offsets` holds one entry more than the
// frame has postings and need not begin at 0; posting i has the positions from offsets[i] up to
// offsets[i + 1].
void put_position_frame(std::string& out, std::span<const uint32_t> offsets,
                        std::span<const uint32_t> positions);

}  // namespace korvel::storage
