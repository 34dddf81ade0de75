// One version of a key as a memtable holds it: this header and behind it the flags, the key, the
// value and, where there is one, the expiry. Written once, before any other thread can see it.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/bytes.h"
#include "peladb/common/write_record.h"

namespace peladb {

class MemEntry {
 public:
  static size_t bytes_for(const WriteRecord& record) {
    return sizeof(MemEntry) + 1 + record.key.size() + record.value.size() +
           (record.expiry != 0 ? sizeof(int64_t) : 0);
  }
  // `memory` has bytes_for(record) bytes, aligned to 8. Key and value are each below 4 GiB.
  static const MemEntry* create(char* memory, const WriteRecord& record);

  uint64_t sequence() const { return sequence_; }
  uint8_t flags() const { return static_cast<uint8_t>(*tail()); }
  bool tombstone() const { return (flags() & ENTRY_TOMBSTONE) != 0; }
  std::string_view key() const { return {tail() + 1, key_bytes_}; }
  std::string_view value() const { return {tail() + 1 + key_bytes_, value_bytes_}; }
  // Nanoseconds since the Unix epoch; 0 for never.
  int64_t expiry() const {
    if ((flags() & ENTRY_EXPIRES) == 0) return 0;
    return static_cast<int64_t>(korvel::base::load_le64(tail() + 1 + key_bytes_ + value_bytes_));
  }

 private:
  MemEntry() = default;
  const char* tail() const { return reinterpret_cast<const char*>(this + 1); }

  uint64_t sequence_;
  uint32_t key_bytes_;
  uint32_t value_bytes_;
};

}  // namespace peladb
