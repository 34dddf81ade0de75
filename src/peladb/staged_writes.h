// The writes of one transaction before they are committed: every key and value back to back in one
// buffer, and an index that finds the newest write of a key, so that reading one's own writes and
// committing them stay linear however many there are.
//
// Threads: one at a time. Objects are reused: get one with take(), give it back with recycle().
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "peladb/common/internal_iterator.h"
#include "peladb/common/write_record.h"
#include "peladb/family/family_writes.h"

namespace peladb {

class ColumnFamily;
using ColumnFamilyRef = std::shared_ptr<ColumnFamily>;

class StagedWrites {
 public:
  // The memory that an object may keep while it waits for the next transaction, and how many wait
  // on each thread.
  static constexpr size_t KEPT_BYTES_MAX = 32ULL << 20;
  static constexpr size_t KEPT_OBJECTS_MAX = 4;

  struct Write {
    uint64_t offset;  // of the key in the buffer; the value follows it
    uint64_t key_bytes;
    uint64_t value_bytes;
    int64_t expiry;
    uint32_t family;  // position in families()
    bool tombstone;
    bool spare;
  };

  static std::unique_ptr<StagedWrites> take();
  static void recycle(std::unique_ptr<StagedWrites> writes);

  void stage(const ColumnFamilyRef& family, std::string_view key, std::string_view value,
             int64_t expiry, bool tombstone, bool spare);

  // The newest write of a key; nullptr when there is none.
  const Write* find(const ColumnFamily* family, std::string_view key);

  // The newest write of every key, in the order in which the keys were first written.
  std::span<const uint32_t> distinct();

  const Write& write(uint32_t position) const { return writes_[position]; }
  std::string_view key(const Write& write) const {
    return std::string_view(buffer_).substr(write.offset, write.key_bytes);
  }
  std::string_view value(const Write& write) const {
    return std::string_view(buffer_).substr(write.offset + write.key_bytes, write.value_bytes);
  }

  // The distinct writes family by family, the one at position i of distinct() with sequence
  // first + i. Valid until the next call.
  std::span<const FamilyWrites> by_family(uint64_t first_sequence);

  // The writes to one family as a source for a scan, all at `sequence`. The iterator has a copy of
  // its own; nullptr when there are none.
  std::unique_ptr<InternalIterator> iterate(const ColumnFamily* family, uint64_t sequence);

  const std::vector<ColumnFamilyRef>& families() const { return families_; }
  bool empty() const { return writes_.empty(); }
  size_t size() const { return writes_.size(); }
  size_t buffer_bytes() const { return buffer_.size(); }

 private:
  static constexpr uint32_t NO_FAMILY = UINT32_MAX;

  uint32_t family_position(const ColumnFamily* family) const;
  void index_new_writes();
  void rebuild_slots(size_t count);
  // The slot of a key, or the empty one where it belongs.
  uint32_t& slot_of(uint32_t family, std::string_view key);
  void append_records(uint32_t family, uint64_t first_sequence);
  void clear();
  size_t kept_bytes() const;

  std::string buffer_;
  std::vector<Write> writes_;
  std::vector<ColumnFamilyRef> families_;
  // By key in order of first writing: the position of its newest write. Covers writes_[0,
  // indexed_).
  std::vector<uint32_t> distinct_;
  size_t indexed_ = 0;
  std::vector<uint32_t> slots_;       // open addressing: 1 + a position in distinct_; 0 is empty
  std::vector<WriteRecord> records_;  // what by_family_ points into
  std::vector<FamilyWrites> by_family_;
};

}  // namespace peladb
