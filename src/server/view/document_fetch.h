// Reads stored documents without a query: a namespace page by page in the order of their versions,
// or single ones by id or version.
//
// Functions without state; any thread may call them. They fail once the budget of their request is
// over; within() then says why.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/request_budget.h"
#include "index/stored_document.h"
#include "server/common/server_error.h"

namespace korvel::server {

class Units;
struct NamespaceView;

// What is wanted of a document beside its id and version.
struct DocumentParts {
  bool fields = true;
  bool text = true;
};

struct FetchedDocument {
  std::string doc_id;
  index::DocVersionId version;
  std::string text;
  index::FieldMap fields;
};

struct FetchedDocuments {
  std::vector<FetchedDocument> documents;  // those found by id, then those found by version
  std::vector<std::string> misses;         // in the same order
  uint64_t bytes = 0;                      // what both hold of the budget
};

struct ExportPage {
  static constexpr size_t DOCS_MAX = 512;
  // The document that reaches this is the page's last: a client that reads slowly has several pages
  // waiting for it.
  static constexpr uint64_t BYTES_MAX = uint64_t{2} << 20;

  std::vector<FetchedDocument> documents;
  std::string next_cursor;  // empty: this is the last page
  // The page lacks what segments hold that can't be read here. An export goes on to its last page,
  // and then ends with this error if any page had one.
  std::optional<ServerError> incomplete;
};

// An empty cursor asks for the first page. The budget isn't charged, because exports are few at a
// time.
Result<ExportPage> export_page(Units& units, const NamespaceView& view, std::string_view cursor,
                               DocumentParts parts, const base::RequestBudget& budget);

// Every version of each id, and one document for each version. The budget is charged for them.
// NamespaceUnserveable when a segment can't be read, for it might hold any of them.
Result<FetchedDocuments> get_documents(Units& units, const NamespaceView& view,
                                       std::span<const std::string> doc_ids,
                                       std::span<const index::DocVersionId> versions,
                                       DocumentParts parts, base::RequestBudget& budget);

}  // namespace korvel::server
