// What query execution reads of one unit of a namespace: the unsealed tail in memory
// (MemoryUnitReader) or a sealed segment in storage. Both give the same answers for the same
// documents, so matching and scoring are written once.
//
// Threads: any number may call the const operations at once. Streams and cursors belong to the
// thread that asked for them and must not outlive the reader.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "algebra/algebra_error.h"
#include "algebra/window_stream.h"
#include "base/function_ref.h"
#include "index/index_error.h"
#include "index/index_segment.h"
#include "index/postings_cursor.h"

namespace korvel::index {

// What the postings of one block (see POSTINGS_PER_BLOCK) can contribute at most to a score.
struct BoundBlock {
  uint32_t first_docno = 0;
  uint32_t last_docno = 0;
  uint32_t max_tf = 0;
  uint32_t min_doc_length = 0;
  uint32_t min_region = 0;  // shortest section among the block's documents, 0 when none has one

  friend bool operator==(const BoundBlock&, const BoundBlock&) = default;
};

// What doc_len() and min_span_len() answer, for all documents by docno.
struct DocumentLengths {
  std::span<const uint32_t> whole;
  std::span<const uint32_t> shortest_section;
};

class UnitReader {
 public:
  virtual ~UnitReader() = default;

  virtual uint32_t analyzer_version() const = 0;
  virtual uint32_t doc_count() const = 0;

  // The first of these calls may read the whole unit. The lengths live as long as the reader.
  virtual IndexSegmentStats stats() const = 0;
  virtual DocumentLengths lengths() const = 0;

  // Nothing, or 0, for a docno past the end.
  virtual std::optional<DocVersionId> identity(uint32_t docno) const = 0;
  virtual uint32_t doc_len(uint32_t docno) const = 0;

  // Length of the document's shortest section, 0 when it has none.
  virtual uint32_t min_span_len(uint32_t docno) const = 0;

  // Unknown terms are no errors: they have no postings.
  virtual std::expected<uint64_t, IndexError> doc_freq(std::string_view term) const = 0;
  virtual std::expected<uint32_t, IndexError> freq(std::string_view term, uint32_t docno) const = 0;
  virtual std::expected<std::vector<uint32_t>, IndexError> docnos(std::string_view term) const = 0;
  virtual std::expected<std::unique_ptr<PostingsCursor>, IndexError> cursor(
      std::string_view term) const = 0;
  virtual std::expected<std::unique_ptr<algebra::WindowStream>, IndexError> position_stream(
      std::string_view term) const = 0;

  // The term's positions in one document. They lie in the unit or in `buffer`, whichever is
  // cheaper.
  virtual std::expected<std::span<const uint32_t>, IndexError> positions(
      std::string_view term, uint32_t docno, std::vector<uint32_t>& buffer) const = 0;

  // Bounds of the term's posting blocks, in docno order. Nothing where none are kept: whoever needs
  // them then computes its own from the postings.
  virtual std::expected<std::optional<std::vector<BoundBlock>>, IndexError> bound_blocks(
      std::string_view term) const = 0;

  // Calls `visit` with every term from `from` on, in byte order, until it returns false.
  virtual std::expected<void, IndexError> visit_terms(
      std::string_view from, base::FunctionRef<bool(std::string_view)> visit) const = 0;

  // The document's structure instances, in the unit or in `buffer`. Labels may be missing.
  virtual std::expected<std::span<const StructureSpan>, IndexError> spans_of(
      uint32_t docno, std::vector<StructureSpan>& buffer) const = 0;
  // The same, but the sentences that end the list may be missing: they can be many.
  virtual std::expected<std::span<const StructureSpan>, IndexError> sections_of(
      uint32_t docno, std::vector<StructureSpan>& buffer) const {
    return spans_of(docno, buffer);
  }

  // One window at the start of each instance of `kind`.
  virtual std::expected<std::unique_ptr<algebra::WindowStream>, algebra::AlgebraError>
  structure_starts(uint16_t kind) const = 0;

  // The first failed read of a stream over this unit. Such a stream ends early and cannot say so:
  // whoever evaluated streams asks here before trusting what they delivered.
  virtual std::expected<void, IndexError> stream_status() const { return {}; }
};

// Over a segment in memory, which must outlive the reader and everything it hands out. Keep one
// reader a segment: it remembers what takes a pass over all documents.
class MemoryUnitReader final : public UnitReader {
 public:
  explicit MemoryUnitReader(const IndexSegment& segment) : segment_(segment) {}

  uint32_t analyzer_version() const override { return segment_.analyzer_version; }
  uint32_t doc_count() const override { return static_cast<uint32_t>(segment_.docs.size()); }
  IndexSegmentStats stats() const override { return summary().stats; }
  DocumentLengths lengths() const override;
  std::optional<DocVersionId> identity(uint32_t docno) const override;
  uint32_t doc_len(uint32_t docno) const override { return segment_.doc_len(docno); }
  uint32_t min_span_len(uint32_t docno) const override {
    return segment_.structure.min_span_len(docno);
  }
  std::expected<uint64_t, IndexError> doc_freq(std::string_view term) const override;
  std::expected<uint32_t, IndexError> freq(std::string_view term, uint32_t docno) const override;
  std::expected<std::vector<uint32_t>, IndexError> docnos(std::string_view term) const override;
  std::expected<std::unique_ptr<PostingsCursor>, IndexError> cursor(
      std::string_view term) const override;
  std::expected<std::unique_ptr<algebra::WindowStream>, IndexError> position_stream(
      std::string_view term) const override;
  std::expected<std::span<const uint32_t>, IndexError> positions(
      std::string_view term, uint32_t docno, std::vector<uint32_t>& buffer) const override;
  std::expected<std::optional<std::vector<BoundBlock>>, IndexError> bound_blocks(
      std::string_view) const override {
    return std::nullopt;
  }
  std::expected<void, IndexError> visit_terms(
      std::string_view from, base::FunctionRef<bool(std::string_view)> visit) const override;
  std::expected<std::span<const StructureSpan>, IndexError> spans_of(
      uint32_t docno, std::vector<StructureSpan>& buffer) const override;
  std::expected<std::span<const StructureSpan>, IndexError> sections_of(
      uint32_t docno, std::vector<StructureSpan>& buffer) const override;
  std::expected<std::unique_ptr<algebra::WindowStream>, algebra::AlgebraError> structure_starts(
      uint16_t kind) const override;

 private:
  struct Summary {
    IndexSegmentStats stats;
    std::vector<uint32_t> doc_lens;
    std::vector<uint32_t> min_span_lens;
  };
  const Summary& summary() const;

  const IndexSegment& segment_;
  mutable std::once_flag summarized_;
  mutable Summary summary_;
};

}  // namespace korvel::index
