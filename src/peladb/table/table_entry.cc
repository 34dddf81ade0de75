/*
 * Writes entries in the layout that decode_table_entry() reads back: flags, varints, key, then the
 * value or its 8-byte reference.
 */
#include "peladb/table/table_entry.h"

namespace peladb {

namespace base = korvel::base;

void encode_table_entry(std::string& out, const WriteRecord& record,
                        std::optional<uint64_t> value_reference) {
  char header[1 + 4 * base::VARINT_BYTES_MAX];
  char* at = header;
  *at++ = static_cast<char>(record.flags() | (value_reference ? ENTRY_SEPARATED : 0));
  at += base::store_varint(at, record.key.size());
  // The length of a separated value is stored too.
  at += base::store_varint(at, record.value.size());
  at += base::store_varint(at, record.sequence);
  // The decoder expects this field exactly when ENTRY_EXPIRES is set, so record.flags() must
  // agree.
  if (record.expiry != 0) at += base::store_varint(at, base::zigzag_encode(record.expiry));
  out.append(header, static_cast<size_t>(at - header));
  out.append(record.key);
  if (value_reference) {
    base::put_le64(out, *value_reference);
  } else {
    out.append(record.value);
  }
}

DbError malformed_table_entry() { return DbError::corruption("sst: malformed entry"); }

}  // namespace peladb
