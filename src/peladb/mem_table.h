// The newest versions of recently written keys, in memory and in table order.
//
// A column family writes to one memtable, and reads it beside the full ones that wait to be
// flushed. Entries are spread over 16 skip lists by a hash of the user key, which keeps concurrent
// writers and the searches of one scan apart.
//
// Threads: any number may insert and read at once, without locks. An insert is seen by every lookup
// that starts after it returned.
// Lifetime: entries are never removed. Everything handed out points into the table and lives as
// long as it does.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>

#include "base/bytes.h"
#include "peladb/comparator.h"
#include "peladb/internal_iterator.h"
#include "peladb/mem_table_arena.h"
#include "peladb/write_record.h"

namespace peladb {

// One version of a key: this header, the flags, the key, the value, and the expiry if there is one.
// The links of the skip list stand in front of the header.
class MemEntry {
 public:
  // The first 8 bytes of the key as a big-endian number, padded with zeros.
  uint64_t key_prefix() const { return key_prefix_; }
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
  friend class MemTable;
  MemEntry() = default;
  const char* tail() const { return reinterpret_cast<const char*>(this + 1); }

  uint64_t key_prefix_;
  uint64_t sequence_;
  uint32_t key_bytes_;
  uint32_t value_bytes_;
};

struct MemLookup {
  bool found = false;
  bool deleted = false;  // the newest visible version is a tombstone or has expired
  uint64_t sequence = 0;
  std::string_view value;  // empty unless found and not deleted
};

class MemTable {
 public:
  static constexpr size_t SHARDS = 16;

  explicit MemTable(std::shared_ptr<const Comparator> comparator);
  ~MemTable();
  MemTable(const MemTable&) = delete;
  MemTable& operator=(const MemTable&) = delete;

  // Copies the record in. A record with the same key and sequence as an earlier one replaces it.
  // Key and value are each below 4 GiB.
  void put(const WriteRecord& record);
  void apply_batch(std::span<const WriteRecord> records);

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

  // Lists of this height hold 4^12 entries before searches slow down.
  static constexpr int HEIGHT_MAX = 12;
  static constexpr size_t FILTER_WORDS = 65536;

  using Link = std::atomic<MemEntry*>;
  // The links of an entry, or of a list's head, are addressed from their upper end: level 0 is
  // last.
  static Link* links_of(const MemEntry* entry) {
    return reinterpret_cast<Link*>(const_cast<MemEntry*>(entry));
  }
  static Link& link(Link* links, int level) { return links[-1 - level]; }

  struct alignas(128) Shard {
    Link* links() { return head.data() + HEIGHT_MAX; }
    const MemEntry* first() const { return head[HEIGHT_MAX - 1].load(std::memory_order_acquire); }

    std::array<Link, HEIGHT_MAX> head{};
    std::atomic<int> height{1};
    std::atomic<uint64_t> entries{0};
    std::atomic<uint64_t> max_seq{0};
    MemTableArena::Region region;
  };

  struct BytewiseOrder;
  struct ComparatorOrder;

  uint64_t hash(std::string_view key) const;
  static size_t shard_of(uint64_t hash) { return (hash ^ (hash >> 32)) & (SHARDS - 1); }
  void insert(const WriteRecord& record);
  template <typename Order>
  void insert_sorted(const Order& order, Shard& shard, MemEntry* entry, int height);
  template <typename Order>
  const MemEntry* lower_bound(const Order& order, const Shard& shard, std::string_view key,
                              uint64_t sequence) const;

  std::atomic<uint64_t>* filter_for_insert();

  const std::shared_ptr<const Comparator> comparator_;
  const bool bytewise_;
  const bool hashes_keys_;
  // Four bits a key in one word: most lookups of absent keys end here. Allocated by the first
  // insert.
  std::atomic<std::atomic<uint64_t>*> filter_{nullptr};
  alignas(64) std::atomic<uint64_t> approx_bytes_{0};
  std::array<Shard, SHARDS> shards_;
  MemTableArena arena_;
};

// Walks a memtable in table order: user keys ascending, the newest version of each first. Entries
// inserted meanwhile may or may not appear. Belongs to one thread. The memtable outlives it; its
// entries stay valid as long as the memtable.
class MemTableIter final : public InternalIterator {
 public:
  explicit MemTableIter(const MemTable& table);

  void seek_to_first() override;
  void seek(std::string_view key, uint64_t sequence) override;
  void next() override;

 private:
  // The next entry of one shard, with what most comparisons need beside it.
  struct Cursor {
    uint64_t key_prefix = 0;
    const MemEntry* entry = nullptr;  // nullptr behind the shard's last
  };

  template <typename Order>
  bool comes_first(const Order& order, unsigned a, unsigned b) const;
  template <typename Order>
  void play_all(const Order& order);
  template <typename Order>
  void replay(const Order& order, unsigned shard);
  void rebuild();
  void place(unsigned shard, const MemEntry* entry);
  void load();

  const MemTable* table_;
  std::array<Cursor, MemTable::SHARDS> cursors_;
  // A tournament over the cursors: slot 0 names the winner, the others the loser of their match.
  std::array<uint8_t, MemTable::SHARDS> tree_{};
};

}  // namespace peladb
