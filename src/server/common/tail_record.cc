/*
 * Writes a batch of documents as one flat run of little-endian bytes and reads it back. The layout
 * is a version byte, the namespace, a document count and then the documents, with a 32-bit length
 * or count before whatever varies in size. Both readers go through for_each_doc(), which checks
 * each document and hands it to a callback as views into the input; one copies it, the other just
 * counts. Sizing, writing and reading spell out the layout separately, so they have to change
 * together.
 */
#include "server/common/tail_record.h"

#include <algorithm>
#include <bit>
#include <utility>

#include <fmt/core.h>

#include "base/bytes.h"
#include "base/function_ref.h"
#include "base/result.h"
#include "base/utf8.h"

namespace korvel::server {
namespace {

// Read but not written here; its documents end after the fields.
constexpr uint8_t VERSION_WITHOUT_VECTORS = 1;
constexpr uint8_t VERSION = 2;
// Identity, clock stamp, and the lengths of text, fields and vector.
constexpr size_t DOC_FIXED_BYTES = 16 + 12 + 3 * 4;

void put_string(std::string& out, std::string_view text) {
  base::put_le32(out, static_cast<uint32_t>(text.size()));
  out += text;
}

// Must agree with put_doc(), or the reserve misses. Text "hi", one field a=b and one float make 40
// + 2 + 4 + (8 + 1 + 1) = 56 bytes.
size_t encoded_size(const TailDoc& doc) {
  size_t size = DOC_FIXED_BYTES + doc.text.size() + doc.vector.size() * sizeof(float);
  for (const auto& [name, value] : doc.fields) size += 2 * 4 + name.size() + value.size();
  return size;
}

void put_doc(std::string& out, const TailDoc& doc) {
  const index::HlcTimestamp stamp = doc.hlc.value_or(index::HlcTimestamp{});
  base::put_le64(out, epoch_of(doc));
  base::put_le64(out, seq_of(doc));
  base::put_le64(out, stamp.wall_ms);
  base::put_le32(out, stamp.logical);
  put_string(out, doc.text);
  base::put_le32(out, static_cast<uint32_t>(doc.fields.size()));
  for (const auto& [name, value] : doc.fields) {
    put_string(out, name);
    put_string(out, value);
  }
  base::put_le32(out, static_cast<uint32_t>(doc.vector.size()));
  size_t at = out.size();
  out.resize(at + doc.vector.size() * sizeof(float));
  for (const float component : doc.vector) {
    // The bits of each float go out low byte first, so 1.0 becomes 00 00 80 3f on any machine.
    base::store_le32(out.data() + at, std::bit_cast<uint32_t>(component));
    at += sizeof(float);
  }
}

std::unexpected<ServerError> corrupt(std::string_view reason) {
  return internal_failure(fmt::format("w_tail journal record corrupt: {}", reason));
}

// A document that points into its record.
struct StoredDoc {
  using Field = std::pair<std::string_view, std::string_view>;

  index::DocVersionId identity;
  index::HlcTimestamp stamp;
  // The views are valid only while the record's bytes are.
  std::string_view text;
  std::vector<Field> fields;
  std::string_view components;
};

Result<uint32_t> read_u32(base::ByteReader& reader) {
  uint32_t value = 0;
  if (!reader.read_le32(value)) return corrupt("truncated u32");
  return value;
}

Result<uint32_t> read_count(base::ByteReader& reader, uint32_t count_max, std::string_view what) {
  KORVEL_TRY(count, read_u32(reader));
  // Checked before the count drives a loop or a size; a count equal to the limit passes.
  if (count > count_max) return corrupt(fmt::format("{} over limit", what));
  return count;
}

Result<std::string_view> read_string(base::ByteReader& reader) {
  KORVEL_TRY(length, read_u32(reader));
  std::string_view text;
  if (length > TailRecord::STRING_BYTES_MAX || !reader.read_bytes(length, text))
    return corrupt("string overruns the record");
  if (!base::is_valid_utf8(text)) return corrupt("string is not UTF-8");
  return text;
}

Status read_doc(base::ByteReader& reader, uint8_t version, StoredDoc& doc) {
  if (!reader.read_le64(doc.identity.region_id) || !reader.read_le64(doc.identity.log_position) ||
      !reader.read_le64(doc.stamp.wall_ms)) {
    return corrupt("truncated u64");
  }
  KORVEL_TRY_ASSIGN(doc.stamp.logical, read_u32(reader));
  KORVEL_TRY_ASSIGN(doc.text, read_string(reader));
  KORVEL_TRY(field_count, read_count(reader, TailRecord::FIELDS_MAX, "field count"));
  // The caller reuses one StoredDoc, so the fields of the previous document must go first.
  doc.fields.clear();
  for (uint32_t i = 0; i < field_count; ++i) {
    KORVEL_TRY(name, read_string(reader));
    KORVEL_TRY(value, read_string(reader));
    doc.fields.emplace_back(name, value);
  }
  // The components stay empty here: a record has one version, so no earlier document can have set
  // them.
  if (version == VERSION_WITHOUT_VECTORS) return {};
  KORVEL_TRY(dimension, read_count(reader, TailRecord::DIMENSION_MAX, "vector dimension"));
  if (!reader.read_bytes(dimension * sizeof(float), doc.components))
    return corrupt("truncated u32");
  return {};
}

// Returns the record's namespace.
Result<std::string_view> for_each_doc(std::string_view bytes,
                                      base::FunctionRef<void(StoredDoc&)> visit) {
  base::ByteReader reader(bytes);
  uint8_t version = 0;
  if (!reader.read_u8(version)) return corrupt("empty record");
  if (version != VERSION && version != VERSION_WITHOUT_VECTORS) return corrupt("unknown version");
  KORVEL_TRY(namespace_name, read_string(reader));
  KORVEL_TRY(doc_count, read_count(reader, TailRecord::DOCS_MAX, "doc count"));
  // Shared by all documents, so visit() must copy what it keeps. Documents before a damaged one
  // have already been visited when the error returns.
  StoredDoc doc;
  for (uint32_t i = 0; i < doc_count; ++i) {
    KORVEL_TRY_VOID(read_doc(reader, version, doc));
    visit(doc);
  }
  return namespace_name;
}

// Sorts the stored fields in place, hence the mutable argument. The sort is stable, so repeated
// names reach set() in the order of the record.
TailDoc copy_of(StoredDoc& stored) {
  TailDoc doc{stored.stamp, std::string(stored.text), {}, stored.identity, {}};
  // In any other order, filling the map would take quadratic time.
  if (!std::ranges::is_sorted(stored.fields, {}, &StoredDoc::Field::first))
    std::ranges::stable_sort(stored.fields, {}, &StoredDoc::Field::first);
  for (const auto& [name, value] : stored.fields) doc.fields.set(name, std::string(value));
  doc.vector.resize(stored.components.size() / sizeof(float));
  for (size_t i = 0; i < doc.vector.size(); ++i)
    doc.vector[i] = std::bit_cast<float>(base::load_le32(&stored.components[i * sizeof(float)]));
  return doc;
}

}  // namespace

// Checks no limits itself: a batch beyond those of TailRecord would be written and then refused by
// the decoder.
std::string encode_tail_record(std::string_view namespace_name, std::span<const TailDoc> docs) {
  size_t size = 1 + 4 + namespace_name.size() + 4;
  for (const TailDoc& doc : docs) size += encoded_size(doc);
  std::string out;
  out.reserve(size);
  base::put_u8(out, VERSION);
  put_string(out, namespace_name);
  base::put_le32(out, static_cast<uint32_t>(docs.size()));
  for (const TailDoc& doc : docs) put_doc(out, doc);
  return out;
}

// An error discards the documents copied so far, so the caller gets a whole record or none.
Result<TailRecord> decode_tail_record(std::string_view bytes) {
  TailRecord record;
  KORVEL_TRY_ASSIGN(record.namespace_name, for_each_doc(bytes, [&](StoredDoc& doc) {
                      record.docs.push_back(copy_of(doc));
                    }));
  return record;
}

Result<TailRecordSummary> summarize_tail_record(std::string_view bytes) {
  TailRecordSummary summary;
  KORVEL_TRY_VOID(for_each_doc(bytes, [&](const StoredDoc& doc) {
    ++summary.doc_count;
    // Takes the maximum, as nothing here requires the documents to be in order; a record without
    // documents gives 0.
    summary.seq_max = std::max(summary.seq_max, doc.identity.log_position);
  }));
  return summary;
}

// Of several documents with one identity the one gathered first stays, since the sort is stable:
// 7a, 5, 7b becomes 5, 7a. The sort must come first, as unique() compares neighbours only.
void order_by_identity(std::vector<TailDoc>& docs) {
  if (!std::ranges::is_sorted(docs, {}, &TailDoc::identity))
    std::ranges::stable_sort(docs, {}, &TailDoc::identity);
  const auto repeats = std::ranges::unique(docs, {}, &TailDoc::identity);
  docs.erase(repeats.begin(), repeats.end());
}

}  // namespace korvel::server
