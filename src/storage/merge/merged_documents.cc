/*
 * Brings the documents of several segments into one merged order. A chunk is a slice of the plan's
 * order: its docnos are grouped by input, each input reads its own in ascending order from both
 * lanes, and the parts are then put back into the order of the slice. Each input keeps one scan
 * per lane open between calls, so a later chunk goes on from where the last one stopped. An entry
 * that is not found is returned as corruption and never skipped.
 */
#include "storage/merge/merged_documents.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/database/range_scan.h"
#include "storage/format/document_value.h"
#include "storage/format/segment_keys.h"
#include "storage/format/try_in_parallel.h"
#include "storage/lanes/base_lanes.h"

namespace korvel::storage::merge_stream {
namespace {

peladb::DbIterator scan_lane(const SegmentReader& segment, const peladb::ColumnFamilyRef& family) {
  return scan_range(segment.db(), family, keys::segment_range(segment.segment()),
                    peladb::CacheUse::Bypass);
}

// Whether the key is there. It usually is the next one, which costs far less than a search.
Result<bool> move_to(peladb::DbIterator& scan, std::string_view key) {
  const auto found = [&] { return scan.valid() && scan.key() == key; };
  if (scan.valid() && !found()) scan.next();
  // The status comes before the answer, so a failed read is returned as such and not as an absent
  // key, which the callers report as corruption.
  KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  if (found()) return true;
  scan.seek(key);
  scan.settle();
  KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  return found();
}

// The key suffixes of both lanes begin with the docno.
void add_renumbered(LaneEntries& lane, uint32_t docno, std::string_view rest_of_key,
                    std::string_view value) {
  base::put_be32(lane.buffer(), docno);
  lane.add(rest_of_key, value);
}

}  // namespace

MergedDocuments::MergedDocuments(MergeInputs inputs, const DocumentPlan& plan) : plan_(plan) {
  for (size_t i = 0; i < inputs.size(); ++i) inputs_.emplace_back(*inputs[i], plan.docno_maps[i]);
}

// With the sources (1, 7), (0, 2), (1, 3), each an input and its docno, input 1 is asked for 3 and
// then 7, yet the chunk comes out in the order 7, 2, 3.
Result<DocumentChunk> MergedDocuments::read(uint32_t begin, uint32_t end) {
  const auto sources = std::span(plan_.order).subspan(begin, end - begin);
  std::vector<std::vector<uint32_t>> wanted(inputs_.size());
  for (const DocumentSource source : sources) wanted[source.input].push_back(source.docno);

  std::vector<DocumentChunk> parts(inputs_.size());
  KORVEL_TRY_VOID(try_in_parallel(inputs_.size(), [&](size_t i) -> Status {
    std::ranges::sort(wanted[i]);
    KORVEL_TRY_ASSIGN(parts[i], inputs_[i].read(wanted[i]));
    return {};
  }));

  DocumentChunk chunk;
  for (const auto [input, docno] : sources) {
    // An input adds exactly one entry to each lane for each docno wanted, so the place of a docno
    // in the sorted list is also that of its entries.
    const auto at = std::ranges::lower_bound(wanted[input], docno) - wanted[input].begin();
    const LaneEntry document = parts[input].documents[static_cast<size_t>(at)];
    const LaneEntry structures = parts[input].structures[static_cast<size_t>(at)];
    chunk.documents.add(document.key_suffix, document.value);
    chunk.structures.add(structures.key_suffix, structures.value);
  }
  return chunk;
}

MergedDocuments::Input::Input(const SegmentReader& segment, std::span<const uint32_t> docno_map)
    : segment_(segment),
      docno_map_(docno_map),
      documents_(scan_lane(segment, segment.db().cf().d_doc)),
      structures_(scan_lane(segment, segment.db().cf().s_struct)) {}

Result<DocumentChunk> MergedDocuments::Input::read(std::span<const uint32_t> docnos) {
  DocumentChunk part;
  // The two tasks share no iterator and no output, so they need no lock. Both follow `docnos`,
  // which keeps entry i of the lanes on the same document.
  KORVEL_TRY_VOID(try_in_parallel(2, [&](size_t lane) -> Status {
    for (const uint32_t docno : docnos) {
      KORVEL_TRY_VOID(lane == 0 ? add_document(part.documents, docno)
                                : add_structures(part.structures, docno));
    }
    return {};
  }));
  return part;
}

Status MergedDocuments::Input::add_document(LaneEntries& lane, uint32_t docno) {
  KORVEL_TRY(found, move_to(documents_, keys::document_key(segment_.key_prefix(), docno)));
  if (!found) {
    return segment_.corrupt(BaseLane::Documents,
                            "a planned document is absent from the stored lane");
  }
  const uint32_t format_version = segment_.base().summary.format_version;
  // A value in the newest format with its text is copied byte for byte; the new docno goes into
  // the key alone. Any other value is decoded, given its text if that is elided, and encoded anew.
  if (format_version == SEGMENT_FORMAT_VERSION && !segment_.text_elided()) {
    add_renumbered(lane, docno_map_[docno], {}, documents_.value());
    return {};
  }
  KORVEL_TRY(document, decode_document(documents_.value(), format_version));
  if (segment_.text_elided()) {
    KORVEL_TRY_ASSIGN(document.text, segment_.elided_text(docno));
  }
  add_document_entry(lane, docno_map_[docno], document);
  return {};
}

Status MergedDocuments::Input::add_structures(LaneEntries& lane, uint32_t docno) {
  KORVEL_TRY(found, move_to(structures_, keys::structure_key(segment_.key_prefix(), docno)));
  if (!found) {
    return segment_.corrupt(BaseLane::Structures,
                            "the structure lane covers a different document count than d_doc");
  }
  // Behind the segment prefix come four bytes of docno; what follows them is kept as it is under
  // the merged docno.
  const size_t part_at = segment_.key_prefix().bytes().size() + sizeof(docno);
  add_renumbered(lane, docno_map_[docno], structures_.key().substr(part_at), structures_.value());
  return {};
}

}  // namespace korvel::storage::merge_stream
