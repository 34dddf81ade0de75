// The entries of a memtable in table order: user keys ascending, the newest version of each first.
//
// A skip list whose nodes are runs of up to 15 entries. A search touches few nodes, and each of
// them tells with one or two cache lines where to go on, because the first bytes of its keys stand
// beside the entries.
//
// Threads: any number may insert and read at once. An insert locks the one run that it changes;
// readers take no lock and wait for nobody. Entries are never removed.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string_view>

#include "peladb/common/comparator.h"
#include "peladb/memtable/mem_entry.h"
#include "peladb/memtable/mem_table_arena.h"

namespace peladb {

class MemTableList {
 public:
  // Both outlive the list.
  MemTableList(const Comparator& comparator, MemTableArena& arena);
  MemTableList(const MemTableList&) = delete;
  MemTableList& operator=(const MemTableList&) = delete;

  // An entry with the same key and sequence is replaced.
  void insert(const MemEntry* entry);

  // The first entry at or after (key, sequence); nullptr behind the last.
  const MemEntry* lower_bound(std::string_view key, uint64_t sequence) const;

  class Cursor;

 private:
  static constexpr unsigned RUN_ENTRIES = 15;
  static constexpr unsigned HEIGHT_MAX = 12;

  // Which slots of a run are taken, in the order of their entries: the count in the lowest 4 bits,
  // then 4 bits for each slot, the free ones last. One store of it makes an insert visible.
  using SlotOrder = uint64_t;

  struct Run;

  // A place in the table's order.
  struct Place {
    std::string_view key;
    uint64_t prefix;  // key_prefix(key)
    uint64_t sequence;
  };
  static Place place_of(const MemEntry* entry) {
    const std::string_view key = entry->key();
    return {key, key_prefix(key), entry->sequence()};
  }

  template <bool BYTEWISE>
  int compare(const MemEntry* entry, const Place& place) const;
  bool is_after(const MemEntry* entry, const Place& place) const;
  template <bool BYTEWISE>
  bool starts_after(const Run& run, const Place& place) const;
  template <bool BYTEWISE>
  Run* find_run(const Place& place) const;
  template <bool BYTEWISE>
  unsigned find_position(const Run& run, SlotOrder order, const Place& place) const;
  template <bool BYTEWISE>
  const MemEntry* find(const Place& place) const;

  template <bool BYTEWISE>
  void insert_in_order(const MemEntry* entry);
  template <bool BYTEWISE>
  void link_run(Run* run, unsigned height);
  Run* split(Run& run, unsigned position, const MemEntry* entry, unsigned height);
  static size_t expected_common_bytes(const MemEntry* first, const MemEntry* neighbour);
  Run* new_run(const MemEntry* first, size_t common, unsigned height);
  unsigned next_height();

  const Comparator& comparator_;
  const bool bytewise_;
  MemTableArena& arena_;
  MemTableArena::Region region_;
  std::atomic<unsigned> height_{1};
  std::atomic<uint64_t> runs_{0};
  Run* const first_run_;
};

// Walks the entries forward. What is inserted meanwhile may or may not appear. For one thread.
class MemTableList::Cursor {
 public:
  explicit Cursor(const MemTableList& list) : list_(&list) {}

  // nullptr behind the last entry, and before the first call of a seek.
  const MemEntry* entry() const { return at_ < count_ ? entries_[at_] : nullptr; }

  void seek_to_first();
  void seek(std::string_view key, uint64_t sequence);
  // Only on an entry.
  void next() {
    if (++at_ == count_) [[unlikely]]
      enter_next_run();
  }

 private:
  template <bool BYTEWISE>
  void seek_place(const Place& place);
  template <typename Start>
  void load(const Run& run, const Start& start);
  void enter_next_run();

  const MemTableList* list_;
  // A copy of the run that the cursor is in: the run itself may be split at any time.
  std::array<const MemEntry*, RUN_ENTRIES> entries_;
  unsigned at_ = 0;
  unsigned count_ = 0;
  const Run* next_run_ = nullptr;
};

}  // namespace peladb
