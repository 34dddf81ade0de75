/*
 * Converts the footer to and from its fixed 64 bytes, and derives the value log's name from that
 * of the key file. encode() and decode() have to agree on every offset.
 */
#include "peladb/table/table_format.h"

#include "base/bytes.h"

namespace peladb {

namespace base = korvel::base;

std::string TableFooter::encode() const {
  std::string out;
  out.reserve(TABLE_FOOTER_BYTES);
  for (const uint64_t field :
       {index_offset, index_length, bloom_offset, bloom_length, entry_count, max_sequence}) {
    base::put_le64(out, field);
  }
  base::put_u8(out, flags);
  // Six fields of 8 bytes and the flags fill 49 bytes; seven more put the magic number at offset
  // 56.
  out.append(7, '\0');
  base::put_le64(out, TABLE_MAGIC);
  return out;
}

std::expected<TableFooter, DbError> TableFooter::decode(std::string_view bytes) {
  // The size is compared first, which keeps the load at offset 56 within the bytes.
  if (bytes.size() != TABLE_FOOTER_BYTES || base::load_le64(bytes.data() + 56) != TABLE_MAGIC) {
    return std::unexpected(corrupt_table());
  }
  const char* const at = bytes.data();
  return TableFooter{
      .index_offset = base::load_le64(at),
      .index_length = base::load_le64(at + 8),
      .bloom_offset = base::load_le64(at + 16),
      .bloom_length = base::load_le64(at + 24),
      .entry_count = base::load_le64(at + 32),
      .max_sequence = base::load_le64(at + 40),
      .flags = static_cast<uint8_t>(at[48]),
  };
}

// A path without the ending is kept whole: "5" becomes "5.vlog".
std::string value_log_path(std::string_view key_file_path) {
  constexpr std::string_view KEY_FILE_ENDING = ".klog";
  if (key_file_path.ends_with(KEY_FILE_ENDING)) {
    key_file_path.remove_suffix(KEY_FILE_ENDING.size());
  }
  return std::string(key_file_path) + ".vlog";
}

DbError corrupt_table() { return DbError::corruption("sst: corruption detected"); }

}  // namespace peladb
