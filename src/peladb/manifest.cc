/*
 * Turns the database manifest, which lists column families and their tables, into one checksummed
 * byte string and back, and stores it as a file. Fixed fields and the families come first, then
 * sections for optional table fields, then tagged extras, then a CRC-32 over all of it. Encoding
 * and decoding walk the same order, so a change to one side needs its match on the other. Decoding
 * checks the checksum before it parses, and a failure at any step rejects the whole manifest.
 */
#include "peladb/manifest.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "base/bytes.h"
#include "base/file.h"
#include "base/hash.h"
#include "base/result.h"
#include "base/utf8.h"
#include "peladb/common/length_prefixed.h"

namespace peladb::manifest {

namespace {

using korvel::base::ByteReader;
using korvel::base::put_le32;
using korvel::base::put_le64;
using korvel::base::put_u8;
using korvel::base::put_varint;

constexpr uint32_t MAGIC = 0x4B504D46;
constexpr uint32_t VERSION = 1;
constexpr size_t CHECKSUM_BYTES = 4;
constexpr std::string_view OBJECT_TAG = "PELAOBJ1";
constexpr std::string_view NONCE_TAG = "PELAINS1";
// Has no data behind it: its presence is the message. The reader compares it with all that
// remains, so it has to stay last.
constexpr std::string_view UNIFIED_TAG = "PELAWAL1\x01";

// One text that is not UTF-8 would make the whole file unreadable.
void put_value(std::string& out, const std::string& text) {
  put_length_prefixed(out, korvel::base::to_valid_utf8(text));
}
void put_value(std::string& out, uint64_t number) { put_varint(out, number); }

// An optional field of the tables. Each section lists, family by family, the tables that have it.
template <typename Value>
using Field = std::optional<Value> TableMeta::*;

// Takes a pointer to member, so one function serves each optional field; the section writer and
// reader do the same.
template <typename Value>
bool any_table_has(const DbManifest& manifest, Field<Value> field) {
  return std::ranges::any_of(manifest.column_families, [&](const CfManifest& family) {
    return std::ranges::any_of(family.tables,
                               [&](const TableMeta& table) { return (table.*field).has_value(); });
  });
}

// Writes, for each family, a count and then pairs of table index and value. If only the third of
// three tables has the number 5, the family gives 01 02 05. A family without the field still
// writes 00, because the reader expects one count per family.
template <typename Value>
void put_section(std::string& out, const DbManifest& manifest, Field<Value> field) {
  for (const CfManifest& family : manifest.column_families) {
    put_varint(out, static_cast<uint64_t>(std::ranges::count_if(
                        family.tables,
                        [&](const TableMeta& table) { return (table.*field).has_value(); })));
    for (size_t i = 0; i < family.tables.size(); ++i) {
      if (!(family.tables[i].*field)) continue;
      put_varint(out, i);
      put_value(out, *(family.tables[i].*field));
    }
  }
}

// The numbers carry no labels, so their order here must match read_table.
void put_table(std::string& out, const TableMeta& table) {
  for (const uint64_t number : {table.id, uint64_t{table.level}, table.entries, table.tombstones,
                                table.max_seq, table.klog_bytes, table.vlog_bytes}) {
    put_varint(out, number);
  }
  put_length_prefixed(out, table.smallest);
  put_length_prefixed(out, table.largest);
}

// Refuses text that is not UTF-8, which fails the whole decode.
bool read_value(ByteReader& in, std::string& out) {
  return read_length_prefixed(in, out) && korvel::base::is_valid_utf8(out);
}
bool read_value(ByteReader& in, uint64_t& out) { return in.read_varint(out); }

template <typename Value>
bool read_section(ByteReader& in, DbManifest& manifest, Field<Value> field) {
  for (CfManifest& family : manifest.column_families) {
    uint64_t count = 0;
    if (!in.read_varint(count)) return false;
    // A huge count can't loop for long, since each round must read at least one byte or fail.
    for (; count > 0; --count) {
      uint64_t index = 0;
      Value value{};
      // The index comes from the file and is checked before it selects a table. If an index is
      // repeated, the later value replaces the earlier one.
      if (!in.read_varint(index) || index >= family.tables.size() || !read_value(in, value))
        return false;
      family.tables[index].*field = std::move(value);
    }
  }
  return true;
}

// The level is read as 64 bits and refused above the 32-bit range; otherwise 4294967296 would be
// cut to level 0.
bool read_table(ByteReader& in, TableMeta& table) {
  uint64_t level = 0;
  if (!in.read_varint(table.id) || !in.read_varint(level) || !in.read_varint(table.entries) ||
      !in.read_varint(table.tombstones) || !in.read_varint(table.max_seq) ||
      !in.read_varint(table.klog_bytes) || !in.read_varint(table.vlog_bytes) ||
      level > std::numeric_limits<uint32_t>::max()) {
    return false;
  }
  table.level = static_cast<uint32_t>(level);
  return read_length_prefixed(in, table.smallest) && read_length_prefixed(in, table.largest);
}

// Counts are never trusted for an allocation: the lists grow with what is really there.
bool read_families(ByteReader& in, DbManifest& manifest) {
  uint64_t families = 0;
  if (!in.read_varint(families)) return false;
  for (; families > 0; --families) {
    // The reference stays valid through the inner loop because the family list grows again only in
    // the next round.
    CfManifest& family = manifest.column_families.emplace_back();
    uint64_t tables = 0;
    if (!read_value(in, family.name) || !read_length_prefixed(in, family.options) ||
        !in.read_varint(tables))
      return false;
    for (; tables > 0; --tables) {
      if (!read_table(in, family.tables.emplace_back())) return false;
    }
  }
  return true;
}

// Input may end after the families or after any section. Tagged parts can be absent one by one,
// but those present must keep this order: a tag out of place or unknown bytes are left over at the
// end and fail the decode.
bool read_sections(ByteReader& in, DbManifest& manifest) {
  // The first three are known by their place alone.
  if (!in.at_end() && !read_section(in, manifest, &TableMeta::partition)) return false;
  if (!in.at_end() && !read_section(in, manifest, &TableMeta::tier)) return false;
  if (!in.at_end() && !read_section(in, manifest, &TableMeta::created_at)) return false;
  if (in.rest().starts_with(OBJECT_TAG)) {
    if (!in.skip(OBJECT_TAG.size()) || !read_section(in, manifest, &TableMeta::object))
      return false;
  }
  if (in.rest().starts_with(NONCE_TAG)) {
    uint64_t nonce = 0;
    if (!in.skip(NONCE_TAG.size()) || !in.read_le64(nonce)) return false;
    manifest.instance_nonce = nonce;
  }
  if (in.rest() == UNIFIED_TAG) {
    manifest.wal_layout = WalLayout::Unified;
    return true;
  }
  return in.at_end();
}

bool read_all(std::string_view bytes, DbManifest& manifest) {
  // Besides refusing input too short to hold a checksum and a magic number, this keeps the
  // subtraction below from wrapping around.
  if (bytes.size() < 2 * CHECKSUM_BYTES) return false;
  const std::string_view checked = bytes.substr(0, bytes.size() - CHECKSUM_BYTES);
  // The stored checksum is the four bytes just past the checked view, still inside the input.
  if (korvel::base::crc32(checked) != korvel::base::load_le32(checked.data() + checked.size()))
    return false;
  ByteReader in(checked);
  uint32_t magic = 0;
  uint32_t version = 0;
  // The chain reads in file order and stops at the first failure. Another version number is
  // refused in the same way as damage.
  return in.read_le32(magic) && magic == MAGIC && in.read_le32(version) && version == VERSION &&
         in.read_le64(manifest.next_table_id) && in.read_le64(manifest.last_seq) &&
         read_families(in, manifest) && read_sections(in, manifest);
}

}  // namespace

std::string encode(const DbManifest& manifest) {
  std::string out;
  put_le32(out, MAGIC);
  put_le32(out, VERSION);
  put_le64(out, manifest.next_table_id);
  put_le64(out, manifest.last_seq);
  put_varint(out, manifest.column_families.size());
  for (const CfManifest& family : manifest.column_families) {
    put_length_prefixed(out, family.name);
    put_length_prefixed(out, family.options);
    put_varint(out, family.tables.size());
    for (const TableMeta& table : family.tables) put_table(out, table);
  }

  // A section without a tag has to be there for a later one to be found.
  const bool unified = manifest.wal_layout == WalLayout::Unified;
  // The need runs backwards from the later parts. With one family, no optional fields and a nonce,
  // three sections of a single 00 are written before the nonce tag. Without them the reader would
  // take the tag's "P", 0x50, as a count of 80 tables.
  const bool objects = any_table_has(manifest, &TableMeta::object);
  const bool times = any_table_has(manifest, &TableMeta::created_at) || objects || unified ||
                     manifest.instance_nonce.has_value();
  const bool tiers = any_table_has(manifest, &TableMeta::tier) || times;
  const bool partitions = any_table_has(manifest, &TableMeta::partition) || tiers;
  if (partitions) put_section(out, manifest, &TableMeta::partition);
  if (tiers) put_section(out, manifest, &TableMeta::tier);
  if (times) put_section(out, manifest, &TableMeta::created_at);
  if (objects) {
    out += OBJECT_TAG;
    put_section(out, manifest, &TableMeta::object);
  }
  if (manifest.instance_nonce) {
    out += NONCE_TAG;
    put_le64(out, *manifest.instance_nonce);
  }
  if (unified) out += UNIFIED_TAG;

  // The checksum is computed before put_le32 appends it, so it covers everything but its own four
  // bytes.
  put_le32(out, korvel::base::crc32(out));
  return out;
}

// The partly filled manifest is dropped on failure, so callers get a whole one or an error.
Result<DbManifest> decode(std::string_view bytes) {
  DbManifest manifest;
  if (!read_all(bytes, manifest))
    return std::unexpected(DbError::corruption("manifest: corrupt or invalid"));
  return manifest;
}

Status write(const DbManifest& manifest, const std::string& path) {
  if (const auto replaced = korvel::base::replace_file(path, encode(manifest)); !replaced)
    return std::unexpected(DbError::os(replaced.error().code));
  return {};
}

Result<DbManifest> read(const std::string& path) {
  const auto bytes = korvel::base::read_file(path);
  if (bytes) return decode(*bytes);
  // A missing file gives a default manifest, while an existing but empty file is too short and
  // counts as corrupt. Other read errors are passed on, so an unreadable manifest is not taken for
  // an absent one.
  if (bytes.error().code == ENOENT) return DbManifest();
  return std::unexpected(DbError::os(bytes.error().code));
}

}  // namespace peladb::manifest
