/*
 * Appends one entry to a buffer: a flag byte, varints for the sizes, the sequence and an expiry if
 * there is one, then the key and either the value or a reference.
 */
#include "peladb/table_entry.h"

namespace peladb {

namespace base = korvel::base;

void encode_table_entry(std::string& out, std::string_view key, std::string_view value,
                        uint64_t sequence, int64_t expiry, bool tombstone, bool spare,
                        std::optional<uint64_t> value_reference) {
  uint8_t flags = 0;
  if (tombstone) flags |= ENTRY_TOMBSTONE;
  if (spare) flags |= ENTRY_SPARE;
  if (expiry != 0) flags |= ENTRY_EXPIRES;
  if (value_reference) flags |= ENTRY_SEPARATED;

  char header[1 + 4 * base::VARINT_BYTES_MAX];
  char* at = header;
  *at++ = static_cast<char>(flags);
  at += base::store_varint(at, key.size());
  // The size of the value passed in, even with a reference, where eight bytes follow the key
  // instead.
  at += base::store_varint(at, value.size());
  at += base::store_varint(at, sequence);
  // Left out when 0; the ENTRY_EXPIRES flag tells which it is.
  if (expiry != 0) at += base::store_varint(at, base::zigzag_encode(expiry));
  out.append(header, static_cast<size_t>(at - header));
  out.append(key);
  if (value_reference) {
    base::put_le64(out, *value_reference);
  } else {
    out.append(value);
  }
}

DbError malformed_table_entry() { return DbError::corruption("sst: malformed entry"); }

}  // namespace peladb
