// The documents of a segment as d_doc stores them, one value a document.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "index/hybrid_clock.h"
#include "index/stored_document.h"
#include "storage/format/decode_limits.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

// A stored document without copies of its strings, which point into the value it was read from.
struct DocumentView {
  index::DocVersionId identity;
  uint32_t length = 0;
  std::string_view text;
  // As stored; damaged values may repeat a name, and the last one counts.
  std::vector<std::pair<std::string_view, std::string_view>> fields;
  std::optional<index::HlcTimestamp> hlc;

  std::optional<std::string_view> field(std::string_view name) const;
  index::FieldMap field_map() const;
};

// `format_version` is that of the segment's summary.
Result<DocumentView> decode_document_view(std::string_view value, uint32_t format_version,
                                          const DecodeLimits& limits = {});
Result<index::StoredDocument> decode_document(std::string_view value, uint32_t format_version,
                                              const DecodeLimits& limits = {});

// Appends the document's value in the newest format.
void put_document(std::string& out, const index::StoredDocument& document);
// Appends `value`, which `document` was decoded from, with an empty text. It keeps its format.
void put_document_without_text(std::string& out, std::string_view value,
                               const DocumentView& document);

}  // namespace korvel::storage
