#include "server/view/document_fetch.h"

#include <algorithm>
#include <queue>
#include <ranges>
#include <utility>

#include <fmt/core.h>

#include "base/bytes.h"
#include "base/result.h"
#include "server/view/units.h"
#include "storage/read/segment_reader.h"

namespace korvel::server {
namespace {

using index::DocVersionId;

constexpr std::string_view CURSOR_MAGIC = "QXEXC2";

std::string encode_cursor(const DocVersionId& last_exported) {
  std::string cursor(CURSOR_MAGIC);
  base::put_be64(cursor, last_exported.region_id);
  base::put_be64(cursor, last_exported.log_position);
  return cursor;
}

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

// The documents of one unit by ascending version.
class VersionWalk {
 public:
  VersionWalk(const QueryUnit& unit, const std::optional<DocVersionId>& after) : unit_(&unit) {
    if (!unit.is_tail()) order_ = unit.segment()->base().docnos_by_identity;
    if (!after) return;
    const auto ranks = std::views::iota(uint32_t{0}, unit.doc_count());
    const auto first = std::ranges::partition_point(
        ranks, [&](uint32_t rank) { return version_at(rank) <= *after; });
    rank_ = static_cast<uint32_t>(first - ranks.begin());
  }

  bool done() const { return rank_ == unit_->doc_count(); }
  const QueryUnit& unit() const { return *unit_; }
  uint32_t docno() const { return docno_at(rank_); }
  DocVersionId version() const { return version_at(rank_); }
  void next() { ++rank_; }

 private:
  uint32_t docno_at(uint32_t rank) const { return order_.empty() ? rank : order_[rank]; }
  DocVersionId version_at(uint32_t rank) const { return *unit_->reader().identity(docno_at(rank)); }

  const QueryUnit* unit_;
  std::span<const uint32_t> order_;  // empty where versions ascend with the docno
  uint32_t rank_ = 0;
};

// Appends documents to an answer.
class DocumentCollector {
 public:
  DocumentCollector(Units& units, const NamespaceView& view, DocumentParts parts,
                    std::vector<FetchedDocument>& documents)
      : texts_(parts.text ? units.bucket_text_source(view) : nullptr),
        parts_(parts),
        documents_(documents) {}

  Status add(const QueryUnit& unit, uint32_t docno) {
    FetchedDocument& document = documents_.emplace_back();
    document.version = *unit.reader().identity(docno);
    bool text_elided = false;
    KORVEL_TRY_VOID(unit.visit_document(
        docno, [&](const StoredFields& fields, std::optional<std::string_view> text) {
          document.doc_id = fields.doc_id();
          if (parts_.fields) document.fields = fields.copy();
          if (parts_.text && text) document.text = *text;
          text_elided = !text;
        }));
    if (parts_.text && text_elided) {
      KORVEL_TRY(text, unit.stored_document(docno, texts_.get()));
      document.text = std::move(text).value_or("");
    }
    return {};
  }

  // Both return whether there was any.
  Result<bool> add_by_id(std::span<const QueryUnit> units, std::string_view doc_id) {
    const size_t before = documents_.size();
    for (const QueryUnit& unit : units) {
      KORVEL_TRY(lookup, unit.docnos_for_id(doc_id));
      for (const uint32_t docno : lookup.docnos) KORVEL_TRY_VOID(add(unit, docno));
    }
    return documents_.size() > before;
  }

  Result<bool> add_by_version(std::span<const QueryUnit> units, const DocVersionId& version) {
    for (const QueryUnit& unit : units) {
      if (const auto docno = unit.docno_of_identity(version)) {
        KORVEL_TRY_VOID(add(unit, *docno));
        return true;
      }
    }
    return false;
  }

 private:
  const std::shared_ptr<storage::TextSource> texts_;
  const DocumentParts parts_;
  std::vector<FetchedDocument>& documents_;
};

// Of equal versions, that of the earlier unit comes first.
bool comes_later(const VersionWalk& a, const VersionWalk& b) {
  return std::pair(a.version(), &a.unit()) > std::pair(b.version(), &b.unit());
}

}  // namespace

Result<ExportPage> export_page(Units& units, const NamespaceView& view, std::string_view cursor,
                               DocumentParts parts) {
  KORVEL_TRY(last, decode_cursor(cursor));
  KORVEL_TRY(open, units.open_hydrated_units(view));
  std::priority_queue<VersionWalk, std::vector<VersionWalk>, decltype(&comes_later)> walks(
      &comes_later);
  for (const QueryUnit& unit : open.units)
    if (const VersionWalk walk(unit, last); !walk.done()) walks.push(walk);

  ExportPage page;
  DocumentCollector collector(units, view, parts, page.documents);
  while (!walks.empty() && page.documents.size() < ExportPage::DOCS_MAX) {
    VersionWalk walk = walks.top();
    walks.pop();
    if (walk.version() != last) KORVEL_TRY_VOID(collector.add(walk.unit(), walk.docno()));
    last = walk.version();
    walk.next();
    if (!walk.done()) walks.push(walk);
  }
  if (page.documents.size() == ExportPage::DOCS_MAX) page.next_cursor = encode_cursor(*last);
  if (const Status whole = check_none_dropped(view, open); !whole) page.incomplete = whole.error();
  return page;
}

Result<FetchedDocuments> get_documents(Units& units, const NamespaceView& view,
                                       std::span<const std::string> doc_ids,
                                       std::span<const DocVersionId> versions,
                                       DocumentParts parts) {
  KORVEL_TRY(open, units.open_hydrated_units(view));
  KORVEL_TRY_VOID(check_none_dropped(view, open));
  FetchedDocuments fetched;
  DocumentCollector collector(units, view, parts, fetched.documents);
  for (const std::string& doc_id : doc_ids) {
    KORVEL_TRY(found, collector.add_by_id(open.units, doc_id));
    if (!found) fetched.misses.push_back(doc_id);
  }
  for (const DocVersionId& version : versions) {
    KORVEL_TRY(found, collector.add_by_version(open.units, version));
    if (!found) {
      fetched.misses.push_back(
          fmt::format("epoch={} position={}", version.region_id, version.log_position));
    }
  }
  return fetched;
}

}  // namespace korvel::server
