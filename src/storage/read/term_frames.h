// The postings of one term of a stored segment, a frame of up to 128 at a time. What lies between
// two frames that somebody asks for is skipped unread, and positions are read only on request.
//
// Threads: one at a time. Lifetime: the segment's reader must outlive it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "index/large_array.h"
#include "peladb/db.h"
#include "storage/format/posting_frame.h"
#include "storage/format/storage_error.h"
#include "storage/read/docno_scan.h"
#include "storage/read/segment_reader.h"

namespace korvel::storage {

class TermFrames {
 public:
  TermFrames(const SegmentReader& segment, uint32_t term_id);

  // To the frame that holds the first posting at or after `docno`, which must lie behind the
  // current frame; false when there is none. After an error there is no frame either.
  Result<bool> seek(uint32_t docno);

  // Of the current frame: docnos strictly ascending and below the segment's document count,
  // frequencies above 0.
  std::span<const uint32_t> docnos() const { return frame_.docnos(); }
  std::span<const uint32_t> frequencies() const { return frame_.frequencies(); }

  // Of one posting of the frame, ascending; valid until the next call.
  Result<std::span<const uint32_t>> positions(size_t posting);

  // Frames read so far.
  uint64_t frames_read() const { return frames_read_; }

 private:
  Status load_positions();
  Status index_positions(std::string_view value);

  const SegmentReader& segment_;
  const uint32_t term_id_;
  peladb::Txn txn_;  // both scans read one state of the database

  DocnoScan frames_;
  PostingFrame frame_;
  uint64_t frames_read_ = 0;

  // Opened when positions are first asked for.
  std::optional<DocnoScan> position_frames_;
  // Whether it stands on the positions of the current frame, or on those of the frame before.
  enum class PositionsAt : uint8_t { Elsewhere, FrameBefore, Frame };
  PositionsAt positions_at_ = PositionsAt::Elsewhere;
  std::vector<uint32_t> position_offsets_;  // of each posting's list in the stored value
  index::LargeArray positions_;
};

}  // namespace korvel::storage
