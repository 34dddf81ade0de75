/*
 * Builds an entry in memory the caller provides: header first, then flags, key, value and an
 * optional expiry.
 */
#include "peladb/memtable/mem_entry.h"

#include <algorithm>
#include <new>

namespace peladb {

// `memory` must be aligned for MemEntry and hold the header, one byte, key, value, and 8 more for
// an expiry.
const MemEntry* MemEntry::create(char* memory, const WriteRecord& record) {
  auto* entry = new (memory) MemEntry;
  entry->sequence_ = record.sequence;
  entry->key_bytes_ = static_cast<uint32_t>(record.key.size());
  entry->value_bytes_ = static_cast<uint32_t>(record.value.size());
  char* tail = memory + sizeof(MemEntry);
  *tail++ = static_cast<char>(record.flags());
  tail = std::copy(record.key.begin(), record.key.end(), tail);
  tail = std::copy(record.value.begin(), record.value.end(), tail);
  if (record.expiry != 0) korvel::base::store_le64(tail, static_cast<uint64_t>(record.expiry));
  return entry;
}

}  // namespace peladb
