/*
 * Turns the documents of a request into tail documents, or refuses the whole request at the first
 * one that breaks a limit. check_batch() drives it: the count and the ids come first, then for
 * each document its vector, its text and its fields. The only thing carried from one document to
 * the next is the vector dimension. Strings are moved out of the request, so each check of a
 * string comes before its move.
 */
#include "server/state/write_checks.h"

#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>

#include <fmt/core.h>

#include "base/limits.h"
#include "base/result.h"
#include "base/utf8.h"
#include "index/structure_index.h"
#include "storage/format/decode_limits.h"
#include "storage/format/structure_value.h"

namespace korvel::server {
namespace {

constexpr storage::DecodeLimits STORED_LIMITS;
// A shorter text can't have more structure than a segment holds.
constexpr size_t UNCOUNTED_TEXT_BYTES_MAX = 4 << 20;

// The bound itself is still allowed.
Status check_limit(base::LimitKind limit, uint64_t observed, uint64_t bound) {
  if (observed <= bound) return {};
  return invalid_request(base::LimitExceeded{limit, observed, bound}.message());
}

Status check_string(std::string_view what, std::string_view text) {
  if (text.size() > TailRecord::STRING_BYTES_MAX) {
    return invalid_request(fmt::format("{} of {} bytes is longer than the limit of {}", what,
                                       text.size(), TailRecord::STRING_BYTES_MAX));
  }
  if (!base::is_valid_utf8(text)) return invalid_request(fmt::format("{} is not UTF-8", what));
  return {};
}

// Length and UTF-8 come first, so the analyzer only ever gets a valid text of bounded size.
// Building the structure is the costly part and is left out up to 4194304 bytes, that size
// included.
Status check_text(std::string_view text) {
  KORVEL_TRY_VOID(check_string("a text", text));
  if (text.size() <= UNCOUNTED_TEXT_BYTES_MAX) return {};
  // The version that skips nothing has the most tokens, and so the most sentences.
  constexpr uint32_t PLAIN_ANALYZER = 2;
  const index::StructureList structure =
      index::structure::build(text, index::analyze::analyze(PLAIN_ANALYZER, text));
  KORVEL_TRY_VOID(check_limit(base::LimitKind::StructureInstances, structure.size(),
                              STORED_LIMITS.max_elements));
  const uint64_t bytes = storage::structure_bytes(structure);
  if (bytes <= STORED_LIMITS.max_value_bytes) return {};
  return invalid_request(
      fmt::format("the headings and sentences of a text take {} bytes; the limit is {}", bytes,
                  STORED_LIMITS.max_value_bytes));
}

// The first vector that passes sets the dimension for the rest of the request. With sizes 3, 0 and
// 4, the empty one is skipped and the last is refused as 3 vs 4.
Status check_vector(std::span<const float> vector, std::optional<uint32_t>& batch_dim) {
  if (vector.empty()) return {};
  if (batch_dim && vector.size() != *batch_dim) {
    return invalid_request(fmt::format("vector dimension mismatch in one request: {} vs {}",
                                       *batch_dim, vector.size()));
  }
  // Comes before the cast below, which narrows the size to 32 bits.
  KORVEL_TRY_VOID(check_limit(base::LimitKind::VectorDimensions, vector.size(),
                              STORED_LIMITS.max_vector_dimension));
  if (!std::ranges::all_of(vector, [](float component) { return std::isfinite(component); }))
    return invalid_request("vector has a component that is not finite");
  batch_dim = static_cast<uint32_t>(vector.size());
  return {};
}

// A field named like the id replaces it.
Result<index::FieldMap> fields_of(NewDocument& document) {
  auto& fields = document.fields;
  const auto name_of = &index::FieldMap::value_type::first;
  // The id becomes a field like any other, so the loop below checks its length and encoding too.
  // If the client sent a field of that name, document.doc_id is left unused.
  if (std::ranges::find(fields, index::DOC_ID_FIELD, name_of) == fields.end())
    fields.emplace_back(index::DOC_ID_FIELD, std::move(document.doc_id));
  // Counted after the id was added: FIELDS_MAX fields without one named like the id are one too
  // many.
  if (fields.size() > TailRecord::FIELDS_MAX) {
    return invalid_request(fmt::format("a document has {} fields, doc_id counted; the limit is {}",
                                       fields.size(), TailRecord::FIELDS_MAX));
  }
  // In order, or every field would shift those behind it.
  std::ranges::sort(fields, {}, name_of);
  index::FieldMap map;
  for (auto& [name, value] : fields) {
    if (name.contains('\0')) return invalid_request("a field name holds a zero byte");
    KORVEL_TRY_VOID(check_string("a field name", name));
    KORVEL_TRY_VOID(check_string("a field value", value));
    map.set(name, std::move(value));
  }
  return map;
}

}  // namespace

Status check_document_count(uint64_t count) {
  if (count <= TailRecord::DOCS_MAX) return {};
  return invalid_request(
      fmt::format("a write has {} documents; the limit is {}", count, TailRecord::DOCS_MAX));
}

// Consumes the documents; after a refusal none of them is handed back.
Result<CheckedBatch> check_batch(std::vector<NewDocument> documents) {
  KORVEL_TRY_VOID(check_document_count(documents.size()));
  // Looks at doc_id itself, so an empty one is refused even where a field would replace it.
  if (std::ranges::any_of(documents, &std::string::empty, &NewDocument::doc_id))
    return invalid_request("empty doc_id");
  CheckedBatch batch;
  batch.docs.reserve(documents.size());
  for (NewDocument& document : documents) {
    // batch.vector_dim is passed by reference and so remembers the dimension across documents.
    KORVEL_TRY_VOID(check_vector(document.vector, batch.vector_dim));
    KORVEL_TRY_VOID(check_text(document.text));
    TailDoc& doc = batch.docs.emplace_back();
    KORVEL_TRY_ASSIGN(doc.fields, fields_of(document));
    doc.text = std::move(document.text);
    doc.vector = std::move(document.vector);
  }
  return batch;
}

}  // namespace korvel::server
