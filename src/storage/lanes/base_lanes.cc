/*
 * Turns a segment's index in memory into sorted lists of key suffixes and values. The long lanes
 * are cut into runs of documents or terms, built in parallel into one piece for each run, and
 * joined in run order; the statistics and field bitmap lanes are filled in one pass. The entry
 * builders write straight into the lane's buffer and must call end_key() and end_value() in turn.
 * Numbers in keys are big-endian, so that byte order equals numeric order.
 */
#include "storage/lanes/base_lanes.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/format/document_value.h"
#include "storage/format/position_frame.h"
#include "storage/format/posting_frame.h"
#include "storage/format/segment_keys.h"
#include "storage/format/structure_value.h"
#include "storage/lanes/lane_pieces.h"

namespace korvel::storage {
namespace {

// Marks a segment that has field bitmaps at all, as the first entry of their lane.
constexpr char FILTER_LANE_MARKER = 0x01;

// There is one part a document.
constexpr uint16_t STRUCTURE_PART = 0;

// About how many bytes of a lane a task writes at least.
constexpr uint64_t TASK_BYTES_MIN = 256 * 1024;

// Each task fills only its own piece, and runs cover ascending docnos, so joining the pieces in
// run order gives a sorted lane whichever task ends first.
LaneEntries build_by_document(const index::IndexSegment& segment, const auto& weight,
                              const auto& add_entry) {
  const std::vector<Run> runs = split_by_weight(segment.docs.size(), TASK_BYTES_MIN, weight);
  std::vector<LaneEntries> pieces(runs.size());
  base::parallel_for(runs.size(), [&](size_t i) {
    for (size_t docno = runs[i].begin; docno < runs[i].end; ++docno)
      add_entry(pieces[i], static_cast<uint32_t>(docno));
  });
  return LaneEntries::concatenate(std::move(pieces));
}

}  // namespace

LaneEntries document_lane(const index::IndexSegment& segment) {
  // The constant stands for what an entry costs besides its text. Documents without text weigh 64
  // each, so a run that is followed by another holds at least 4096 of them.
  return build_by_document(
      segment, [&](size_t docno) { return segment.docs[docno].text.size() + 64; },
      [&](LaneEntries& lane, uint32_t docno) {
        add_document_entry(lane, docno, segment.docs[docno]);
      });
}

PostingsLanes postings_lanes(const index::IndexSegment& segment) {
  const index::PostingsMap& map = segment.postings;
  const std::vector<Run> runs = split_by_weight(map.term_count(), TASK_BYTES_MIN, [&](size_t term) {
    return 64 + map.postings(term).positions.size() * sizeof(uint32_t);
  });
  std::vector<LaneEntries> postings(runs.size() + 1);  // the first holds the dictionary
  std::vector<LaneEntries> positions(runs.size());
  // Task 0 writes the dictionary and task i the frames of run i - 1, hence the shifted indexes.
  // The dictionary piece is joined first, so its tag must sort below the frame tag, and the map
  // must number its terms in byte order. Without terms there is still task 0, which then adds
  // nothing.
  base::parallel_for(runs.size() + 1, [&](size_t i) {
    if (i == 0) {
      for (size_t term = 0; term < map.term_count(); ++term)
        add_dictionary_entry(postings[0], map.term(term), static_cast<uint32_t>(term));
      return;
    }
    for (size_t term = runs[i - 1].begin; term < runs[i - 1].end; ++term) {
      add_term_frames(postings[i], positions[i - 1], static_cast<uint32_t>(term),
                      map.postings(term));
    }
  });
  return {.postings = LaneEntries::concatenate(std::move(postings)),
          .positions = LaneEntries::concatenate(std::move(positions))};
}

LaneEntries statistics_lane(const index::IndexSegment& segment) {
  const index::PostingsMap& map = segment.postings;
  LaneEntries lane;
  // The summary goes first, which keeps the lane sorted only while the HEAD tag is below the ID
  // tag.
  add_summary_entry(lane, {.analyzer_version = segment.analyzer_version,
                           .doc_count = segment.docs.size(),
                           .total_doc_length = segment.total_len,
                           .term_count = static_cast<uint32_t>(map.term_count())});
  for (size_t term = 0; term < map.term_count(); ++term)
    add_document_frequency_entry(lane, static_cast<uint32_t>(term), map.postings(term).size());
  return lane;
}

LaneEntries structure_lane(const index::IndexSegment& segment) {
  return build_by_document(
      segment,
      [&](size_t docno) {
        return 16 + segment.structure.span_count(static_cast<uint32_t>(docno)) * 32;
      },
      [&](LaneEntries& lane, uint32_t docno) {
        add_structure_entry(lane, docno, segment.structure.spans_of(docno));
      });
}

Result<LaneEntries> field_bitmap_lane(const FieldBitmaps& bitmaps) {
  LaneEntries lane;
  // The empty suffix sorts before all others and cannot clash with a pair, whose key holds at
  // least the zero separator. A segment without any field values thus still has one entry here.
  lane.add({}, {&FILTER_LANE_MARKER, 1});
  KORVEL_TRY_VOID(bitmaps.visit([&](std::string_view key_suffix, std::span<const uint32_t> docnos) {
    lane.buffer().append(key_suffix);
    lane.end_key();
    put_docno_bitmap(lane.buffer(), docnos);
    lane.end_value();
  }));
  return lane;
}

void add_document_entry(LaneEntries& lane, uint32_t docno, const index::StoredDocument& document) {
  base::put_be32(lane.buffer(), docno);
  lane.end_key();
  put_document(lane.buffer(), document);
  lane.end_value();
}

void add_dictionary_entry(LaneEntries& lane, std::string_view term, uint32_t term_id) {
  lane.buffer().push_back(keys::tag::DICTIONARY);
  lane.buffer().append(term);
  lane.end_key();
  base::put_be32(lane.buffer(), term_id);
  lane.end_value();
}

void add_summary_entry(LaneEntries& lane, const SegmentSummary& summary) {
  lane.buffer().push_back(keys::tag::HEAD);
  lane.end_key();
  put_segment_summary(lane.buffer(), summary);
  lane.end_value();
}

void add_document_frequency_entry(LaneEntries& lane, uint32_t term_id, uint64_t posting_count) {
  lane.buffer().push_back(keys::tag::ID);
  base::put_be32(lane.buffer(), term_id);
  lane.end_key();
  base::put_be64(lane.buffer(), posting_count);
  lane.end_value();
}

// The part number follows the docno in the key: document 5 has the suffix 00 00 00 05 00 00.
void add_structure_entry(LaneEntries& lane, uint32_t docno,
                         std::span<const index::StructureSpan> spans) {
  base::put_be32(lane.buffer(), docno);
  base::put_be16(lane.buffer(), STRUCTURE_PART);
  lane.end_key();
  put_structures(lane.buffer(), spans);
  lane.end_value();
}

// Cuts the postings into frames of POSTINGS_PER_FRAME, the last one possibly shorter. If that were
// 4, a list of 10 would give frames of 4, 4 and 2. An empty list adds nothing to either lane.
void add_term_frames(LaneEntries& postings_lane, LaneEntries& positions_lane, uint32_t term_id,
                     const algebra::PostingList& postings) {
  std::array<uint32_t, POSTINGS_PER_FRAME> frequencies;
  for (size_t begin = 0; begin < postings.size(); begin += POSTINGS_PER_FRAME) {
    const size_t count = std::min<size_t>(POSTINGS_PER_FRAME, postings.size() - begin);
    const std::span docnos = postings.docnos.subspan(begin, count);
    for (size_t i = 0; i < count; ++i) frequencies[i] = postings.freq(begin + i);

    postings_lane.buffer().push_back(keys::tag::FRAME);
    for (LaneEntries* lane : {&postings_lane, &positions_lane}) {
      base::put_be32(lane->buffer(), term_id);
      // With the last docno in the key, a seek to a term and docno lands on the first frame that
      // can still contain that docno. Both lanes use the same pair, so a posting frame leads to
      // its positions; only the postings key has a tag in front.
      base::put_be32(lane->buffer(), docnos.back());
      lane->end_key();
    }
    // The array is reused between frames, so a short last frame must pass only its first `count`
    // values; the rest are left over from the frame before.
    put_posting_frame(postings_lane.buffer(), docnos, std::span(frequencies).first(count));
    postings_lane.end_value();
    // One offset more than there are postings, because the end of the last posting's positions is
    // the start of the next one's.
    put_position_frame(positions_lane.buffer(), postings.offsets.subspan(begin, count + 1),
                       postings.positions);
    positions_lane.end_value();
  }
}

}  // namespace korvel::storage
