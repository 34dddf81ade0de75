// One version of one key inside a table's data block: how it is written, and the decoder that point
// reads, iterators and the index search share.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "peladb/common/db_error.h"
#include "peladb/common/write_record.h"

namespace peladb {

// A decoded entry; its views point into the block.
struct TableEntry {
  std::string_view key;
  std::string_view value;    // empty for a separated value
  uint64_t value_length;     // of a separated value too
  uint64_t value_reference;  // where a separated value's record lies in the value log
  uint64_t sequence;
  int64_t expiry;  // 0: never
  uint8_t flags;

  bool is_separated() const { return (flags & ENTRY_SEPARATED) != 0; }
};

// Appends one entry. With `value_reference` the value itself is left out.
void encode_table_entry(std::string& out, const WriteRecord& record,
                        std::optional<uint64_t> value_reference);

// Decodes the entry at `at` and returns where the next one starts, nullptr when it is malformed or
// runs past `end`. This is the innermost step of every read: no error object, no copy.
inline const char* decode_table_entry(const char* at, const char* end, TableEntry& out) {
  namespace base = korvel::base;
  if (at >= end) return nullptr;
  out.flags = static_cast<uint8_t>(*at++);
  uint64_t key_length = 0;
  at = base::load_varint(at, end, key_length);
  if (at == nullptr) return nullptr;
  at = base::load_varint(at, end, out.value_length);
  if (at == nullptr) return nullptr;
  at = base::load_varint(at, end, out.sequence);
  if (at == nullptr) return nullptr;
  out.expiry = 0;
  if ((out.flags & ENTRY_EXPIRES) != 0) {
    uint64_t expiry = 0;
    at = base::load_varint(at, end, expiry);
    if (at == nullptr) return nullptr;
    out.expiry = base::zigzag_decode(expiry);
  }
  if (key_length > static_cast<uint64_t>(end - at)) return nullptr;
  out.key = {at, static_cast<size_t>(key_length)};
  at += key_length;
  if (out.is_separated()) [[unlikely]] {
    if (end - at < 8) return nullptr;
    out.value = {};
    out.value_reference = base::load_le64(at);
    return at + 8;
  }
  if (out.value_length > static_cast<uint64_t>(end - at)) return nullptr;
  out.value = {at, static_cast<size_t>(out.value_length)};
  out.value_reference = 0;
  return at + out.value_length;
}

// The error of an entry that decode_table_entry refuses.
DbError malformed_table_entry();

}  // namespace peladb
