// Reads one stored segment: through UnitReader what queries match and score by, and beside it the
// stored documents, which hits, look-ups by key and merges ask for.
//
// A reader is cheap. Make one for each query or task and segment; it shares what is decoded once a
// segment with all others. While it lives the segment can't be purged: keep it no longer than
// needed.
//
// Threads: any number may call the const operations at once. Lifetime: the database must outlive
// the reader, and the reader every cursor and stream it hands out.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "index/index_segment.h"
#include "index/unit_reader.h"
#include "storage/database/lane_cache.h"
#include "storage/database/storage_db.h"
#include "storage/format/docno_bitmap.h"
#include "storage/format/document_value.h"
#include "storage/format/segment_keys.h"
#include "storage/format/segment_ref.h"
#include "storage/format/storage_error.h"
#include "storage/read/segment_base.h"

namespace korvel::storage {

class SegmentReader;

// Where the texts of a segment come from when this node keeps the rest of it only.
//
// Threads: any number at once.
class TextSource {
 public:
  virtual ~TextSource() = default;
  virtual Result<std::string> text(const SegmentReader& segment, uint32_t docno) = 0;
};

class SegmentReader final : public index::UnitReader {
 public:
  // SegmentNotFound when this node does not hold the segment, or is purging it.
  static Result<std::unique_ptr<SegmentReader>> open(StorageDb& db, const SegmentRef& segment,
                                                     std::shared_ptr<TextSource> texts = nullptr);

  const StorageDb& db() const { return db_; }
  const SegmentRef& segment() const { return base_->segment; }
  const keys::SegmentPrefix& key_prefix() const { return base_->key_prefix; }
  const SegmentBase& base() const { return *base_; }
  // The stored documents have no text; it takes a TextSource to get it.
  bool text_elided() const { return base_->text_elided; }
  bool has_text_source() const { return texts_ != nullptr; }

  // Documents. None for a docno past the end.
  Result<std::optional<index::StoredDocument>> document(uint32_t docno) const;
  Result<std::optional<index::FieldMap>> document_fields(uint32_t docno) const;
  Result<std::optional<std::string>> document_text(uint32_t docno) const;
  // From the text source. The docno must be one of the segment.
  Result<std::string> elided_text(uint32_t docno) const;
  // Without copies: the view points into `value`. The docno must be one of the segment.
  Result<DocumentView> document_view(uint32_t docno, std::string& value) const;
  // The same for many in one pass, in docno order; a view lasts as long as its visit.
  Status visit_documents(const Roaring& docnos,
                         base::FunctionRef<void(uint32_t, const DocumentView&)> visit) const;
  // As sections_of(), with their labels.
  Result<std::vector<index::StructureSpan>> labelled_sections(uint32_t docno) const;

  std::optional<uint32_t> docno_of_identity(const index::DocVersionId& identity) const;
  // Ascending. Hashes are compared, so the caller checks the key of each document. None when the
  // segment has no map of its keys.
  Result<std::optional<std::vector<uint32_t>>> lookup_primary_key(std::string_view key) const;

  // The documents that carry every one of these values; no pairs match nothing. None when the
  // segment has no bitmaps to tell.
  using FieldValue = std::pair<std::string_view, std::string_view>;
  Result<std::optional<Roaring>> field_bitmap(std::span<const FieldValue> values) const;

  // All documents in docno order as they are stored: the texts of a text-elided segment are empty.
  Result<std::vector<index::StoredDocument>> scan_documents() const;
  // Names and values of all documents' fields together. Reads every document.
  Result<uint64_t> field_bytes() const;
  // The structure instances of all documents, a list a docno.
  Result<std::vector<std::vector<index::StructureSpan>>> scan_structures() const;

  // Indexes the stored documents anew, to compare a segment of the first format with others.
  Result<index::IndexSegment> rebuild_index_segment() const;

  // For plain questions whether a segment can match at all.
  std::expected<bool, index::IndexError> has_term(std::string_view term) const;

  // UnitReader
  uint32_t analyzer_version() const override { return base_->summary.analyzer_version; }
  uint32_t doc_count() const override { return base_->doc_count(); }
  index::IndexSegmentStats stats() const override;
  index::DocumentLengths lengths() const override {
    return {.whole = base_->lengths, .shortest_section = base_->min_regions};
  }
  std::optional<index::DocVersionId> identity(uint32_t docno) const override;
  uint32_t doc_len(uint32_t docno) const override;
  uint32_t min_span_len(uint32_t docno) const override;
  std::expected<uint64_t, index::IndexError> doc_freq(std::string_view term) const override;
  std::expected<uint32_t, index::IndexError> freq(std::string_view term,
                                                  uint32_t docno) const override;
  std::expected<std::vector<uint32_t>, index::IndexError> docnos(
      std::string_view term) const override;
  std::expected<std::unique_ptr<index::PostingsCursor>, index::IndexError> cursor(
      std::string_view term) const override;
  std::expected<std::unique_ptr<algebra::WindowStream>, index::IndexError> position_stream(
      std::string_view term) const override;
  std::expected<std::span<const uint32_t>, index::IndexError> positions(
      std::string_view term, uint32_t docno, std::vector<uint32_t>& buffer) const override;
  std::expected<std::optional<std::vector<index::BoundBlock>>, index::IndexError> bound_blocks(
      std::string_view term) const override;
  std::expected<void, index::IndexError> visit_terms(
      std::string_view from, base::FunctionRef<bool(std::string_view)> visit) const override;
  std::expected<std::span<const index::StructureSpan>, index::IndexError> spans_of(
      uint32_t docno, std::vector<index::StructureSpan>& buffer) const override;
  std::expected<std::span<const index::StructureSpan>, index::IndexError> sections_of(
      uint32_t docno, std::vector<index::StructureSpan>& buffer) const override;
  std::expected<std::unique_ptr<algebra::WindowStream>, algebra::AlgebraError> structure_starts(
      uint16_t kind) const override;
  std::expected<void, index::IndexError> stream_status() const override;

  // For the streams of this reader, which can't report it themselves. The first failure is kept.
  void fail_streams(index::IndexError error) const;

  // For whoever reads lanes of the segment: an error that names it.
  std::unexpected<StorageError> corrupt(BaseLane lane, std::string_view invariant) const;

 private:
  using BoundBlocks = std::shared_ptr<const std::vector<index::BoundBlock>>;

  SegmentReader(StorageDb& db, SlotPin pin, std::shared_ptr<const SegmentBase> base,
                std::shared_ptr<TextSource> texts);

  Status read_document(uint32_t docno, std::string& value) const;
  Result<uint32_t> docno_of_key(BaseLane lane, std::string_view key) const;

  // None when the segment lacks the term.
  Result<std::optional<TermEntry>> find_term(std::string_view term,
                                             TermPart wanted = TermPart::None) const;
  // None when nothing is known of the term.
  std::optional<TermEntry> find_own(std::string_view term) const;
  // For the lane cache, or else for this reader alone.
  void learn(std::string_view term, const TermEntry& entry) const;
  // Reads a term's postings for the lane cache. nullptr when they are too many to keep.
  Result<std::shared_ptr<const KeptPostings>> keep_postings(std::string_view term,
                                                            const TermEntry& known) const;
  // nullptr when there are none.
  Result<BoundBlocks> read_bound_blocks(std::string_view term) const;

  StorageDb& db_;
  const SlotPin pin_;
  const std::shared_ptr<const SegmentBase> base_;
  SegmentTerms* const terms_;  // those of base_
  const std::shared_ptr<TextSource> texts_;

  // What a full lane cache didn't take in: a query asks for its terms more than once. Of the first
  // few short terms only, since a pattern can stand for many thousand.
  static constexpr size_t OWN_TERMS_MAX = 16;
  mutable std::mutex own_terms_mutex_;
  mutable std::vector<std::pair<std::string, TermEntry>> own_terms_;

  mutable std::mutex failure_mutex_;
  mutable std::optional<index::IndexError> stream_failure_;  // guarded by failure_mutex_
};

// As query execution sees failures of the store.
inline index::IndexError to_index_error(const StorageError& error) {
  return {index::IndexError::Kind::Backing, error.message()};
}
template <typename T>
std::expected<T, index::IndexError> to_index_result(Result<T> result) {
  if (!result) return std::unexpected(to_index_error(result.error()));
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return *std::move(result);
  }
}

}  // namespace korvel::storage
