/*
 * Loads the part of a segment that queries share and puts it into the base cache. All point reads
 * go through one snapshot transaction and one reused value buffer, so each value is decoded before
 * the next read. Copies of the per-document data are preferred; where they are absent or have the
 * wrong size, the data is gathered again from the documents and structures. A slot pin is held
 * while a load runs.
 */
#include "storage/read/segment_base.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"
#include "storage/database/segment_markers.h"
#include "storage/format/document_value.h"
#include "storage/format/metadata_keys.h"
#include "storage/format/pass_values.h"
#include "storage/format/segment_keys.h"
#include "storage/format/structure_value.h"
#include "storage/lanes/pass_lane.h"

namespace korvel::storage {
namespace {

// Lists the docnos in ascending order of identity: positions 7, 5, 6 give docnos 1, 2, 0. The sort
// is stable, so equal identities keep their docno order.
std::vector<uint32_t> docnos_by_identity(std::span<const index::DocVersionId> identities) {
  std::vector<uint32_t> docnos(identities.size());
  std::iota(docnos.begin(), docnos.end(), 0u);
  std::ranges::stable_sort(docnos, {}, [&](uint32_t docno) { return identities[docno]; });
  return docnos;
}

// Point reads of one segment from one state of the database.
class SegmentReads {
 public:
  // Keeps a reference to the segment, which therefore has to outlive this object. The snapshot is
  // begun here, so all reads see the same state however long they take.
  SegmentReads(const StorageDb& db, const SegmentRef& segment)
      : families_(db.cf()),
        ref_(segment),
        segment_(segment),
        txn_(db.engine().begin_txn(peladb::IsolationLevel::Snapshot)) {}

  // The summary comes first because the document count and format version in it steer the reads
  // that follow. Filters that are absent leave their optional empty, which is not an error.
  Result<SegmentBase> load() {
    SegmentBase base(ref_);
    KORVEL_TRY(has_summary, find(families_.t_stat, keys::head_key(segment_)));
    if (!has_summary) {
      return std::unexpected(StorageError::SegmentNotFound{.namespace_name = ref_.namespace_name,
                                                           .cluster_key = ref_.cluster_key,
                                                           .segment = ref_.segment});
    }
    KORVEL_TRY_ASSIGN(base.summary, decode_segment_summary(value_));
    KORVEL_TRY(docs, read_documents(base.summary));
    KORVEL_TRY_VOID(read_sections(base, docs));

    KORVEL_TRY(has_term_filter, find(families_.s_pass, keys::presence_filter_key(segment_)));
    if (has_term_filter) {
      KORVEL_TRY_ASSIGN(base.term_filter, decode_term_filter(value_));
    }
    KORVEL_TRY(has_key_filter, find(families_.s_pass, keys::pk_filter_key(segment_)));
    if (has_key_filter) {
      KORVEL_TRY_ASSIGN(base.key_filter, decode_primary_key_filter(value_));
    }
    KORVEL_TRY(has_text_marker, find(families_.m_meta, keys::text_elided_key(ref_)));
    // The buffer holds the marker only when the key was found, so the presence test has to come
    // first.
    base.text_elided = has_text_marker && writer::is_text_elided(value_);
    // Only the presence of the key counts here; its value is not looked at.
    KORVEL_TRY_ASSIGN(base.has_field_bitmaps, find(families_.f_bit, segment_.bytes()));
    KORVEL_TRY_VOID(txn_.rollback());

    const auto identities = docs.identities();
    // Looks for a neighbour that does not rise, so two equal identities also count as unsorted.
    base.identities_sorted =
        std::ranges::adjacent_find(identities, std::greater_equal<>()) == identities.end();
    if (!base.identities_sorted) base.docnos_by_identity = docnos_by_identity(identities);
    base.identities = PackedIdentities(identities);
    // Moves out of the documents, so it has to follow the last use of their identities.
    base.lengths = std::move(docs).take_lengths();
    return base;
  }

 private:
  // Into value_; false when the key is absent.
  Result<bool> find(const peladb::ColumnFamilyRef& family, std::string_view key) {
    return check_found(txn_.get(family, key, value_));
  }

  // Copies of what d_doc holds: segments written without them are read document by document.
  Result<DocMetas> read_documents(const SegmentSummary& summary) {
    KORVEL_TRY(stored, find(families_.s_pass, keys::doc_metas_key(segment_)));
    if (stored) {
      KORVEL_TRY(docs, decode_doc_metas(value_));
      // A copy whose size differs from the summary's count is ignored, and the documents
      // themselves are read instead.
      if (docs.size() == summary.doc_count) return docs;
    }
    DocMetas docs;
    for (uint64_t docno = 0; docno < summary.doc_count; ++docno) {
      KORVEL_TRY_VOID(txn_.get(families_.d_doc,
                               keys::document_key(segment_, static_cast<uint32_t>(docno)), value_));
      KORVEL_TRY(document, decode_document_view(value_, summary.format_version));
      docs.append(document.identity, document.length, document.hlc);
    }
    return docs;
  }

  // Fills the shortest section of each document and the section totals, from the stored copies if
  // both are there and the first covers every document, otherwise from the structures.
  Status read_sections(SegmentBase& base, const DocMetas& docs) {
    KORVEL_TRY(has_regions, find(families_.s_pass, keys::min_regions_key(segment_)));
    if (has_regions) {
      KORVEL_TRY_ASSIGN(base.min_regions, decode_min_regions(value_));
    }
    KORVEL_TRY(has_totals, find(families_.s_pass, keys::head_key(segment_)));
    if (has_totals) {
      KORVEL_TRY_ASSIGN(base.sections, decode_region_totals(value_));
    }
    if (has_regions && has_totals && base.min_regions.size() == docs.size()) return {};

    DocumentPass documents;
    // Handed to the decoder anew for each document, which spares an allocation every time.
    std::vector<index::StructureSpan> spans;
    for (uint32_t docno = 0; docno < docs.size(); ++docno) {
      KORVEL_TRY_VOID(txn_.get(families_.s_struct, keys::structure_key(segment_, docno), value_));
      KORVEL_TRY_VOID(decode_structures_unlabelled(value_, spans));
      documents.append(docs.identities()[docno], docs.lengths()[docno], docs.hlc(docno), spans);
    }
    // Both results are replaced, even if one copy was found, so that they come from the same pass.
    base.min_regions = std::move(documents.min_regions);
    base.sections = documents.region_totals;
    return {};
  }

  const ColumnFamilies& families_;
  const SegmentRef& ref_;
  const keys::SegmentPrefix segment_;
  peladb::Txn txn_;
  std::string value_;
};

// For the cache's budget.
uint64_t memory_bytes(const SegmentBase& base) {
  uint64_t bytes = sizeof(base) + base.identities.heap_bytes();
  bytes += (base.lengths.size() + base.min_regions.size()) * sizeof(uint32_t);
  bytes += base.docnos_by_identity.size() * sizeof(uint32_t);
  if (base.term_filter) bytes += base.term_filter->filter.bits().size();
  if (base.key_filter) bytes += base.key_filter->filter.bits().size();
  return bytes;
}

}  // namespace

// A cache hit returns without taking a pin; only a miss goes to the store.
Result<std::shared_ptr<const SegmentBase>> SegmentBase::open(StorageDb& db,
                                                             const SegmentRef& segment) {
  if (auto cached = db.base_cache().find(segment)) return cached;
  return load(db, segment);
}

Result<std::shared_ptr<const SegmentBase>> SegmentBase::load(StorageDb& db,
                                                             const SegmentRef& segment) {
  KORVEL_TRY(pin, SlotPin::acquire(db.slots(), segment));
  // Taken before the reads and handed to the insert, so that the cache learns which generation the
  // load began in, not the one in which it ended.
  const uint64_t generation = db.base_cache().generation();
  KORVEL_TRY(loaded, SegmentReads(db, segment).load());
  // Has to be set before the base is moved into its const shared form.
  loaded.terms = db.lane_cache().open(segment);
  const uint64_t size_bytes = memory_bytes(loaded);
  auto base = std::make_shared<const SegmentBase>(std::move(loaded));
  db.base_cache().insert(segment, base, size_bytes, generation);
  return base;
}

}  // namespace korvel::storage
