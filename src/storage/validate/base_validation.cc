#include "storage/validate/base_validation.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/fork_join.h"
#include "base/result.h"
#include "storage/format/document_value.h"
#include "storage/format/lane_root.h"
#include "storage/format/segment_content.h"
#include "storage/install/segment_install.h"
#include "storage/validate/document_checks.h"
#include "storage/validate/term_checks.h"

namespace korvel::storage::validate {
namespace {

struct CheckedLanes {
  SegmentSummary summary;
  std::vector<index::DocVersionId> identities;
  std::array<LaneTotals, BASE_LANES> totals;  // by BaseLane
};

// The first pass of `check` ran before the documents' lengths were known. Its result stands if it
// passed and the positions that it noted fit them. Otherwise it runs again with the lengths, so
// that the first fault of the lane is the one named.
template <typename T>
Result<T> settle(Result<T> first_pass, const TokenRanges& noted,
                 const std::vector<uint32_t>& lengths, const auto& check) {
  if (first_pass && noted.fit(lengths)) return first_pass;
  TokenRanges known = TokenRanges::checking(lengths);
  return check(known);
}

Result<CheckedLanes> check_lanes(const StoredSlot& slot, const SegmentRecord& record) {
  KORVEL_TRY(statistics, check_statistics(slot, record));
  const SegmentSummary& summary = statistics.summary;
  const auto read_postings = [&](TokenRanges& tokens) {
    return check_postings(slot, statistics, tokens);
  };
  const auto read_structures = [&](TokenRanges& tokens) {
    return check_structures(slot, summary.doc_count, tokens);
  };

  TokenRanges position_ends = TokenRanges::noting(summary.doc_count);
  TokenRanges span_ends = position_ends;
  Result<CheckedPostings> postings;
  Result<CheckedDocuments> documents;
  Result<LaneTotals> structures;
  Result<LaneTotals> bitmaps;
  base::parallel_for(3, [&](size_t task) {
    if (task == 0) {
      postings = read_postings(position_ends);
    } else if (task == 1) {
      structures = read_structures(span_ends);
    } else {
      documents = check_documents(slot, summary);
      if (documents) bitmaps = check_field_bitmaps(slot, *documents, is_legacy(record));
    }
  });

  if (!documents) return std::unexpected(documents.error());
  KORVEL_TRY(terms, settle(std::move(postings), position_ends, documents->lengths, read_postings));
  KORVEL_TRY(spans, settle(std::move(structures), span_ends, documents->lengths, read_structures));
  KORVEL_TRY(filters, bitmaps);
  return CheckedLanes{.summary = summary,
                      .identities = std::move(documents->identities),
                      .totals = {documents->totals, terms.postings, terms.positions,
                                 statistics.totals, spans, filters}};
}

// The digest of a legacy segment: it covers the documents alone, in the order of their identities.
Result<base::ContentDigest> content_digest(const StoredSlot& slot, const SegmentSummary& summary) {
  index::IndexSegment content;
  content.analyzer_version = summary.analyzer_version;
  LaneScan scan(slot, BaseLane::Documents, summary.doc_count);
  for (; scan.valid(); scan.next()) {
    KORVEL_TRY(document, decode_document(scan.entry().value, summary.format_version));
    content.docs.push_back(std::move(document));
  }
  KORVEL_TRY_VOID(scan.finish());
  std::ranges::sort(content.docs, {}, &index::StoredDocument::identity);
  return segment_content_digest(content);
}

Status check_digests(const StoredSlot& slot, const SegmentRecord& record, const CheckedLanes& lanes,
                     bool text_elided) {
  for (size_t i = 0; i < BASE_LANES; ++i) {
    const auto lane = static_cast<BaseLane>(i);
    // The published root of the documents covers texts that this node doesn't have.
    if (text_elided && lane == BaseLane::Documents) continue;
    if (lanes.totals[i].root != record.lane_roots[i]) {
      return slot.broken(lane, "recomputed lane root differs from the descriptor root");
    }
  }
  if (is_legacy(record)) {
    KORVEL_TRY(digest, content_digest(slot, lanes.summary));
    if (digest == record.base_digest) return {};
    return corrupt_segment(slot.segment, "base",
                           "recomputed v1 digest differs from the record digest");
  }
  if (base_descriptor_digest(descriptor_of(record)) == record.base_digest) return {};
  return corrupt_segment(slot.segment, "base",
                         "recomputed base digest differs from the descriptor digest");
}

}  // namespace

Result<ValidatedBase> validate_base_lanes(const StorageDb& db, const SegmentRecord& record,
                                          bool text_elided) {
  const StoredSlot slot{db, record.segment};
  Result<CheckedLanes> lanes = check_lanes(slot, record);
  if (!lanes) {
    // The checks stop at their first fault; a lane that can't be read outweighs them all.
    for (size_t i = 0; i < BASE_LANES; ++i) {
      KORVEL_TRY_VOID(check_readable(slot, static_cast<BaseLane>(i)));
    }
    return std::unexpected(lanes.error());
  }
  KORVEL_TRY_VOID(check_digests(slot, record, *lanes, text_elided));

  ValidatedBase validated{.identities = std::move(lanes->identities)};
  for (const LaneTotals& totals : lanes->totals) {
    validated.records += totals.entries;
    validated.bytes += totals.value_bytes;
  }
  return validated;
}

}  // namespace korvel::storage::validate
