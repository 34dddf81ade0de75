/*
 * Turns a PartManifest into a versioned byte string and back. The put_ helpers append fields to
 * one string, and the read_ helpers take them off one ValueReader in the same order, so a field
 * moved on one side must move on the other. Strings carry a length in front, optionals a flag
 * byte, and digests neither. Reading stops at the first error, and the half-filled manifest is
 * dropped with it.
 */
#include "storage/format/part_manifest.h"

#include <optional>

#include "base/bytes.h"
#include "base/result.h"
#include "base/utf8.h"
#include "storage/format/value_reader.h"

namespace korvel::storage::part_manifest {
namespace {

using peladb::PartDigest;
using peladb::PartManifest;
using peladb::PartTable;

constexpr uint8_t VERSION = 1;
constexpr uint64_t TEXT_BYTES_MAX = 4096;
constexpr uint64_t KEY_BYTES_MAX = 1 << 20;
constexpr uint64_t TABLES_MAX = 65'536;

void put_bytes(std::string& out, std::string_view bytes) {
  base::put_le64(out, bytes.size());
  out += bytes;
}

void put_optional(std::string& out, const std::optional<std::string>& text) {
  // The flag is one byte, 0 or 1; an absent text has no length after it, while a present but empty
  // one has a length of 0.
  out += static_cast<char>(text.has_value());
  if (text) put_bytes(out, *text);
}

void put_table(std::string& out, const PartTable& table) {
  base::put_le64(out, table.id);
  put_bytes(out, table.smallest);
  put_bytes(out, table.largest);
  for (const uint64_t number : {table.max_seq, table.entries, table.klog_bytes, table.vlog_bytes})
    base::put_le64(out, number);
  put_optional(out, table.tier);
  put_optional(out, table.object);
  out.append(table.digest.data(), table.digest.size());
}

Status read_bytes(ValueReader& reader, uint64_t bytes_max, std::string& out) {
  uint64_t length = 0;
  if (!reader.read_le64(length)) return reader.truncated();
  // The bound is inclusive and tested before the bytes are read, so an excessive length is
  // reported as such even when the value is also too short.
  if (length > bytes_max) return reader.malformed("length exceeds the bound");
  std::string_view bytes;
  if (!reader.read_bytes(length, bytes)) return reader.truncated();
  // Copies the bytes, so the manifest does not depend on the decoded value staying alive.
  out = bytes;
  return {};
}

Status read_string(ValueReader& reader, std::string& out) {
  KORVEL_TRY_VOID(read_bytes(reader, TEXT_BYTES_MAX, out));
  if (!base::is_valid_utf8(out)) return reader.malformed("not UTF-8");
  return {};
}

Status read_optional(ValueReader& reader, std::optional<std::string>& out) {
  uint8_t is_present = 0;
  if (!reader.read_u8(is_present)) return reader.truncated();
  if (is_present > 1) return reader.malformed("unknown option flag");
  // With flag 0 nothing is written to out, which must therefore be empty beforehand, as in a newly
  // added table.
  return is_present == 0 ? Status() : read_string(reader, out.emplace());
}

Status read_part_digest(ValueReader& reader, PartDigest& out) {
  std::string_view bytes;
  if (!reader.read_bytes(out.size(), bytes)) return reader.truncated();
  bytes.copy(out.data(), out.size());
  return {};
}

Status read_table(ValueReader& reader, PartTable& table) {
  if (!reader.read_le64(table.id)) return reader.truncated();
  // Table keys are arbitrary bytes: they go through read_bytes() with the larger bound and skip
  // the UTF-8 check that read_string() makes.
  KORVEL_TRY_VOID(read_bytes(reader, KEY_BYTES_MAX, table.smallest));
  KORVEL_TRY_VOID(read_bytes(reader, KEY_BYTES_MAX, table.largest));
  for (uint64_t* number : {&table.max_seq, &table.entries, &table.klog_bytes, &table.vlog_bytes})
    if (!reader.read_le64(*number)) return reader.truncated();
  KORVEL_TRY_VOID(read_optional(reader, table.tier));
  KORVEL_TRY_VOID(read_optional(reader, table.object));
  return read_part_digest(reader, table.digest);
}

}  // namespace

std::string encode(const PartManifest& manifest) {
  // Parentheses are needed: this is one byte of value 1, whereas braces would make a string of two
  // bytes.
  std::string out(1, VERSION);
  put_bytes(out, manifest.column_family);
  put_bytes(out, manifest.tier);
  base::put_le64(out, manifest.tables.size());
  for (const PartTable& table : manifest.tables) put_table(out, table);
  out.append(manifest.digest.data(), manifest.digest.size());
  return out;
}

Result<PartManifest> decode(std::string_view bytes) {
  ValueReader reader(bytes, "part_manifest");
  uint8_t version = 0;
  if (!reader.read_u8(version)) return reader.truncated();
  if (version != VERSION) return reader.malformed("unknown part-manifest version");
  PartManifest manifest;
  KORVEL_TRY_VOID(read_string(reader, manifest.column_family));
  KORVEL_TRY_VOID(read_string(reader, manifest.tier));
  uint64_t count = 0;
  if (!reader.read_le64(count)) return reader.truncated();
  if (count > TABLES_MAX) return reader.malformed("table count exceeds the bound");
  // Tables are added one by one instead of being reserved from the count, so a short value that
  // claims 65,536 tables fails at the first one missing.
  for (; count != 0; --count) KORVEL_TRY_VOID(read_table(reader, manifest.tables.emplace_back()));
  KORVEL_TRY_VOID(read_part_digest(reader, manifest.digest));
  // The manifest must use up the whole value; the partition, which is not in it, keeps its
  // default.
  if (!reader.at_end()) return reader.malformed("trailing bytes");
  return manifest;
}

}  // namespace korvel::storage::part_manifest
