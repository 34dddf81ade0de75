/*
 * Reads the stored documents of one unit for a query, whether they lie in a tail's memory or in a
 * sealed segment. The constructor used decides the kind, and most operations branch on is_tail().
 * Fields reach callers through visit_document and visit_fields, which wrap either form in
 * StoredFields for the length of a callback. The look-ups by id and by filter are built on
 * visit_fields, and a segment's key map and bitmaps come first where they can spare a full read.
 */
#include "server/view/query_unit.h"

#include <algorithm>
#include <utility>

#include "base/result.h"
#include "storage/format/document_value.h"
#include "storage/read/segment_reader.h"

namespace korvel::server {

// The constructor sets exactly one of the two pointers, so once stored_ is ruled out, in_memory_
// needs no check.
std::optional<std::string_view> StoredFields::find(std::string_view name) const {
  if (stored_ != nullptr) return stored_->field(name);
  const std::string* value = in_memory_->find(name);
  return value != nullptr ? std::optional<std::string_view>(*value) : std::nullopt;
}

uint64_t StoredFields::bytes() const {
  uint64_t bytes = 0;
  // Generic, so that one body sums both containers, whatever their types.
  const auto add = [&](const auto& fields) {
    for (const auto& [name, value] : fields) bytes += name.size() + value.size();
  };
  in_memory_ != nullptr ? add(*in_memory_) : add(stored_->fields);
  return bytes;
}

index::FieldMap StoredFields::copy() const {
  return in_memory_ != nullptr ? *in_memory_ : stored_->field_map();
}

// Members are initialised in declared order, tail_ before reader_, so get() sees the pointer just
// moved in. Moving a unit leaves the pointee where it is, which keeps reader_ valid under the
// defaulted moves.
QueryUnit::QueryUnit(std::shared_ptr<const index::JoinedSegment> tail)
    : tail_(std::move(tail)), reader_(tail_.get()) {}

QueryUnit::QueryUnit(std::unique_ptr<storage::SegmentReader> segment,
                     const storage::SegmentRecord& record)
    : segment_(std::move(segment)), record_(&record), reader_(segment_.get()) {}

// The moves and the destructor are defaulted here and not in the header, where SegmentReader is
// only declared: unique_ptr needs the whole type to delete it.
QueryUnit::QueryUnit(QueryUnit&&) noexcept = default;
QueryUnit& QueryUnit::operator=(QueryUnit&&) noexcept = default;
QueryUnit::~QueryUnit() = default;

std::optional<uint32_t> QueryUnit::docno_of_identity(const index::DocVersionId& identity) const {
  return is_tail() ? tail_->docno_of_identity(identity) : segment_->docno_of_identity(identity);
}

Result<std::optional<DocIdResult>> QueryUnit::doc_id(uint32_t docno) const {
  // visit_document accepts only docnos of the unit, so the end is checked before it.
  if (docno >= doc_count()) return std::nullopt;
  DocIdResult result;
  KORVEL_TRY_VOID(visit_document(docno, [&](const StoredFields& fields, auto) {
    // The fields are gone once the visitor returns, hence the copies.
    result = {.doc_id = std::string(fields.doc_id()), .fields = fields.copy()};
  }));
  return result;
}

Result<std::optional<std::string>> QueryUnit::stored_document(uint32_t docno,
                                                              storage::TextSource* texts) const {
  if (docno >= doc_count()) return std::nullopt;
  if (is_tail()) return tail_->document(docno).text;
  if (texts != nullptr && segment_->text_elided()) {
    auto text = texts->text(*segment_, docno);
    if (!text) return internal_failure("bucket-side doc text: " + text.error().message());
    return *std::move(text);
  }
  KORVEL_TRY(text, storage::to_index_result(segment_->document_text(docno)));
  return text;
}

Status QueryUnit::visit_document(uint32_t docno, DocumentVisitor visit) const {
  if (is_tail()) {
    const index::StoredDocument& document = tail_->document(docno);
    visit(StoredFields(document.fields), document.text);
    return {};
  }
  // Declared outside the call because the document view may point into it; it has to live until
  // the visit is over.
  std::string value;
  KORVEL_TRY(document, segment_->document_view(docno, value));
  // An elided text is passed as none, so that a visitor can tell it from a text that is empty.
  visit(StoredFields(document),
        segment_->text_elided() ? std::nullopt : std::optional(document.text));
  return {};
}

// After a failure the visitor may have seen some of the documents already. The callers here drop
// what they gathered and pass the error on.
Status QueryUnit::visit_fields(
    const Roaring& docnos,
    base::FunctionRef<void(uint32_t docno, const StoredFields&)> visit) const {
  if (is_tail()) {
    for (const uint32_t docno : docnos) visit(docno, StoredFields(tail_->document(docno).fields));
    return {};
  }
  KORVEL_TRY_VOID(
      segment_->visit_documents(docnos, [&](uint32_t docno, const storage::DocumentView& document) {
        visit(docno, StoredFields(document));
      }));
  return {};
}

Roaring QueryUnit::all_docnos() const {
  Roaring docnos;
  // The range is half-open: five documents give 0 to 4, and an empty unit gives the empty set.
  docnos.addRange(0, doc_count());
  return docnos;
}

Result<Roaring> QueryUnit::docnos_passing(const Roaring& docnos,
                                          base::FunctionRef<bool(const StoredFields&)> test) const {
  Roaring passing;
  KORVEL_TRY_VOID(visit_fields(docnos, [&](uint32_t docno, const StoredFields& fields) {
    if (test(fields)) passing.add(docno);
  }));
  return passing;
}

Result<IdLookup> QueryUnit::docnos_for_id(std::string_view id) const {
  IdLookup lookup;
  // No value means that there is no key map to ask, so every document is a candidate. An empty
  // list means that the key map rules the id out.
  std::optional<std::vector<uint32_t>> hashed_alike;
  if (!is_tail()) {
    KORVEL_TRY_ASSIGN(hashed_alike, segment_->lookup_primary_key(id));
  }
  if (hashed_alike && hashed_alike->empty()) return lookup;
  const Roaring candidates =
      hashed_alike ? Roaring(hashed_alike->size(), hashed_alike->data()) : all_docnos();
  // Different ids can share a hash, so each candidate's stored id is compared before it counts.
  KORVEL_TRY_VOID(visit_fields(candidates, [&](uint32_t docno, const StoredFields& fields) {
    if (fields.doc_id() == id) lookup.docnos.push_back(docno);
  }));
  // If candidates were read but none had the id, the path stays KeyMapMiss.
  if (!hashed_alike) {
    lookup.path = is_tail() ? IdLookup::Path::TailScan : IdLookup::Path::SegmentScan;
  } else if (!lookup.docnos.empty()) {
    lookup.path = IdLookup::Path::KeyMapHit;
  }
  return lookup;
}

Result<Roaring> QueryUnit::docnos_matching(
    std::span<const coordinator::FieldFilter> filters) const {
  KORVEL_TRY(indexed, indexed_docnos_matching(filters));
  if (indexed) return *std::move(indexed);
  return docnos_passing(all_docnos(), [&](const StoredFields& fields) {
    return std::ranges::all_of(filters, [&](const coordinator::FieldFilter& filter) {
      // A missing field gives no value, which never equals a filter's value, not even an empty
      // one. With no filters at all, every document passes.
      return fields.find(filter.field) == filter.value;
    });
  });
}

Result<std::optional<Roaring>> QueryUnit::indexed_docnos_matching(
    std::span<const coordinator::FieldFilter> filters) const {
  if (is_tail()) return std::nullopt;
  std::vector<storage::SegmentReader::FieldValue> values;
  std::vector<std::string_view> ids;  // which have no bitmaps: the key map finds them
  for (const auto& [field, value] : filters) {
    if (field != index::DOC_ID_FIELD) {
      values.emplace_back(field, value);
    } else if (value.empty()) {
      return std::nullopt;  // a look-up can't tell the empty id from none
    } else {
      ids.push_back(value);
    }
  }
  // Starting from all documents makes an empty filter list match everything, as the scan in
  // docnos_matching does.
  std::optional<Roaring> docnos = all_docnos();
  if (!values.empty()) {
    KORVEL_TRY_ASSIGN(docnos, segment_->field_bitmap(values));
  }
  // Each id narrows the set further. With "a" at 0 and 3 and "b" at 1, asking for both leaves
  // nothing.
  for (const std::string_view id : ids) {
    if (!docnos || docnos->isEmpty()) break;
    KORVEL_TRY(versions, docnos_for_id(id));
    *docnos &= Roaring(versions.docnos.size(), versions.docnos.data());
  }
  return docnos;
}

}  // namespace korvel::server
