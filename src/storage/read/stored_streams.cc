/*
 * Turns stored postings and structure blocks into streams of windows. Each stream works in two
 * steps: find_doc() moves to a document at or past the target, and load_windows() gives the
 * windows of the document found.
 */
#include "storage/read/stored_streams.h"

#include <algorithm>

#include "algebra/posting_list.h"
#include "base/bytes.h"
#include "base/result.h"
#include "storage/format/segment_keys.h"
#include "storage/format/structure_value.h"

namespace korvel::storage {

using algebra::NO_DOCUMENT;

// After a failed seek the answer is still the cursor's doc(), which StoredPostingsCursor has set
// to NO_DOCUMENT by then.
uint32_t StoredPositionStream::find_doc(uint32_t target) {
  if (auto moved = postings_->seek(target); !moved) segment_.fail_streams(moved.error());
  return postings_->doc();
}

algebra::WindowList StoredPositionStream::load_windows() {
  const auto positions = postings_->positions();
  if (!positions) {
    segment_.fail_streams(positions.error());
    return {};
  }
  // Every writer makes them so; they are ascending in any case.
  const bool are_windows = !positions->empty() && positions->front() != algebra::NO_POSITION &&
                           algebra::strictly_ascending(*positions);
  if (are_windows) return {.starts = *positions};
  distinct_.assign(positions->begin(), positions->end());
  // Removing equal neighbours is enough because the positions ascend: 3, 3, 7 becomes 3, 7.
  distinct_.erase(std::unique(distinct_.begin(), distinct_.end()), distinct_.end());
  std::erase(distinct_, algebra::NO_POSITION);
  return {.starts = distinct_};
}

StoredStructureStream::StoredStructureStream(const SegmentReader& segment, uint16_t kind)
    : WindowStream(segment.doc_count()),
      segment_(segment),
      kind_(kind),
      txn_(segment.db().engine().begin_txn(peladb::IsolationLevel::Snapshot)),
      documents_(txn_, segment.db().cf().s_struct,
                 {.start = keys::structure_key(segment.key_prefix(), 0),
                  .end = keys::segment_prefix_end(segment.segment())},
                 segment.key_prefix().bytes().size()) {}

uint32_t StoredStructureStream::find_doc(uint32_t target) {
  const Result<uint32_t> found = find_instances(target);
  if (found) return *found;
  segment_.fail_streams(to_index_error(found.error()));
  return NO_DOCUMENT;
}

// Decodes blocks from the target on until one has an instance of kind_, and leaves the starts in
// starts_ for load_windows(), which returns a view of them. If target 5 leads to document 7 and
// that has none, the search goes on from 8.
Result<uint32_t> StoredStructureStream::find_instances(uint32_t target) {
  while (true) {
    documents_.advance(target);
    if (!documents_.valid()) {
      // A scan that failed must not pass for the end of the structures.
      KORVEL_TRY_VOID(check_scan_complete(documents_.status()));
      return NO_DOCUMENT;
    }
    if (!documents_.key_is_whole()) {
      return segment_.corrupt(BaseLane::Structures,
                              "structure key is shorter than its docno field");
    }
    const uint32_t docno = documents_.docno();
    if (docno >= segment_.doc_count()) {
      return segment_.corrupt(BaseLane::Structures,
                              "a structure block names a docno past the document count");
    }
    KORVEL_TRY_VOID(decode_structures_unlabelled(documents_.value(), spans_));
    index::structure::starts_of(spans_, kind_, starts_);
    if (!starts_.empty()) return docno;
    // Can't wrap, since docno is below the document count.
    target = docno + 1;
  }
}

algebra::WindowList StoredStructureStream::load_windows() { return {.starts = starts_}; }

}  // namespace korvel::storage
