// One unit of a query, a sealed segment or the unsealed tail of a namespace, and what a query needs
// beside the units. Matching and scoring go through reader(); here are the stored documents and the
// ways to find them, alike for both kinds.
//
// Threads: any number may call the const operations at once. Lifetime: units are opened for one
// query, because a reader keeps its first failure. They must not outlive the view that they were
// opened from, whose segment records they point to.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <roaring/roaring.hh>

#include "base/function_ref.h"
#include "coordinator/unit_digest.h"
#include "coordinator/unit_query.h"
#include "index/joined_segment.h"
#include "server/common/server_error.h"
#include "storage/format/segment_record.h"

namespace korvel::storage {
struct DocumentView;
class SegmentReader;
class TextSource;
}  // namespace korvel::storage

namespace korvel::vector {
class FlatVectorIndex;
}

namespace korvel::server {

// The fields of one document without copies; valid during the call that hands them out.
class StoredFields {
 public:
  explicit StoredFields(const index::FieldMap& fields) : in_memory_(&fields) {}
  explicit StoredFields(const storage::DocumentView& document) : stored_(&document) {}

  std::optional<std::string_view> find(std::string_view name) const;
  // Empty for a document without one.
  std::string_view doc_id() const { return find(index::DOC_ID_FIELD).value_or(""); }
  // Of all names and values.
  uint64_t bytes() const;
  index::FieldMap copy() const;

 private:
  const index::FieldMap* in_memory_ = nullptr;
  const storage::DocumentView* stored_ = nullptr;
};

struct DocIdResult {
  std::string doc_id;      // empty for a document without one
  index::FieldMap fields;  // the id among them
};

struct IdLookup {
  enum class Path : uint8_t { KeyMapMiss = 0, KeyMapHit = 1, SegmentScan = 2, TailScan = 3 };

  std::vector<uint32_t> docnos;  // ascending
  Path path = Path::KeyMapMiss;
};

class QueryUnit {
 public:
  explicit QueryUnit(std::shared_ptr<const index::JoinedSegment> tail);
  QueryUnit(std::unique_ptr<storage::SegmentReader> segment, const storage::SegmentRecord& record);
  QueryUnit(QueryUnit&&) noexcept;
  QueryUnit& operator=(QueryUnit&&) noexcept;
  ~QueryUnit();

  const index::UnitReader& reader() const { return *reader_; }

  bool is_tail() const { return tail_ != nullptr; }
  // nullptr for a unit of the other kind.
  const index::JoinedSegment* tail() const { return tail_.get(); }
  const storage::SegmentReader* segment() const { return segment_.get(); }
  const storage::SegmentRecord* record() const { return record_; }

  coordinator::UnitDigest digest() const {
    return is_tail() ? coordinator::UnitDigest::tail()
                     : coordinator::UnitDigest::sealed(record_->base_digest);
  }
  uint32_t doc_count() const { return reader_->doc_count(); }

  std::optional<uint32_t> docno_of_identity(const index::DocVersionId& identity) const;

  // None only for a docno past the end: a document that can't be read is an error.
  Result<std::optional<DocIdResult>> doc_id(uint32_t docno) const;
  // The document's text. That of a text-elided segment comes from `texts`, and is an error without.
  Result<std::optional<std::string>> stored_document(uint32_t docno,
                                                     storage::TextSource* texts = nullptr) const;

  // Reads a document once, for callers that want several things of it. `text` is none in a
  // text-elided segment. The docno must be one of the unit.
  using DocumentVisitor =
      base::FunctionRef<void(const StoredFields& fields, std::optional<std::string_view> text)>;
  Status visit_document(uint32_t docno, DocumentVisitor visit) const;
  // The fields of many documents, in docno order; much cheaper than one by one.
  Status visit_fields(const Roaring& docnos,
                      base::FunctionRef<void(uint32_t docno, const StoredFields&)> visit) const;

  Roaring all_docnos() const;
  // Those of `docnos` whose fields pass `test`.
  Result<Roaring> docnos_passing(const Roaring& docnos,
                                 base::FunctionRef<bool(const StoredFields&)> test) const;
  // Every version of the document with that id.
  Result<IdLookup> docnos_for_id(std::string_view id) const;
  // The documents that have each of these values, byte for byte.
  Result<Roaring> docnos_matching(std::span<const coordinator::FieldFilter> filters) const;
  // The same from the segment's bitmaps and key map; none when that takes reading every document.
  Result<std::optional<Roaring>> indexed_docnos_matching(
      std::span<const coordinator::FieldFilter> filters) const;

 private:
  std::shared_ptr<const index::JoinedSegment> tail_;
  std::unique_ptr<storage::SegmentReader> segment_;
  const storage::SegmentRecord* record_ = nullptr;
  const index::UnitReader* reader_;
};

// A segment that a view lists and that can't be searched on this node.
struct DroppedUnit {
  std::string segment;  // the debug form of its SegmentRef
  std::string reason;
};

struct OpenUnits {
  std::vector<QueryUnit> units;  // the sealed ones in the view's order, then the tail if any
  std::vector<DroppedUnit> dropped;

  // Without the tail.
  std::span<const QueryUnit> sealed() const {
    const bool has_tail = !units.empty() && units.back().is_tail();
    return std::span(units).first(units.size() - has_tail);
  }
};

// What the vector leg searches in the tail; a sealed unit's generation stands in its record.
struct UnitCells {
  // In the order of the documents; empty without the leg, or if no document has a vector.
  std::vector<std::shared_ptr<const vector::FlatVectorIndex>> tail_vectors{};
};

}  // namespace korvel::server
