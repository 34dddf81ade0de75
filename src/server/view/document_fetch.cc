/*
 * Reads documents out of a view's sealed segments and its unsealed tail into one answer. An export
 * merges all of them by ascending version and resumes behind the version in its cursor, while a
 * lookup goes through the segments first and then the tail. Both pass through one collector, which
 * counts the bytes of the answer, charges them to a budget and refuses to go on once too much is
 * held. The merge and the binary searches rely on the tail being in ascending order of version.
 */
#include "server/view/document_fetch.h"

#include <algorithm>
#include <functional>
#include <queue>
#include <ranges>
#include <unordered_map>
#include <utility>

#include <fmt/core.h>

#include "base/bytes.h"
#include "base/result.h"
#include "server/common/engine_call.h"
#include "server/view/units.h"
#include "storage/read/segment_reader.h"

namespace korvel::server {
namespace {

using index::DocVersionId;

constexpr std::string_view CURSOR_MAGIC = "QXEXC2";
// No message of 2 GiB can be sent, and the document that passes this bound must still fit.
constexpr uint64_t COLLECTED_BYTES_MAX = (uint64_t{2} << 30) - (128 << 20);
// What it takes to look for one id, beside what is found.
constexpr uint64_t LOOKUP_BYTES = 128;

// The magic's 6 bytes and two big-endian words of 8 make 22 bytes. The cursor names a version and
// not a place, so it still holds after a seal or merge has moved the documents.
std::string encode_cursor(const DocVersionId& last_exported) {
  std::string cursor(CURSOR_MAGIC);
  base::put_be64(cursor, last_exported.region_id);
  base::put_be64(cursor, last_exported.log_position);
  return cursor;
}

// An empty cursor gives nullopt, which compares below every version, so the searches for what lies
// behind it skip nothing.
Result<std::optional<DocVersionId>> decode_cursor(std::string_view cursor) {
  if (cursor.empty()) return std::nullopt;
  if (cursor.size() != CURSOR_MAGIC.size() + 2 * sizeof(uint64_t) ||
      !cursor.starts_with(CURSOR_MAGIC)) {
    return invalid_request(
        "export cursor is not in this server's format (it may be from a previous version, whose "
        "cursors were positional and are not translatable) — restart the export from the "
        "beginning");
  }
  const char* words = cursor.data() + CURSOR_MAGIC.size();
  return DocVersionId{base::load_be64(words), base::load_be64(words + sizeof(uint64_t))};
}

using UnsealedById = std::unordered_map<std::string_view, std::vector<const TailDoc*>>;

// Has an entry for each of `doc_ids`.
UnsealedById find_unsealed(const Tail& tail, std::span<const std::string> doc_ids) {
  UnsealedById found;
  if (doc_ids.empty()) return found;
  // The keys are views of the caller's strings, which must outlive the map. An id given twice has
  // one entry, and an id without documents an empty one, so that a later at() finds each.
  for (const std::string& doc_id : doc_ids) found.try_emplace(doc_id);
  // One pass over the tail serves all the ids, however many there are.
  for (const Tail::Doc& doc : tail.docs()) {
    const auto wanted = found.find(StoredFields(doc->fields).doc_id());
    if (wanted != found.end()) wanted->second.push_back(doc.get());
  }
  return found;
}

// Reads the documents of one view into an answer. The tail is read as it is, for indexing it would
// cost more than all the rest, and again after every write or seal.
class DocumentCollector {
 public:
  // Keeps views of the open units and the tail, and references to the budget and the documents;
  // all must outlive the collector. Without a wish for text there is no text source.
  DocumentCollector(Units& units, const NamespaceView& view, const OpenUnits& open,
                    DocumentParts parts, base::RequestBudget& budget,
                    std::vector<FetchedDocument>& documents)
      : segments_(open.units),
        tail_(view.tail.docs()),
        texts_(parts.text ? units.bucket_text_source(view) : nullptr),
        parts_(parts),
        budget_(budget),
        documents_(documents) {}

  // Up to a page of those behind `last`, each version once. Ends early once the request is over.
  Status add_page(std::optional<DocVersionId> last, const base::RequestBudget& request);
  // Both return whether there was any.
  Result<bool> add_by_id(std::string_view doc_id, std::span<const TailDoc* const> unsealed);
  Result<bool> add_by_version(const DocVersionId& version);

  // Counts what comes into the answer next: at least what it takes in memory, and in a message.
  Status hold(uint64_t bytes);
  uint64_t held() const { return bytes_; }
  bool has_full_page() const {
    return documents_.size() >= ExportPage::DOCS_MAX || bytes_ >= ExportPage::BYTES_MAX;
  }

 private:
  Status add(const QueryUnit& segment, uint32_t docno);
  Status add(const TailDoc& doc);
  // Copies what is wanted.
  Status add(const DocVersionId& version, const StoredFields& fields, std::string_view text);

  const std::span<const QueryUnit> segments_;
  const std::span<const Tail::Doc> tail_;
  const std::shared_ptr<storage::TextSource> texts_;
  const DocumentParts parts_;
  base::RequestBudget& budget_;
  std::vector<FetchedDocument>& documents_;
  uint64_t bytes_ = 0;
};

const DocVersionId& version_of(const Tail::Doc& doc) { return doc->identity; }

// The documents of one segment by ascending version.
class VersionWalk {
 public:
  // Finds the first rank behind `after` by binary search; `after` itself need not be in this
  // segment. With versions {1, 2}, {1, 5}, {1, 9} and `after` {1, 5} the walk starts at rank 2;
  // with nullopt it starts at 0.
  VersionWalk(const QueryUnit& unit, const std::optional<DocVersionId>& after)
      : unit_(&unit), order_(unit.segment()->base().docnos_by_identity) {
    const auto ranks = std::views::iota(uint32_t{0}, unit.doc_count());
    const auto first = std::ranges::partition_point(
        ranks, [&](uint32_t rank) { return version_at(rank) <= after; });
    rank_ = static_cast<uint32_t>(first - ranks.begin());
  }

  bool done() const { return rank_ == unit_->doc_count(); }
  const QueryUnit& unit() const { return *unit_; }
  uint32_t docno() const { return docno_at(rank_); }
  DocVersionId version() const { return version_at(rank_); }
  void next() { ++rank_; }

  // Of equal versions, that of the earlier segment comes first.
  bool operator>(const VersionWalk& other) const {
    // The units lie in one array, so their addresses compare in the order of the segments.
    return std::pair(version(), unit_) > std::pair(other.version(), other.unit_);
  }

 private:
  // A rank is a place in version order. If docnos 0 and 1 have versions {1, 7} and {1, 3}, the
  // order is [1, 0] and rank 0 gives docno 1.
  uint32_t docno_at(uint32_t rank) const { return order_.empty() ? rank : order_[rank]; }
  DocVersionId version_at(uint32_t rank) const { return *unit_->reader().identity(docno_at(rank)); }

  const QueryUnit* unit_;
  std::span<const uint32_t> order_;  // empty where versions ascend with the docno
  uint32_t rank_ = 0;
};

Status DocumentCollector::add_page(std::optional<DocVersionId> last,
                                   const base::RequestBudget& request) {
  // With std::greater the walk with the lowest version is on top. Only walks that aren't done go
  // in, since a finished one has no version to compare.
  std::priority_queue<VersionWalk, std::vector<VersionWalk>, std::greater<>> walks;
  for (const QueryUnit& segment : segments_)
    if (const VersionWalk walk(segment, last); !walk.done()) walks.push(walk);
  auto unsealed = std::ranges::partition_point(
      tail_, [&](const Tail::Doc& doc) { return version_of(doc) <= last; });

  while (!has_full_page() && (!walks.empty() || unsealed != tail_.end())) {
    // Asked before each document, so a long page stops soon after its request is over. The caller
    // then gets an error, not a short page.
    if (request.is_over()) return request_over();
    // On equal versions the segment goes first, because the comparison is strict. The tail's copy
    // comes up next and is skipped as equal to `last`.
    if (walks.empty() ||
        (unsealed != tail_.end() && version_of(*unsealed) < walks.top().version())) {
      if (version_of(*unsealed) != last) KORVEL_TRY_VOID(add(**unsealed));
      last = version_of(*unsealed++);
      continue;
    }
    // The top of a queue can't be changed in place, so the walk is copied out, advanced and pushed
    // again under its new version.
    VersionWalk walk = walks.top();
    walks.pop();
    // Equal versions come up one after another, so comparing with the last one is enough to drop
    // repeats. `last` must be set before the walk moves on.
    if (walk.version() != last) KORVEL_TRY_VOID(add(walk.unit(), walk.docno()));
    last = walk.version();
    walk.next();
    if (!walk.done()) walks.push(walk);
  }
  return {};
}

Result<bool> DocumentCollector::add_by_id(std::string_view doc_id,
                                          std::span<const TailDoc* const> unsealed) {
  const size_t before = documents_.size();
  for (const QueryUnit& segment : segments_) {
    KORVEL_TRY(lookup, segment.docnos_for_id(doc_id));
    for (const uint32_t docno : lookup.docnos) KORVEL_TRY_VOID(add(segment, docno));
  }
  for (const TailDoc* doc : unsealed) KORVEL_TRY_VOID(add(*doc));
  return documents_.size() > before;
}

Result<bool> DocumentCollector::add_by_version(const DocVersionId& version) {
  // The first unit that has the version answers for it, so a version held by several segments is
  // added once.
  for (const QueryUnit& segment : segments_) {
    if (const auto docno = segment.docno_of_identity(version)) {
      KORVEL_TRY_VOID(add(segment, *docno));
      return true;
    }
  }
  // The search gives the first version not below the one sought, which may be a higher one; hence
  // the test for equality.
  const auto unsealed = std::ranges::lower_bound(tail_, version, {}, version_of);
  if (unsealed == tail_.end() || version_of(*unsealed) != version) return false;
  KORVEL_TRY_VOID(add(**unsealed));
  return true;
}

Status DocumentCollector::add(const QueryUnit& segment, uint32_t docno) {
  // The visitor can't return a status, so the inner one is carried out through this variable and
  // tested after that of the visit.
  Status added;
  KORVEL_TRY_VOID(segment.visit_document(
      docno, [&](const StoredFields& fields, std::optional<std::string_view> text) {
        added = add(*segment.reader().identity(docno), fields, text.value_or(""));
      }));
  KORVEL_TRY_VOID(added);
  // Where the segment leaves texts out, the text is fetched once the document has been added, and
  // put into that last entry. Its size is counted separately, after the fetch.
  if (!parts_.text || !segment.segment()->text_elided()) return {};
  KORVEL_TRY(text, segment.stored_document(docno, texts_.get()));
  documents_.back().text = std::move(text).value_or("");
  return hold(documents_.back().text.size());
}

Status DocumentCollector::add(const TailDoc& doc) {
  return add(doc.identity, StoredFields(doc.fields), doc.text);
}

Status DocumentCollector::add(const DocVersionId& version, const StoredFields& fields,
                              std::string_view text) {
  // Counted before anything is copied, so a document that the budget refuses never enters the
  // answer.
  KORVEL_TRY_VOID(hold(sizeof(FetchedDocument) + fields.doc_id().size() +
                       (parts_.fields ? fields.bytes() : 0) + (parts_.text ? text.size() : 0)));
  FetchedDocument& document = documents_.emplace_back();
  document.version = version;
  document.doc_id = fields.doc_id();
  if (parts_.text) document.text = text;
  if (parts_.fields) document.fields = fields.copy();
  // The entries' own size is added once the copy shows how many there are; without a wish for
  // fields this adds 0.
  return hold(document.fields.size() * sizeof(index::FieldMap::value_type));
}

// A short request can name one long document any number of times.
Status DocumentCollector::hold(uint64_t bytes) {
  // Tests what was held before, not the new sum: with 1919 MiB held, 10 more pass the bound of
  // 1920 MiB, and the next call is refused even if it brings 0 bytes.
  if (bytes_ > COLLECTED_BYTES_MAX)
    return invalid_request("the answer would be too large: ask for fewer documents in one call");
  bytes_ += bytes;
  if (!budget_.charge(bytes)) return request_over();
  return {};
}

}  // namespace

Result<ExportPage> export_page(Units& units, const NamespaceView& view, std::string_view cursor,
                               DocumentParts parts, const base::RequestBudget& budget) {
  KORVEL_TRY(last, decode_cursor(cursor));
  KORVEL_TRY(open,
             units.open_hydrated_segments(view, budget, std::nullopt, Units::Place::NotNeeded));
  ExportPage page;
  // The collector gets an unlimited budget, so it only counts bytes to tell when the page is full.
  // The request's own budget is merely asked whether it is over.
  DocumentCollector collector(units, view, open, parts, base::RequestBudget::unlimited(),
                              page.documents);
  KORVEL_TRY_VOID(collector.add_page(last, budget));
  // A full page has at least one document to take the cursor from. If nothing lies behind it, the
  // next call returns an empty page without a cursor, which ends the export.
  if (collector.has_full_page()) page.next_cursor = encode_cursor(page.documents.back().version);
  if (const Status whole = check_none_dropped(view, open); !whole) page.incomplete = whole.error();
  return page;
}

Result<FetchedDocuments> get_documents(Units& units, const NamespaceView& view,
                                       std::span<const std::string> doc_ids,
                                       std::span<const DocVersionId> versions, DocumentParts parts,
                                       base::RequestBudget& budget) {
  KORVEL_TRY(open, units.open_hydrated_segments(view, budget));
  // A lookup fails here, unlike an export: an id reported as missing might be in the segment that
  // was dropped.
  KORVEL_TRY_VOID(check_none_dropped(view, open));
  FetchedDocuments fetched;
  DocumentCollector collector(units, view, open, parts, budget, fetched.documents);
  // Misses count toward the answer like documents, since a request may name many ids that don't
  // exist.
  const auto miss = [&](std::string asked_for) {
    fetched.misses.push_back(std::move(asked_for));
    return collector.hold(sizeof(std::string) + fetched.misses.back().size());
  };
  // Charged before the map is built, by the number of ids: 1000 of them take 128000 bytes. This
  // goes to the budget alone and isn't part of the bytes reported below.
  if (!budget.charge(doc_ids.size() * LOOKUP_BYTES)) return request_over();
  const UnsealedById unsealed = find_unsealed(view.tail, doc_ids);
  // An id named twice is answered twice, and both times from the same entry of the map.
  for (const std::string& doc_id : doc_ids) {
    KORVEL_TRY(found, collector.add_by_id(doc_id, unsealed.at(doc_id)));
    if (!found) KORVEL_TRY_VOID(miss(doc_id));
  }
  for (const DocVersionId& version : versions) {
    KORVEL_TRY(found, collector.add_by_version(version));
    if (!found) {
      KORVEL_TRY_VOID(
          miss(fmt::format("epoch={} position={}", version.region_id, version.log_position)));
    }
  }
  fetched.bytes = collector.held();
  return fetched;
}

}  // namespace korvel::server
