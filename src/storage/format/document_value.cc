/*
 * Reads and writes the value of one document. decode_document_view() does the parsing and leaves
 * the strings in the value; decode_document() copies them out of that view, so its result stands
 * alone. put_document() must write the fields in the order in which the view reads them.
 */
#include "storage/format/document_value.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/utf8.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"

namespace korvel::storage {
namespace {

// From this format version on a document says when it was written.
constexpr uint32_t FIRST_VERSION_WITH_HLC = 2;

// Two empty strings still take a length of 4 bytes each, so 80 bytes hold at most 10 fields.
constexpr uint64_t FIELD_BYTES_MIN = 8;

Status read_hlc(ValueReader& reader, std::optional<index::HlcTimestamp>& hlc) {
  uint8_t presence = 0;
  if (!reader.read_u8(presence)) return reader.truncated();
  if (presence == 0) return {};
  if (presence != 1) return reader.malformed("unknown HLC presence byte");
  hlc.emplace();
  if (!reader.read_be64(hlc->wall_ms) || !reader.read_be32(hlc->logical)) return reader.truncated();
  return {};
}

}  // namespace

std::optional<std::string_view> DocumentView::field(std::string_view name) const {
  // From the back, so that of a name stored first with 1 and then with 2 the answer is 2.
  for (auto at = fields.rbegin(); at != fields.rend(); ++at) {
    if (at->first == name) return at->second;
  }
  return std::nullopt;
}

index::FieldMap DocumentView::field_map() const {
  using Field = std::pair<std::string_view, std::string_view>;
  if (!std::ranges::is_sorted(fields, {}, &Field::first)) {
    // A bundle from outside may have any order, and a map is filled quickly in its own only.
    DocumentView ordered;
    ordered.fields = fields;
    // Stable, so that repeated names keep their stored order and the last is still set last. The
    // sorted copy passes the check above, so the call nests only once.
    std::ranges::stable_sort(ordered.fields, {}, &Field::first);
    return ordered.field_map();
  }
  index::FieldMap map;
  for (const auto& [name, value] : fields) map.set(name, std::string(value));
  return map;
}

Result<DocumentView> decode_document_view(std::string_view value, uint32_t format_version,
                                          const DecodeLimits& limits) {
  ValueReader reader(value, "d_doc");
  DocumentView document;
  if (!reader.read_be64(document.identity.region_id) ||
      !reader.read_be64(document.identity.log_position) || !reader.read_be32(document.length)) {
    return reader.truncated();
  }
  KORVEL_TRY(text, reader.read_string());
  document.text = text;

  KORVEL_TRY(field_count, reader.read_count("fields", limits.max_elements, FIELD_BYTES_MIN));
  document.fields.reserve(field_count);
  for (uint32_t i = 0; i < field_count; ++i) {
    KORVEL_TRY(name, reader.read_string());
    KORVEL_TRY(field_value, reader.read_string());
    document.fields.emplace_back(name, field_value);
  }

  // A value of version 1 ends behind its fields; looking for the presence byte there would report
  // it as truncated.
  if (format_version >= FIRST_VERSION_WITH_HLC) KORVEL_TRY_VOID(read_hlc(reader, document.hlc));
  KORVEL_TRY_VOID(reader.finish());
  return document;
}

Result<index::StoredDocument> decode_document(std::string_view value, uint32_t format_version,
                                              const DecodeLimits& limits) {
  KORVEL_TRY(view, decode_document_view(value, format_version, limits));
  return index::StoredDocument{.hlc = view.hlc,
                               .text = std::string(view.text),
                               .identity = view.identity,
                               .fields = view.field_map(),
                               .length = view.length};
}

void put_document(std::string& out, const index::StoredDocument& document) {
  base::put_be64(out, document.identity.region_id);
  base::put_be64(out, document.identity.log_position);
  base::put_be32(out, document.length);
  put_string(out, document.text);
  base::put_be32(out, static_cast<uint32_t>(document.fields.size()));
  for (const auto& [name, value] : document.fields) {
    put_string(out, name);
    put_string(out, value);
  }
  // The presence byte is written even without a timestamp, so the value can be read only with a
  // format version of 2 or later.
  base::put_u8(out, document.hlc ? 1 : 0);
  if (document.hlc) {
    base::put_be64(out, document.hlc->wall_ms);
    base::put_be32(out, document.hlc->logical);
  }
}

void put_document_without_text(std::string& out, std::string_view value,
                               const DocumentView& document) {
  // Works only if the text still points into `value` itself, not into a copy. The text begins at
  // 16 + 4 + 4 = 24, so the first 20 bytes are kept, an empty string is written, and for a text of
  // 5 bytes copying resumes at 29. The document's length field keeps its old number.
  const auto text_at = static_cast<size_t>(document.text.data() - value.data());
  out.append(value.substr(0, text_at - sizeof(uint32_t)));
  put_string(out, {});
  out.append(value.substr(text_at + document.text.size()));
}

}  // namespace korvel::storage
