// What a query needs of a stored segment before it reads any term: its summary, the small fields of
// all documents, the lengths of their sections, and the filters that answer for most of what the
// segment lacks. Loaded once a segment and shared through the base cache.
//
// Threads: immutable once loaded; any number may read.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "index/structure_index.h"
#include "storage/database/storage_db.h"
#include "storage/format/primary_key_map.h"
#include "storage/format/segment_keys.h"
#include "storage/format/segment_ref.h"
#include "storage/format/segment_statistics.h"
#include "storage/format/storage_error.h"
#include "storage/format/term_filter.h"
#include "storage/read/packed_identities.h"

namespace korvel::storage {

struct SegmentBase {
  explicit SegmentBase(const SegmentRef& segment) : segment(segment), key_prefix(segment) {}

  SegmentRef segment;
  keys::SegmentPrefix key_prefix;
  SegmentSummary summary;
  // Of as many documents as the summary says, by docno.
  PackedIdentities identities;
  std::vector<uint32_t> lengths;
  std::vector<uint32_t> min_regions;         // the document's shortest section, 0 when it has none
  std::vector<uint32_t> docnos_by_identity;  // empty when `identities_sorted`
  index::SectionStats sections;
  std::optional<TermFilter> term_filter;
  std::optional<PrimaryKeyFilter> key_filter;
  bool identities_sorted = true;   // strictly ascending in docno order
  bool text_elided = false;        // the stored documents have no text
  bool has_field_bitmaps = false;  // without them no filter by field can be answered
  // The segment's part of the lane cache; kept here, so that a reader is opened with one look-up.
  std::shared_ptr<SegmentTerms> terms;

  uint32_t doc_count() const { return static_cast<uint32_t>(lengths.size()); }

  // From the cache, or read from storage and put there.
  static Result<std::shared_ptr<const SegmentBase>> open(StorageDb& db, const SegmentRef& segment);
  // Always reads, for callers that ask whether the segment can be read. SegmentNotFound when this
  // node does not hold it.
  static Result<std::shared_ptr<const SegmentBase>> load(StorageDb& db, const SegmentRef& segment);
};

}  // namespace korvel::storage
