// The postings of a term lie in t_post in frames of up to 128, each a count and that many pairs of
// docno and term frequency. PostingFrame holds them as two flat arrays, which is how they are
// searched and scored.
//
// Keep one frame and decode into it again and again: that allocates nothing. A frame belongs to one
// thread at a time.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "index/large_array.h"
#include "index/postings_cursor.h"
#include "storage/format/decode_limits.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

// Writers cut a term's postings into frames of this many; only the last may hold fewer.
inline constexpr uint32_t POSTINGS_PER_FRAME = index::POSTINGS_PER_BLOCK;

class PostingFrame {
 public:
  // Replaces what the frame holds. The order of the docnos is not checked. After an error the frame
  // is empty.
  Status decode(std::string_view value, const DecodeLimits& limits = {}) {
    clear();
    return append(value, limits);
  }
  // Adds the postings behind those it holds, for reading all frames of a term.
  Status append(std::string_view value, const DecodeLimits& limits = {});
  void clear();

  size_t size() const { return docnos_.size(); }
  bool empty() const { return docnos_.empty(); }
  std::span<const uint32_t> docnos() const { return docnos_; }
  std::span<const uint32_t> frequencies() const { return frequencies_; }

 private:
  index::LargeArray docnos_;
  index::LargeArray frequencies_;
};

// What else is known of a stored frame.
struct FrameBounds {
  uint32_t key_docno;  // in its key, which names the last posting
  uint32_t docno_min;  // above the frame before it
  uint32_t doc_count;  // of the segment
};
// The first rule that the postings of a frame break, empty when they keep all. Readers search by
// docno and use it as an index, so they check what they decode.
std::string_view broken_frame_rule(std::span<const uint32_t> docnos,
                                   std::span<const uint32_t> frequencies,
                                   const FrameBounds& bounds);

// Appends the value of a frame; the spans are of one length.
void put_posting_frame(std::string& out, std::span<const uint32_t> docnos,
                       std::span<const uint32_t> frequencies);

}  // namespace korvel::storage
