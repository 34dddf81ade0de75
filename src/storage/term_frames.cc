/*
 * Walks one term's posting frames forwards and reads the positions of single postings on demand.
 * seek() moves the frame scan, decodes the frame and checks it before its docnos are used;
 * positions() then brings a second scan, opened at first use, to the entry with the same last
 * docno. positions_at_ records where that second scan stands relative to the current frame, so
 * that it can step along instead of searching. Both scans run in one snapshot transaction, so they
 * see the same state.
 */
#include "storage/term_frames.h"

#include <limits>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/position_frame.h"
#include "storage/segment_keys.h"

namespace korvel::storage {
namespace {

constexpr uint32_t DOCNO_MAX = std::numeric_limits<uint32_t>::max();

// Both kinds of frame keys end with the docno of the frame's last posting.
void set_docno(std::string& key, uint32_t docno) {
  // Big-endian, so that the byte order of the keys is the order of the docnos and a search for a
  // docno finds the first frame that ends at or after it.
  base::store_be32(key.data() + key.size() - sizeof(docno), docno);
}
uint32_t docno_of(std::string_view key) {
  return base::load_be32(key.data() + key.size() - sizeof(uint32_t));
}

void seek_to(peladb::DbIterator& scan, std::string_view key) {
  scan.seek(key);
  scan.settle();
}

peladb::DbIterator scan_frames(peladb::Txn& txn, const SegmentReader& segment, uint32_t term_id) {
  const keys::Range range = keys::term_frames_range(segment.key_prefix(), term_id);
  return txn.range(segment.db().cf().t_post, peladb::Bound::included(range.start),
                   peladb::Bound::excluded(range.end));
}

peladb::DbIterator scan_positions(peladb::Txn& txn, const SegmentReader& segment,
                                  uint32_t term_id) {
  const keys::SegmentPrefix& prefix = segment.key_prefix();
  return txn.range(segment.db().cf().t_pos,
                   peladb::Bound::included(keys::position_lane_key(prefix, term_id, 0)),
                   peladb::Bound::included(keys::position_lane_key(prefix, term_id, DOCNO_MAX)));
}

// Without a branch a value, so that the compiler can test several at once.
bool ascends_strictly(std::span<const uint32_t> values) {
  uint32_t descents = 0;
  for (size_t i = 1; i < values.size(); ++i) descents |= values[i] <= values[i - 1];
  return descents == 0;
}
bool ascends(std::span<const uint32_t> values) {
  uint32_t descents = 0;
  for (size_t i = 1; i < values.size(); ++i) descents |= values[i] < values[i - 1];
  return descents == 0;
}
bool contains_zero(std::span<const uint32_t> values) {
  uint32_t zeros = 0;
  for (const uint32_t value : values) zeros |= value == 0;
  return zeros != 0;
}

}  // namespace

TermFrames::TermFrames(const SegmentReader& segment, uint32_t term_id)
    : segment_(segment),
      term_id_(term_id),
      txn_(segment.db().engine().begin_txn(peladb::IsolationLevel::Snapshot)),
      frames_(scan_frames(txn_, segment, term_id)),
      frame_key_(keys::frame_key(segment.key_prefix(), term_id, 0)) {}

// Goes to a later frame that ends at or after docno and never stays on the current one, so call it
// only when that frame is used up. With frames ending at 90, 200 and 350 and the scan on the
// first, 150 takes the step to 200; 300 finds 200 too low and searches, which lands on 350.
Result<bool> TermFrames::seek(uint32_t docno) {
  // Most callers go on to the next frame, which costs far less than a search for it.
  const bool on_frame = !frame_.empty();
  if (on_frame) frames_.next();
  const bool passed_over = !on_frame || (frames_.valid() && docno_of(frames_.key()) < docno);
  if (passed_over) {
    set_docno(frame_key_, docno);
    seek_to(frames_, frame_key_);
  }
  // Only a single step keeps the position scan exactly one entry behind; after a search the
  // distance is unknown.
  positions_at_ = !passed_over && positions_at_ == PositionsAt::Frame ? PositionsAt::FrameBefore
                                                                      : PositionsAt::Elsewhere;

  // Taken before the frame is cleared, for the overlap check.
  const std::optional<uint32_t> last_docno =
      on_frame ? std::optional(frame_.docnos().back()) : std::nullopt;
  frame_.clear();
  if (!frames_.valid()) {
    // A scan also turns invalid on a read error, which must not pass for the end of the postings.
    KORVEL_TRY_VOID(check_scan_complete(frames_.status()));
    return false;
  }
  ++frames_read_;
  KORVEL_TRY_VOID(frame_.decode(frames_.value()));
  if (Status sound = check_frame(last_docno); !sound) {
    // An empty frame makes the next seek search instead of stepping on from the damaged one.
    frame_.clear();
    return std::unexpected(std::move(sound).error());
  }
  return true;
}

// Whoever walks the postings relies on their order; a damaged frame must not pass for one that
// lacks a document.
Status TermFrames::check_frame(std::optional<uint32_t> last_docno) const {
  const std::string_view key = frames_.key();
  if (key.size() != frame_key_.size()) {
    return segment_.corrupt(BaseLane::Postings, "unexpected key shape in the posting lane");
  }
  if (frame_.empty()) return segment_.corrupt(BaseLane::Postings, "empty posting frame");
  const auto docnos = frame_.docnos();
  if (!ascends_strictly(docnos)) {
    return segment_.corrupt(BaseLane::Postings, "frame docnos are not strictly ascending");
  }
  // As the docnos ascend, the last one bounds them all.
  if (docnos.back() >= segment_.doc_count()) {
    return segment_.corrupt(BaseLane::Postings, "frame docno beyond the document count");
  }
  if (contains_zero(frame_.frequencies())) {
    return segment_.corrupt(BaseLane::Postings, "frame term frequency is zero");
  }
  if (docnos.back() != docno_of(key)) {
    return segment_.corrupt(BaseLane::Postings, "frame key docno differs from its last entry");
  }
  if (last_docno && docnos.front() <= *last_docno) {
    return segment_.corrupt(BaseLane::Postings, "frames of one term overlap");
  }
  return {};
}

// The posting is an index into the current frame and must lie within it. The span views a buffer
// that the next call overwrites.
Result<std::span<const uint32_t>> TermFrames::positions(size_t posting) {
  if (positions_at_ != PositionsAt::Frame) KORVEL_TRY_VOID(load_positions());

  const uint32_t frequency = frequencies()[posting];
  const char* const stored = position_frames_->value().data() + position_offsets_[posting];
  // index_positions() checks only the total length: frequencies 2 and 1 with stored counts 1 and 2
  // would pass there.
  if (base::load_be32(stored) != frequency) {
    return segment_.corrupt(BaseLane::Positions,
                            "position count does not match the frame's term frequency");
  }
  positions_.resize(frequency);
  for (uint32_t i = 0; i < frequency; ++i) {
    positions_[i] = base::load_be32(stored + (size_t{i} + 1) * sizeof(uint32_t));
  }
  if (!ascends(positions_))
    return segment_.corrupt(BaseLane::Positions, "positions are not sorted");
  return positions_;
}

Status TermFrames::load_positions() {
  if (!position_frames_) {
    position_frames_ = scan_positions(txn_, segment_, term_id_);
    position_key_ = keys::position_lane_key(segment_.key_prefix(), term_id_, 0);
  }
  peladb::DbIterator& scan = *position_frames_;
  set_docno(position_key_, docnos().back());
  const auto on_key = [&] { return scan.valid() && scan.key() == position_key_; };
  // Elsewhere holds until the end of the method, so that a failure on the way makes the next call
  // search.
  const bool is_next =
      std::exchange(positions_at_, PositionsAt::Elsewhere) == PositionsAt::FrameBefore;
  if (is_next) scan.next();
  if (!is_next || !on_key()) seek_to(scan, position_key_);
  if (!on_key()) {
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
  // Behind the number of postings, each posting has its own count and then its positions, four
  // bytes each. Frequencies 2 and 1 give the offsets 4 and 16 and a total of 24 bytes.
  uint64_t offset = sizeof(uint32_t);
  position_offsets_.clear();
  for (const uint32_t frequency : frequencies()) {
    position_offsets_.push_back(static_cast<uint32_t>(offset));
    offset += (uint64_t{frequency} + 1) * sizeof(uint32_t);
    // The offsets noted so far lie within the value; going on would note one beyond it.
    if (offset > value.size()) break;
  }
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
