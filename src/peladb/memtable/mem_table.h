// The newest versions of recently written keys, in memory and in table order.
//
// A column family writes to one memtable, and reads it beside the full ones that wait to be
// flushed.
//
// Threads: any number may insert and read at once. An insert is seen by every lookup that starts
// after it returned. Lifetime: entries are never removed. Everything handed out points into the
// table and lives as long as it does.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "peladb/common/comparator.h"
#include "peladb/common/internal_iterator.h"
#include "peladb/common/striped.h"
#include "peladb/common/write_record.h"
#include "peladb/memtable/mem_entry.h"
#include "peladb/memtable/mem_table_arena.h"
#include "peladb/memtable/mem_table_list.h"

namespace peladb {

struct MemLookup {
  bool found = false;
  bool deleted = false;  // the newest visible version is a tombstone or has expired
  uint64_t sequence = 0;
  std::string_view value;  // empty unless found and not deleted
};

class MemTable {
 public:
  explicit MemTable(std::shared_ptr<const Comparator> comparator);
  ~MemTable();
  MemTable(const MemTable&) = delete;
  MemTable& operator=(const MemTable&) = delete;

  // Copies the record in. A record with the same key and sequence as an earlier one replaces it.
  // Key and value are each below 4 GiB.
  void put(const WriteRecord& record);
  // Running out of memory ends the process: half of a commit must not be readable.
  void apply_batch(std::span<const WriteRecord> records) noexcept;

  // The newest version of `key` at or below `read_sequence`, deletions included; nullptr if there
  // is none.
  const MemEntry* find(std::string_view key, uint64_t read_sequence) const;
  // The same with an entry that has expired by `now` counted as deleted.
  MemLookup get(std::string_view key, uint64_t read_sequence, int64_t now) const;

  // Key and value lengths and 64 for each insert: what decides when the table is full.
  uint64_t approx_bytes() const { return approx_bytes_.load(std::memory_order_relaxed); }
  bool empty() const { return approx_bytes() == 0; }
  // Number of inserts, replaced ones included.
  uint64_t entries() const;
  // The highest sequence inserted, 0 when empty.
  uint64_t max_seq() const;

 private:
  friend class MemTableIter;

  static constexpr size_t FILTER_WORDS = 65536;

  // What writing threads would otherwise fight over.
  struct alignas(STRIPE_ALIGNMENT) Stripe {
    MemTableArena::Region region;
    std::atomic<uint64_t> entries{0};
    std::atomic<uint64_t> max_seq{0};
  };

  uint64_t hash(std::string_view key) const;
  void insert(const WriteRecord& record, MemTableArena::Region& region);
  std::atomic<uint64_t>* filter_for_insert();

  const std::shared_ptr<const Comparator> comparator_;
  // Four bits a key in one word: most lookups of absent keys end here. Allocated by the first
  // insert.
  std::atomic<std::atomic<uint64_t>*> filter_{nullptr};
  MemTableArena arena_;
  MemTableList list_;
  std::array<Stripe, STRIPES> stripes_;
  alignas(STRIPE_ALIGNMENT) std::atomic<uint64_t> approx_bytes_{0};
};

// Walks a memtable in table order: user keys ascending, the newest version of each first. Entries
// inserted meanwhile may or may not appear. Belongs to one thread. The memtable outlives it; its
// entries stay valid as long as the memtable.
class MemTableIter final : public InternalIterator {
 public:
  explicit MemTableIter(const MemTable& table) : cursor_(table.list_) {}

  void seek_to_first() override;
  void seek(std::string_view key, uint64_t sequence) override;
  void next() override;

 private:
  void take_entry();

  MemTableList::Cursor cursor_;
};

}  // namespace peladb
