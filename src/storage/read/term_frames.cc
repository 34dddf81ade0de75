/*
 * Walks the posting frames of one term in ascending docno and fetches positions only for the
 * frames that are asked about them. seek() decodes and checks a frame and notes where the position
 * scan now stands relative to it. positions() brings that scan to the frame if needed, finds the
 * posting's list by offsets worked out from the frequencies, and checks its count and order. It
 * therefore needs a seek() that returned true before it.
 */
#include "storage/read/term_frames.h"

#include <limits>
#include <utility>

#include "algebra/window_stream.h"
#include "base/bytes.h"
#include "base/result.h"
#include "storage/format/position_frame.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage {
namespace {

// No document has it, so it ends a range of frames.
constexpr uint32_t DOCNO_END = std::numeric_limits<uint32_t>::max();

// The keys of frames and of their positions end with the docno of the last posting.
DocnoScan scan_frames(peladb::Txn& txn, const peladb::ColumnFamilyRef& family, keys::Range range) {
  // Worked out before the range is moved into the scan.
  const size_t docno_at = range.start.size() - sizeof(uint32_t);
  return {txn, family, std::move(range), docno_at};
}

}  // namespace

TermFrames::TermFrames(const SegmentReader& segment, uint32_t term_id)
    : segment_(segment),
      term_id_(term_id),
      txn_(segment.db().engine().begin_txn(peladb::IsolationLevel::Snapshot)),
      frames_(scan_frames(txn_, segment.db().cf().t_post,
                          keys::term_frames_range(segment.key_prefix(), term_id))) {}

Result<bool> TermFrames::seek(uint32_t docno) {
  // Taken before the frame is cleared: the next one must begin behind its last docno. After a
  // frame ending at 127 the least docno allowed is 128; without a frame it is 0.
  const uint32_t docno_min = frame_.empty() ? 0 : frame_.docnos().back() + 1;
  frame_.clear();
  const bool is_next = frames_.advance(docno);
  // One step behind only if the position scan stood on the frame just left and the frame scan
  // moved to the very next one. A second seek() without positions() in between makes it Elsewhere,
  // since more than one step is then missing.
  positions_at_ = is_next && positions_at_ == PositionsAt::Frame ? PositionsAt::FrameBefore
                                                                 : PositionsAt::Elsewhere;
  if (!frames_.valid()) {
    KORVEL_TRY_VOID(check_scan_complete(frames_.status()));
    return false;
  }
  ++frames_read_;
  if (!frames_.key_is_whole()) {
    return segment_.corrupt(BaseLane::Postings, "unexpected key shape in the posting lane");
  }
  KORVEL_TRY_VOID(frame_.decode(frames_.value()));
  const std::string_view broken = broken_frame_rule(
      frame_.docnos(), frame_.frequencies(),
      {.key_docno = frames_.docno(), .docno_min = docno_min, .doc_count = segment_.doc_count()});
  // The frame is already decoded at this point, so it is cleared again to keep the accessors from
  // showing it.
  if (!broken.empty()) {
    frame_.clear();
    return segment_.corrupt(BaseLane::Postings, broken);
  }
  return true;
}

Result<std::span<const uint32_t>> TermFrames::positions(size_t posting) {
  // Done once per frame; further postings of the same frame reuse the offsets and the value under
  // the scan.
  if (positions_at_ != PositionsAt::Frame) KORVEL_TRY_VOID(load_positions());

  const uint32_t frequency = frequencies()[posting];
  const char* const stored = position_frames_->value().data() + position_offsets_[posting];
  if (base::load_be32(stored) != frequency) {
    return segment_.corrupt(BaseLane::Positions,
                            "position count does not match the frame's term frequency");
  }
  positions_.resize(frequency);
  uint32_t* const positions = positions_.data();
  // The start value must not be above a real first position, or the first comparison would count
  // as a descent.
  uint32_t previous = algebra::NO_POSITION;
  uint32_t descents = 0;
  for (uint32_t i = 0; i < frequency; ++i) {
    const uint32_t position = base::load_be32(stored + (size_t{i} + 1) * sizeof(uint32_t));
    positions[i] = position;
    // Collected without a branch and judged once after the loop. Equal neighbours pass: 4, 4, 9 is
    // accepted, 4, 9, 7 is not.
    descents |= position < previous;
    previous = position;
  }
  if (descents != 0) return segment_.corrupt(BaseLane::Positions, "positions are not sorted");
  return std::span<const uint32_t>(positions_);
}

Status TermFrames::load_positions() {
  if (!position_frames_) {
    const keys::SegmentPrefix& prefix = segment_.key_prefix();
    position_frames_ = scan_frames(txn_, segment_.db().cf().t_pos,
                                   {.start = keys::position_lane_key(prefix, term_id_, 0),
                                    .end = keys::position_lane_key(prefix, term_id_, DOCNO_END)});
  }
  DocnoScan& scan = *position_frames_;
  const uint32_t docno = docnos().back();
  // Positions can be long: passing over some on the way would read them for nothing.
  if (std::exchange(positions_at_, PositionsAt::Elsewhere) == PositionsAt::FrameBefore) {
    scan.advance(docno);
  } else {
    scan.seek(docno);
  }
  if (!scan.valid() || !scan.key_is_whole() || scan.docno() != docno) {
    KORVEL_TRY_VOID(check_scan_complete(scan.status()));
    return std::unexpected<StorageError>(peladb::DbError::not_found());
  }
  KORVEL_TRY_VOID(index_positions(scan.value()));
  positions_at_ = PositionsAt::Frame;
  return {};
}

// The frequencies tell where each posting's positions lie, so that reading some of them does not
// mean decoding all.
Status TermFrames::index_positions(std::string_view value) {
  // The value starts with the number of postings, then holds for each its count and its positions,
  // four bytes apiece. Frequencies 2 and 1 give offsets 4 and 16 and a length of 24. The sum has
  // 64 bits, so that large frequencies don't wrap it.
  uint64_t offset = sizeof(uint32_t);
  position_offsets_.clear();
  for (const uint32_t frequency : frequencies()) {
    position_offsets_.push_back(static_cast<uint32_t>(offset));
    offset += (uint64_t{frequency} + 1) * sizeof(uint32_t);
    if (offset > value.size()) break;
  }
  // An exact length means that each list lies within the value. Whether the count stored in a list
  // agrees is left to positions().
  if (offset == value.size() && base::load_be32(value.data()) == docnos().size()) return {};

  // Something is wrong with it: what?
  PositionFrame positions;
  KORVEL_TRY_VOID(positions.decode(value));
  return segment_.corrupt(BaseLane::Positions,
                          positions.size() != docnos().size()
                              ? "position lane length does not match its frame"
                              : "position count does not match the frame's term frequency");
}

}  // namespace korvel::storage
