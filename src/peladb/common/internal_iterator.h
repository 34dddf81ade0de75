// A sorted source of entries: a memtable, a table, or the staged writes of a transaction. Every
// version of every key appears, user keys ascending under the family's comparator and, within a
// key, the newest version first. Merging iterators and compaction read all sources through this
// interface.
//
// Only moves are virtual; the current entry is plain data that each move fills in.
//
// Threads: one at a time. The object behind the source outlives the iterator.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "peladb/common/db_error.h"
#include "peladb/common/write_record.h"

namespace peladb {

struct InternalEntry {
  std::string_view key;
  std::string_view value;   // empty when the value is separated; see append_value()
  uint64_t key_prefix = 0;  // key_prefix(key)
  uint64_t sequence = 0;
  int64_t expiry = 0;
  uint8_t flags = 0;  // ENTRY_* bits

  bool tombstone() const { return (flags & ENTRY_TOMBSTONE) != 0; }
  bool separated() const { return (flags & ENTRY_SEPARATED) != 0; }
  bool spare() const { return (flags & ENTRY_SPARE) != 0; }
};

class InternalIterator {
 public:
  virtual ~InternalIterator() = default;
  InternalIterator(const InternalIterator&) = delete;
  InternalIterator& operator=(const InternalIterator&) = delete;

  virtual void seek_to_first() = 0;

  // To the first entry at or after (key, sequence): the newest version of `key` at or below
  // `sequence`, or else the next key. UINT64_MAX finds the newest version of all, 0 passes every
  // version.
  virtual void seek(std::string_view key, uint64_t sequence) = 0;

  // Only while valid().
  virtual void next() = 0;

  // Appends the current value to `out`, fetching it from the value log where it is separated. After
  // an error `out` is as before.
  virtual Status append_value(std::string& out) const {
    out.append(entry_.value);
    return {};
  }

  // On an entry. False at the end and after an error.
  bool valid() const { return valid_; }

  // Only while valid(). Its views survive exactly one further next(), and no seek.
  const InternalEntry& entry() const { return entry_; }

  // What stopped the iterator; none at the plain end.
  const std::optional<DbError>& status() const { return status_; }

 protected:
  InternalIterator() = default;

  InternalEntry entry_;
  bool valid_ = false;
  std::optional<DbError> status_;
};

}  // namespace peladb
