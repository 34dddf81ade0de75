/*
 * Checks a segment's term lanes against its descriptor and against each other. The summary is read
 * by its key, then the statistics lane is scanned and the document frequencies are gathered by
 * term id. The posting check needs that result for its counts and predicted sizes. It reads the
 * dictionary, then the frames, walking the position lane alongside and passing each list's range
 * to the caller's TokenRanges.
 */
#include "storage/validate/term_checks.h"

#include <algorithm>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "base/utf8.h"
#include "storage/format/position_frame.h"
#include "storage/format/posting_frame.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage::validate {
namespace {

using enum BaseLane;
using keys::FRAME_ADDRESS_BYTES;

// Legacy records are excused from the format version comparison alone; their document count and
// analyzer version must still match.
Result<SegmentSummary> check_summary(const StoredSlot& slot, const SegmentRecord& record) {
  KORVEL_TRY(value, slot.db.read(slot.db.cf().t_stat, keys::head_key(slot.segment)));
  if (!value) return slot.broken(Statistics, "segment summary is absent");
  KORVEL_TRY(summary, decode_segment_summary(*value));
  if (summary.doc_count != record.doc_count) {
    return slot.broken(Statistics, "summary doc count differs from the descriptor");
  }
  if (summary.analyzer_version != record.analyzer_version) {
    return slot.broken(Statistics, "summary analyzer version differs from the descriptor");
  }
  if (!is_legacy(record) && summary.format_version != record.format_version) {
    return slot.broken(Statistics, "summary format version differs from the descriptor");
  }
  return summary;
}

// Assumes full frames, as writers make them. Shorter ones are legal, and cost a second pass.
uint64_t predict_frames(const CheckedStatistics& statistics) {
  uint64_t frames = 0;
  for (const uint64_t postings : statistics.document_frequencies) {
    // Rounds up: one posting more than a full frame predicts two frames, and a term without
    // postings predicts none.
    frames += (postings + POSTINGS_PER_FRAME - 1) / POSTINGS_PER_FRAME;
  }
  return frames;
}

// Consumes the dictionary entries and leaves the scan on the first entry behind them, where the
// frames are expected. A term's id must equal its place in the scan, starting at 0, so after the
// loop the ordinal is the number of terms.
Status check_dictionary(const StoredSlot& slot, LaneScan& scan, uint32_t term_count) {
  for (; scan.valid() && scan.entry().key_suffix.starts_with(keys::tag::DICTIONARY); scan.next()) {
    if (!base::is_valid_utf8(scan.entry().key_suffix.substr(1))) {
      return slot.broken(Postings, "dictionary term is not valid UTF-8");
    }
    KORVEL_TRY(term_id, decode_term_id(scan.entry().value));
    if (term_id != scan.ordinal()) {
      return slot.broken(Postings, "term ids do not ascend contiguously with term order");
    }
  }
  if (scan.ordinal() != term_count) {
    KORVEL_TRY_VOID(scan.finish());
    return slot.broken(Postings, "dictionary size differs from the summary term count");
  }
  return {};
}

// Takes the frames of t_post in the order of their keys.
class FrameCheck {
 public:
  // Document numbers have 32 bits in the keys, so a larger claimed count is capped instead of
  // being cut to its low bits: 2^32 + 5 becomes UINT32_MAX, not 5.
  FrameCheck(const StoredSlot& slot, const CheckedStatistics& statistics)
      : slot_(slot),
        doc_count_(
            static_cast<uint32_t>(std::min<uint64_t>(statistics.summary.doc_count, UINT32_MAX))),
        posting_counts_(statistics.document_frequencies.size()) {}

  Status check(const LaneEntry& entry) {
    const std::string_view key = entry.key_suffix;
    if (key.size() != 1 + FRAME_ADDRESS_BYTES || key[0] != keys::tag::FRAME) {
      return slot_.broken(Postings, "unexpected key shape in the posting lane");
    }
    // After the tag byte come the term id and the document number, each big-endian; the size check
    // above keeps both loads inside the key.
    const uint32_t term_id = base::load_be32(key.data() + 1);
    const uint32_t key_docno = base::load_be32(key.data() + 1 + sizeof(term_id));
    if (term_id >= posting_counts_.size()) {
      return slot_.broken(Postings, "frame term id outside the dictionary");
    }
    KORVEL_TRY_VOID(frame_.decode(entry.value));
    if (frame_.size() > POSTINGS_PER_FRAME) {
      return slot_.broken(Postings, "frame holds more than FRAME_DOCS documents");
    }
    // Frames of one term are neighbours in key order, so a count of zero marks the term's first
    // frame; otherwise last_docno_ belongs to the same term. If the previous key held 40, this
    // frame's minimum is 41.
    const bool is_first = posting_counts_[term_id] == 0;
    const std::string_view broken = broken_frame_rule(frame_.docnos(), frame_.frequencies(),
                                                      {.key_docno = key_docno,
                                                       .docno_min = is_first ? 0 : last_docno_ + 1,
                                                       .doc_count = doc_count_});
    if (!broken.empty()) return slot_.broken(Postings, broken);
    last_docno_ = key_docno;
    posting_counts_[term_id] += frame_.size();
    return {};
  }

  // The one checked last.
  const PostingFrame& frame() const { return frame_; }
  const std::vector<uint64_t>& posting_counts() const { return posting_counts_; }

 private:
  const StoredSlot& slot_;
  const uint32_t doc_count_;
  std::vector<uint64_t> posting_counts_;  // by term id
  PostingFrame frame_;
  uint32_t last_docno_ = 0;
};

// Walks t_pos in step with the frames. Faults are reported only by finish(), because a fault of
// t_post takes precedence over one of t_pos, and a wrong key of t_pos over a wrong value.
class PositionCheck {
 public:
  PositionCheck(const StoredSlot& slot, uint64_t predicted_frames, TokenRanges& tokens)
      : slot_(slot), scan_(slot, Positions, predicted_frames), tokens_(tokens) {}

  void follow(std::string_view frame_address, const PostingFrame& frame) {
    // Once an address differs or t_pos ends early, the flag stays false and the scan stands still,
    // so finish() still sees the entry that didn't match.
    co_addressed_ = co_addressed_ && scan_.valid() && scan_.entry().key_suffix == frame_address;
    if (!co_addressed_) return;
    // Keeps only the first value fault, but walks on, because a later key fault outranks it.
    if (values_) values_ = check_value(scan_.entry().value, frame);
    scan_.next();
  }

  Result<LaneTotals> finish() {
    // Whatever is left has no matching frame or follows the first mismatch. A wrong key shape
    // among it is reported ahead of the mismatch itself.
    for (; scan_.valid(); scan_.next()) {
      if (scan_.entry().key_suffix.size() != FRAME_ADDRESS_BYTES) {
        return slot_.broken(Positions, "unexpected key shape in the position lane");
      }
      co_addressed_ = false;
    }
    KORVEL_TRY(totals, scan_.finish());
    if (!co_addressed_) {
      return slot_.broken(Positions,
                          "position lanes do not co-address the posting frames one to one");
    }
    KORVEL_TRY_VOID(values_);
    return totals;
  }

 private:
  Status check_value(std::string_view value, const PostingFrame& frame) {
    KORVEL_TRY_VOID(lists_.decode(value));
    if (lists_.size() != frame.size()) {
      return slot_.broken(Positions, "position lane length does not match its frame");
    }
    for (size_t i = 0; i < frame.size(); ++i) {
      const std::span<const uint32_t> positions = lists_[i];
      if (positions.size() != frame.frequencies()[i]) {
        return slot_.broken(Positions, "position count does not match the frame's term frequency");
      }
      if (!std::ranges::is_sorted(positions)) {
        return slot_.broken(Positions, "positions are not sorted");
      }
      // In a sorted list the ends bound the rest: for 3, 7, 9 it is enough to admit 3 to 9.
      if (!tokens_.admit(frame.docnos()[i], positions.front(), positions.back())) {
        return slot_.broken(Positions, "position outside the document's token range");
      }
    }
    return {};
  }

  const StoredSlot& slot_;
  LaneScan scan_;
  TokenRanges& tokens_;
  PositionFrame lists_;
  bool co_addressed_ = true;
  Status values_;
};

}  // namespace

Result<CheckedStatistics> check_statistics(const StoredSlot& slot, const SegmentRecord& record) {
  CheckedStatistics checked;
  KORVEL_TRY_ASSIGN(checked.summary, check_summary(slot, record));
  // One entry more than there are terms, for the summary.
  LaneScan scan(slot, Statistics, uint64_t{checked.summary.term_count} + 1);
  if (scan.valid()) {
    // Only an empty suffix comes before that of the summary.
    if (scan.entry().key_suffix.empty())
      return slot.broken(Statistics, "segment summary is absent");
    scan.next();
  }
  for (; scan.valid(); scan.next()) {
    const auto [key, value] = scan.entry();
    if (key.size() != 1 + sizeof(uint32_t) || key[0] != keys::tag::ID) {
      return slot.broken(Statistics, "unexpected key shape in the statistics lane");
    }
    // The next id must equal the number of frequencies gathered so far: after ids 0, 1 and 2 only
    // 3 is accepted. This rules out gaps and duplicates and lets the vector be indexed by term id.
    if (base::load_be32(key.data() + 1) != checked.document_frequencies.size()) {
      return slot.broken(Statistics, "df term ids are not the contiguous 0..term_count sequence");
    }
    KORVEL_TRY(frequency, decode_document_frequency(value));
    checked.document_frequencies.push_back(frequency);
  }
  KORVEL_TRY_ASSIGN(checked.totals, scan.finish());
  // The loop can't notice ids missing at the end, so the total is compared here.
  if (checked.document_frequencies.size() != checked.summary.term_count) {
    return slot.broken(Statistics, "df count differs from the summary term count");
  }
  return checked;
}

Result<CheckedPostings> check_postings(const StoredSlot& slot, const CheckedStatistics& statistics,
                                       TokenRanges& tokens) {
  const uint64_t predicted_frames = predict_frames(statistics);
  LaneScan scan(slot, Postings, statistics.summary.term_count + predicted_frames);
  KORVEL_TRY_VOID(check_dictionary(slot, scan, statistics.summary.term_count));

  FrameCheck frames(slot, statistics);
  PositionCheck positions(slot, predicted_frames, tokens);
  for (; scan.valid(); scan.next()) {
    KORVEL_TRY_VOID(frames.check(scan.entry()));
    // Runs only for frames that passed their own check. Keys of t_pos carry no tag, so it is
    // dropped before the addresses are compared.
    positions.follow(scan.entry().key_suffix.substr(1), frames.frame());
  }
  CheckedPostings checked;
  KORVEL_TRY_ASSIGN(checked.postings, scan.finish());
  // Counts are complete only after the last frame. This comparison comes before
  // positions.finish(), so a wrong frequency is reported ahead of any position fault.
  if (frames.posting_counts() != statistics.document_frequencies) {
    return slot.broken(Statistics, "df differs from the term's distinct posting docnos");
  }
  KORVEL_TRY_ASSIGN(checked.positions, positions.finish());
  return checked;
}

}  // namespace korvel::storage::validate
