/*
 * Answers queries and whole-segment scans over one stored segment. A reader holds a slot pin and
 * the shared base, which supplies counts, identities and filters, while documents, structures and
 * bitmaps are read from the store on demand. Look-ups of single documents check the docno against
 * the count first. Scans check that keys and docnos agree with the summary, and report a mismatch
 * as corruption. Text that was elided comes from the text source, if the reader was given one.
 */
#include "storage/read/segment_reader.h"

#include <algorithm>
#include <ranges>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/database/range_scan.h"
#include "storage/format/primary_key_map.h"
#include "storage/format/structure_value.h"
#include "storage/lanes/field_bitmaps.h"
#include "storage/read/docno_scan.h"

namespace korvel::storage {
namespace {

// What segments of the first format were indexed with.
constexpr uint32_t FIRST_FORMAT_ANALYZER = 4;

}  // namespace

// The pin is taken before the base is looked up and then moves into the reader, so the slot stays
// pinned for as long as the reader keeps it.
Result<std::unique_ptr<SegmentReader>> SegmentReader::open(StorageDb& db, const SegmentRef& segment,
                                                           std::shared_ptr<TextSource> texts) {
  KORVEL_TRY(pin, SlotPin::acquire(db.slots(), segment));
  KORVEL_TRY(base, SegmentBase::open(db, segment));
  return std::unique_ptr<SegmentReader>(
      new SegmentReader(db, std::move(pin), std::move(base), std::move(texts)));
}

// The terms are held by a bare pointer, which stays good because the base owns them and the reader
// owns a share of the base.
SegmentReader::SegmentReader(StorageDb& db, SlotPin pin, std::shared_ptr<const SegmentBase> base,
                             std::shared_ptr<TextSource> texts)
    : db_(db),
      pin_(std::move(pin)),
      base_(std::move(base)),
      terms_(base_->terms.get()),
      texts_(std::move(texts)) {}

Status SegmentReader::read_document(uint32_t docno, std::string& value) const {
  KORVEL_TRY_VOID(db_.engine().get(db_.cf().d_doc, keys::document_key(key_prefix(), docno), value));
  return {};
}

// A docno past the end gives an empty optional, not an error. Where the text was elided, failure
// to get it fails the whole call.
Result<std::optional<index::StoredDocument>> SegmentReader::document(uint32_t docno) const {
  if (docno >= doc_count()) return std::nullopt;
  std::string value;
  KORVEL_TRY_VOID(read_document(docno, value));
  KORVEL_TRY(document, decode_document(value, base_->summary.format_version));
  if (text_elided()) {
    KORVEL_TRY(text, elided_text(docno));
    document.text = std::move(text);
  }
  return document;
}

// Needs no text, so it works without a text source even when the text was elided.
Result<std::optional<index::FieldMap>> SegmentReader::document_fields(uint32_t docno) const {
  if (docno >= doc_count()) return std::nullopt;
  std::string value;
  KORVEL_TRY(document, document_view(docno, value));
  return document.field_map();
}

Result<std::optional<std::string>> SegmentReader::document_text(uint32_t docno) const {
  if (docno >= doc_count()) return std::nullopt;
  // Asked before the document is read, which spares that read when the text is not in it.
  if (text_elided()) return elided_text(docno);
  std::string value;
  KORVEL_TRY(document, document_view(docno, value));
  return std::string(document.text);
}

// The caller supplies the buffer and must keep it unchanged while it uses the view.
Result<DocumentView> SegmentReader::document_view(uint32_t docno, std::string& value) const {
  KORVEL_TRY_VOID(read_document(docno, value));
  return decode_document_view(value, base_->summary.format_version);
}

// Visits the wanted documents in one forward pass over a snapshot. The view passed to the callback
// is decoded from the scan's current entry, so it should not be kept after the callback returns.
Status SegmentReader::visit_documents(
    const Roaring& docnos, base::FunctionRef<void(uint32_t, const DocumentView&)> visit) const {
  if (docnos.isEmpty()) return {};
  peladb::Txn txn = db_.engine().begin_txn(peladb::IsolationLevel::Snapshot);
  // The start key names docno 0 and also sets the length that the scan expects of every key; the
  // docno sits right behind the segment prefix.
  DocnoScan scan(txn, db_.cf().d_doc,
                 {keys::document_key(key_prefix(), 0), keys::segment_range(segment()).end},
                 key_prefix().bytes().size());
  // A Roaring bitmap iterates in ascending order, which is what advancing the scan requires.
  for (const uint32_t docno : docnos) {
    scan.advance(docno);
    // A scan that is no longer valid has either failed or reached its end. A failure is returned
    // as such here; a plain end falls through to the corruption report.
    if (!scan.valid()) KORVEL_TRY_VOID(check_scan_complete(scan.status()));
    // The scan stops at the first docno at or after the wanted one, so a missing document 7 shows
    // up as 8. The key length is tested before the docno is loaded from it.
    if (!scan.valid() || !scan.key_is_whole() || scan.docno() != docno) {
      return corrupt(BaseLane::Documents, "stored documents are not a dense ascending docno range");
    }
    KORVEL_TRY(document, decode_document_view(scan.value(), base_->summary.format_version));
    visit(docno, document);
  }
  return {};
}

// Without a text source the caller gets an error that names the segment and docno, never an empty
// text.
Result<std::string> SegmentReader::elided_text(uint32_t docno) const {
  if (texts_ != nullptr) return texts_->text(*this, docno);
  return std::unexpected<StorageError>(
      StorageError::TextElided{.segment = segment().to_path_string(), .docno = docno});
}

Result<std::vector<index::StructureSpan>> SegmentReader::labelled_sections(uint32_t docno) const {
  if (docno >= doc_count()) return {};
  std::string value;
  KORVEL_TRY_VOID(
      db_.engine().get(db_.cf().s_struct, keys::structure_key(key_prefix(), docno), value));
  // Changes the raw value in place, so it has to run before the decoding.
  cut_last_sentences(value);
  return decode_structures(value);
}

// Binary search over docnos, compared by the identity behind each one. If the segment is sorted
// the docnos themselves are the order; if not, the separate list is. Of equal identities the
// lowest docno is found, as that list was sorted stably.
std::optional<uint32_t> SegmentReader::docno_of_identity(
    const index::DocVersionId& identity) const {
  const PackedIdentities& identities = base_->identities;
  const auto find_in = [&](const auto& docnos) -> std::optional<uint32_t> {
    const auto found = std::ranges::lower_bound(docnos, identity, {},
                                                [&](uint32_t docno) { return identities[docno]; });
    if (found == docnos.end() || identities[*found] != identity) return std::nullopt;
    return *found;
  };
  return base_->identities_sorted ? find_in(std::views::iota(0u, doc_count()))
                                  : find_in(base_->docnos_by_identity);
}

// An empty optional means that the segment has no key filter and cannot answer; an empty vector
// means that no document has the key. The match goes by hash alone, so a document whose key merely
// shares the hash can be among the results.
Result<std::optional<std::vector<uint32_t>>> SegmentReader::lookup_primary_key(
    std::string_view key) const {
  if (!base_->key_filter) return std::nullopt;
  const PrimaryKeyFilter& filter = *base_->key_filter;
  const uint64_t hash = primary_key_hash(key);
  // A negative answer of the filter is final and saves the read of the bucket.
  if (!filter.may_contain(hash)) return std::vector<uint32_t>();
  KORVEL_TRY(bucket,
             db_.read(db_.cf().s_pass, keys::pk_bucket_key(key_prefix(), filter.bucket_of(hash))));
  if (!bucket) return std::vector<uint32_t>();
  KORVEL_TRY(entries, decode_primary_key_bucket(*bucket));
  std::vector<uint32_t> docnos = docnos_of_key(entries, hash);
  if (!docnos.empty() && docnos.back() >= doc_count()) {
    return corrupt_segment(segment(), "s_pass", "primary-key docno beyond the document count");
  }
  return docnos;
}

// Intersects the bitmaps of all given pairs. An empty optional means that the segment has no
// bitmaps, which callers must keep apart from an empty set. A pair without a bitmap matches no
// document, so it empties the whole result.
Result<std::optional<Roaring>> SegmentReader::field_bitmap(
    std::span<const FieldValue> values) const {
  if (!base_->has_field_bitmaps) return std::nullopt;
  std::optional<Roaring> documents;
  for (const auto& [field, value] : values) {
    KORVEL_TRY(bitmap, read_field_bitmap(db_, segment(), field, value));
    if (!bitmap) return Roaring();
    // Checking the maximum covers the whole bitmap: with 10 documents, 9 is the highest docno
    // allowed.
    if (!bitmap->isEmpty() && bitmap->maximum() >= doc_count()) {
      return corrupt(BaseLane::FieldBitmaps, "bitmap docno beyond the document count");
    }
    if (documents) {
      *documents &= *bitmap;
    } else {
      documents = std::move(bitmap);
    }
    // Further pairs can only remove documents, so an empty set is already the answer.
    if (documents->isEmpty()) break;
  }
  // With no pairs at all the result is the empty set, not all documents.
  return documents ? std::move(documents) : Roaring();
}

std::unexpected<StorageError> SegmentReader::corrupt(BaseLane lane,
                                                     std::string_view invariant) const {
  return corrupt_segment(segment(), to_string(lane), invariant);
}

// Tests the length first, because the load reads four bytes behind the prefix. A longer key is
// accepted.
Result<uint32_t> SegmentReader::docno_of_key(BaseLane lane, std::string_view key) const {
  const size_t docno_at = key_prefix().bytes().size();
  if (key.size() < docno_at + sizeof(uint32_t)) {
    return corrupt(lane, "a key is shorter than its docno field");
  }
  return base::load_be32(key.data() + docno_at);
}

// Returns the documents as stored, indexed by docno; elided text is not fetched here.
Result<std::vector<index::StoredDocument>> SegmentReader::scan_documents() const {
  std::vector<index::StoredDocument> documents;
  documents.reserve(doc_count());
  peladb::DbIterator scan =
      scan_range(db_, db_.cf().d_doc, keys::segment_range(segment()), peladb::CacheUse::Bypass);
  for (; scan.valid(); scan.next()) {
    KORVEL_TRY(docno, docno_of_key(BaseLane::Documents, scan.key()));
    // The number read so far is the docno that must come next. Docnos 0, 1, 3 fail at the third
    // entry, where 2 is expected.
    if (docno != documents.size()) {
      return corrupt(BaseLane::Documents, "stored documents are not a dense ascending docno range");
    }
    KORVEL_TRY(document, decode_document(scan.value(), base_->summary.format_version));
    documents.push_back(std::move(document));
  }
  // The loop also ends when the scan fails, so this has to come before the count is judged; a read
  // error would otherwise pass for missing documents.
  KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  // Catches documents missing at the end, which leave no gap for the loop to notice.
  if (documents.size() != doc_count()) {
    return corrupt(BaseLane::Documents,
                   "the stored documents do not match the summary's document count");
  }
  return documents;
}

// Adds up names and values of each document, so a name used by 100 documents counts 100 times.
Result<uint64_t> SegmentReader::field_bytes() const {
  uint64_t bytes = 0;
  peladb::DbIterator scan =
      scan_range(db_, db_.cf().d_doc, keys::segment_range(segment()), peladb::CacheUse::Bypass);
  for (; scan.valid(); scan.next()) {
    KORVEL_TRY(document, decode_document_view(scan.value(), base_->summary.format_version));
    for (const auto& [name, value] : document.fields) bytes += name.size() + value.size();
  }
  KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  return bytes;
}

// Starts with an empty list for every document, so those without a structure entry keep one. Spans
// are appended, which lets several entries share a docno.
Result<std::vector<std::vector<index::StructureSpan>>> SegmentReader::scan_structures() const {
  std::vector<std::vector<index::StructureSpan>> documents(doc_count());
  peladb::DbIterator scan =
      scan_range(db_, db_.cf().s_struct, keys::segment_range(segment()), peladb::CacheUse::Bypass);
  for (; scan.valid(); scan.next()) {
    KORVEL_TRY(docno, docno_of_key(BaseLane::Structures, scan.key()));
    if (docno >= documents.size()) {
      return corrupt(BaseLane::Structures,
                     "a structure block names a docno past the document count");
    }
    KORVEL_TRY(spans, decode_structures(scan.value()));
    std::ranges::move(spans, std::back_inserter(documents[docno]));
  }
  KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  return documents;
}

// Builds the index anew from the stored text and fields. Identities come from the base, while
// times and vectors are left empty, so the result does not carry them. The analyzer is always that
// of the first format, whatever the segment's summary says.
Result<index::IndexSegment> SegmentReader::rebuild_index_segment() const {
  KORVEL_TRY(stored, scan_documents());
  std::vector<index::IndexDocument> documents;
  documents.reserve(stored.size());
  for (uint32_t docno = 0; docno < stored.size(); ++docno) {
    documents.push_back({.hlc = {},
                         .text = std::move(stored[docno].text),
                         .vector = {},
                         .identity = base_->identities[docno],
                         .fields = std::move(stored[docno].fields)});
  }
  return index::SegmentBuilder::build(std::move(documents), FIRST_FORMAT_ANALYZER);
}

}  // namespace korvel::storage
