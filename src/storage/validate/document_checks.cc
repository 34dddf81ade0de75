/*
 * Checks the document, structure and filter lanes of one slot against the segment summary and
 * against each other. check_documents runs first: while it reads, it gathers the identities, token
 * lengths and field bitmaps that check_field_bitmaps later compares with the stored filter lane. A
 * lane's finish() comes before any verdict that the lane ended too soon, because a failed read
 * ends the loop as well.
 */
#include "storage/validate/document_checks.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <optional>
#include <span>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "base/utf8.h"
#include "storage/format/document_value.h"
#include "storage/format/structure_value.h"
#include "storage/lanes/base_lanes.h"

namespace korvel::storage::validate {
namespace {

constexpr std::string_view BLOCK_COUNT = "structure block count differs from the document count";
constexpr std::string_view NO_MARKER = "filter lane marker is absent";

bool has_duplicates(const std::vector<index::DocVersionId>& identities) {
  // Identities that strictly ascend can't repeat, so that case needs no copy. Otherwise sorting
  // brings equal ones together: {1,1}, {1,2}, {1,1} fails this test at its last pair, and the
  // sorted copy has both {1,1} side by side.
  if (std::ranges::adjacent_find(identities, std::greater_equal<>()) == identities.end()) {
    return false;
  }
  std::vector<index::DocVersionId> sorted = identities;
  std::ranges::sort(sorted);
  return std::ranges::adjacent_find(sorted) != sorted.end();
}

Status check_spans(const StoredSlot& slot, uint64_t docno,
                   std::span<const index::StructureSpan> spans, TokenRanges& tokens) {
  const auto fits = [&](const std::optional<index::PositionRange>& range) {
    return !range || tokens.admit(docno, range->first, range->last);
  };
  for (size_t i = 0; i < spans.size(); ++i) {
    if (!fits(spans[i].heading) || !fits(spans[i].body)) {
      return slot.broken(BaseLane::Structures,
                         "structure span is inverted or outside the document's token range");
    }
    // A parent must have a smaller index, so following parents can't go in a circle. Span 0 can
    // have none; span 2 may name 0 or 1.
    if (spans[i].parent && *spans[i].parent >= i) {
      return slot.broken(BaseLane::Structures,
                         "structure parent link does not precede its instance");
    }
  }
  return {};
}

// Empty when the entry keeps all rules.
std::string_view broken_bitmap_rule(const LaneEntry& entry, uint64_t doc_count) {
  if (entry.key_suffix.find('\0') == std::string_view::npos) {
    return "unexpected key shape in the filter lane";
  }
  // The zero byte is no part of any longer character, so this covers name and value.
  if (!base::is_valid_utf8(entry.key_suffix)) return "filter key is not valid UTF-8";
  const Result<Roaring> bitmap = decode_docno_bitmap(entry.value);
  if (!bitmap) return "corrupt roaring bitmap";
  // Docnos run from 0, so with three documents 2 is allowed and 3 is refused. An empty bitmap has
  // no highest docno to compare.
  if (!bitmap->isEmpty() && bitmap->maximum() >= doc_count) {
    return "filter bitmap docno beyond the document count";
  }
  return {};
}

}  // namespace

Result<CheckedDocuments> check_documents(const StoredSlot& slot, const SegmentSummary& summary) {
  constexpr BaseLane LANE = BaseLane::Documents;
  CheckedDocuments checked;
  LaneScan scan(slot, LANE, summary.doc_count);
  for (; scan.valid(); scan.next()) {
    const auto [key, value] = scan.entry();
    if (key.size() != sizeof(uint32_t)) {
      return slot.broken(LANE, "unexpected key shape in the document lane");
    }
    const uint32_t docno = base::load_be32(key.data());
    // The ordinal counts the entries already passed. If docno 1 is missing, the second entry
    // carries 2 where the ordinal is 1.
    if (docno != scan.ordinal()) {
      return slot.broken(LANE, "docnos are not the contiguous 0..doc_count sequence");
    }
    KORVEL_TRY(document, decode_document_view(value, summary.format_version));
    checked.identities.push_back(document.identity);
    checked.lengths.push_back(document.length);
    checked.bitmaps.add_document(docno, document.field_map());
  }
  KORVEL_TRY_ASSIGN(checked.totals, scan.finish());
  // Contiguous docnos leave the end open: a lane of three without its last document reads 0, 1,
  // and only the count shows it.
  if (checked.totals.entries != summary.doc_count) {
    return slot.broken(LANE, "document count differs from the summary");
  }
  if (has_duplicates(checked.identities)) return slot.broken(LANE, "duplicate document identity");
  // The start value makes the sum 64 bits wide; the lengths have 32, and a sum of that width could
  // wrap.
  if (std::accumulate(checked.lengths.begin(), checked.lengths.end(), uint64_t{0}) !=
      summary.total_doc_length) {
    return slot.broken(LANE, "total stored token length differs from the summary");
  }
  return checked;
}

Result<LaneTotals> check_structures(const StoredSlot& slot, uint64_t doc_count,
                                    TokenRanges& tokens) {
  constexpr BaseLane LANE = BaseLane::Structures;
  LaneScan scan(slot, LANE, doc_count);
  for (; scan.valid(); scan.next()) {
    const auto [key, value] = scan.entry();
    if (key.size() != sizeof(uint32_t) + sizeof(uint16_t)) {
      return slot.broken(LANE, "unexpected key shape in the structure lane");
    }
    const uint32_t docno = base::load_be32(key.data());
    // A second block for document 0 comes as entry 1 with docno 0, so it already fails at the
    // ordinal.
    if (docno != scan.ordinal() || base::load_be16(key.data() + sizeof(docno)) != 0) {
      return slot.broken(LANE, "structure blocks are not exactly one per document");
    }
    // Refused here and not after the loop, so that check_spans never asks `tokens` about a docno
    // past the last document.
    if (docno >= doc_count) return slot.broken(LANE, BLOCK_COUNT);
    KORVEL_TRY(spans, decode_structures(value));
    KORVEL_TRY_VOID(check_spans(slot, docno, spans, tokens));
  }
  KORVEL_TRY(totals, scan.finish());
  if (totals.entries != doc_count) return slot.broken(LANE, BLOCK_COUNT);
  return totals;
}

Result<LaneTotals> check_field_bitmaps(const StoredSlot& slot, const CheckedDocuments& documents,
                                       bool legacy) {
  constexpr BaseLane LANE = BaseLane::FieldBitmaps;
  // One more than the bitmaps, for the marker: an entry with an empty suffix, which sorts ahead of
  // the others.
  LaneScan scan(slot, LANE, documents.bitmaps.size() + 1);
  if (!scan.valid()) {
    KORVEL_TRY(totals, scan.finish());
    if (!legacy) return slot.broken(LANE, NO_MARKER);
    return totals;
  }
  if (!scan.entry().key_suffix.empty()) return slot.broken(LANE, NO_MARKER);
  for (scan.next(); scan.valid(); scan.next()) {
    const std::string_view broken = broken_bitmap_rule(scan.entry(), documents.lengths.size());
    if (!broken.empty()) return slot.broken(LANE, broken);
  }
  KORVEL_TRY(totals, scan.finish());
  KORVEL_TRY(rebuilt, field_bitmap_lane(documents.bitmaps));
  // The root covers the whole lane, so this finds a missing, added or altered bitmap alike. The
  // rules above run first and give a closer reason than a root could.
  if (lane_root(LANE, rebuilt) != totals.root) {
    return slot.broken(LANE,
                       "stored filter bitmaps differ from bitmaps rebuilt from stored fields");
  }
  return totals;
}

}  // namespace korvel::storage::validate
