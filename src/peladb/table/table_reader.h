// An open sorted table. Its block index and bloom filter stay in memory as long as it lives, which
// is why the table cache (table_cache.h) bounds how many are open; data blocks are read in place
// from the mapped key file, or through the block cache.
//
// Shared by all readers of the table: any number of threads may call it at once. An error leaves it
// usable.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "peladb/common/comparator.h"
#include "peladb/common/db_error.h"
#include "peladb/table/block_cache.h"
#include "peladb/table/block_hint.h"
#include "peladb/table/bloom.h"
#include "peladb/table/table_access.h"
#include "peladb/table/table_block.h"
#include "peladb/table/table_entry.h"
#include "peladb/table/table_format.h"
#include "peladb/table/table_index.h"
#include "peladb/table/value_log_reader.h"
#include "peladb/tier/mapped_file.h"
#include "peladb/tier/tier_file.h"

namespace peladb {

class TableSlot;
struct BlockFrame;

// Everything that it takes to open a table.
struct TableOpenRequest {
  uint64_t id = 0;  // what the table cache and the block cache know it by
  std::string klog_path;
  std::shared_ptr<TierStorage> storage;
  std::shared_ptr<const Comparator> comparator;
  std::shared_ptr<BlockCache> block_cache;
  // Where the table cache keeps the open table within reach of who holds this request
  // (table_cache.h). Without one it is looked up by its id.
  std::shared_ptr<TableSlot> slot = nullptr;
  // Set for good when a read gets other bytes than were written, or a file is gone.
  std::shared_ptr<std::atomic<bool>> damaged = std::make_shared<std::atomic<bool>>(false);

  // Takes note of a failed read. A file that could not be read at all may be readable later, unless
  // it alone is missing from its directory.
  void note(const DbError& failure) const;
};

// One data block. The bytes live as long as the handle and the reader do.
struct BlockHandle {
  std::string_view bytes;
  HeldBlock owner;  // nothing when the block is read in place
};

// Where a search in one data block ended: on the first entry at or after its target, if there is
// one.
struct BlockSearch {
  BlockHandle handle;
  TableBlock entries;
  bool found = false;
  TableEntry entry;
  const char* next = nullptr;  // the entry behind it
};

// What a point read found: the newest version of the key at or below the read sequence. One that
// has expired counts as deleted.
struct TableLookup {
  bool found = false;
  bool deleted = false;
  uint64_t sequence = 0;

  // Where the value is, for TableReader::append_value().
  bool separated = false;
  uint64_t value_reference = 0;
  uint64_t value_length = 0;
  std::string_view value;  // lives as long as `block` and the reader
  HeldBlock block;
};

class TableReader {
 public:
  static Result<std::shared_ptr<const TableReader>> open(const TableOpenRequest& request);

  // False only when the table certainly holds no version of `key`. `hash` is bloom_hash(key).
  bool may_contain(std::string_view key, uint64_t hash) const {
    return !bloom_ || bloom_->may_contain(key, hash);
  }
  bool may_contain(std::string_view key) const {
    return !bloom_ || bloom_->may_contain(key, bloom_hash(key));
  }

  // Looks the key up without asking the bloom filter. `now` is wall-clock nanoseconds since the
  // Unix epoch.
  Result<TableLookup> find(std::string_view key, uint64_t read_sequence, int64_t now) const;
  // Appends the value that find() located; for a live version only.
  Status append_value(const TableLookup& lookup, std::string& out) const;
  // Both at once: `value` is replaced when a live version is found, else left alone.
  Result<TableLookup> get(std::string_view key, uint64_t read_sequence, int64_t now,
                          std::string& value) const;

  // The data block at that place of the index.
  Result<BlockHandle> read_block(size_t block, TableAccess& access) const;

  // Searches the block that index().find(key, sequence) names.
  Status search_block(size_t block, std::string_view key, uint64_t sequence, BlockSearch& search,
                      TableAccess& access) const;

  // Appends a value from the value log; on an error `out` is as before.
  Status read_value_into(uint64_t reference, uint64_t length, std::string& out,
                         TableAccess& access) const;

  const TableIndex& index() const { return index_; }
  const Comparator& comparator() const { return *request_.comparator; }
  const std::string& first_key() const { return first_key_; }
  std::string_view last_key() const;
  uint64_t entry_count() const { return footer_.entry_count; }
  uint64_t max_sequence() const { return footer_.max_sequence; }
  bool has_restarts() const { return (footer_.flags & FLAG_RESTARTS) != 0; }

  // What the table cache's byte budget counts: the index with its hints, and the bloom filter.
  uint64_t resident_bytes() const;

  // For the table cache, which closes tables that were not used since it last looked.
  void mark_used() const {
    // Seldom written, so that reading threads can share the line.
    if (!used_.load(std::memory_order_relaxed)) used_.store(true, std::memory_order_relaxed);
  }
  bool take_used_mark() const { return used_.exchange(false, std::memory_order_relaxed); }

 private:
  // What is known about a data block of a mapped key file.
  enum class BlockState : uint8_t {
    Unknown,
    Plain,       // the checksum has held; the block is read in place
    Compressed,  // it may be in the block cache
  };

  explicit TableReader(TableOpenRequest request);

  Status load(const TierReader& file, uint64_t file_length);
  // `file_length` bounds what the entries may point at.
  Status load_index_entries(korvel::base::ByteReader& reader, uint64_t file_length);
  Status load_index_node(const TierReader& file, uint64_t file_length, uint64_t offset,
                         uint64_t length, size_t depth, std::span<uint64_t> next_offsets);
  Status check_restart_flag() const;
  Result<BlockHandle> read_mapped_block(size_t block, const BlockSpan& span, CacheUse use) const;
  Result<BlockHandle> read_unmapped_block(const BlockSpan& span, TableAccess& access) const;
  Result<BlockHandle> decompress(const BlockSpan& span, const BlockFrame& frame,
                                 CacheUse use) const;

  const TableOpenRequest request_;
  const KeyOrder order_;
  const TierFile key_file_;
  TableFooter footer_;
  TableIndex index_;
  std::string first_key_;
  std::optional<BloomFilter> bloom_;
  MappedFile map_;
  std::unique_ptr<std::atomic<BlockState>[]> block_states_;  // with a map only
  std::unique_ptr<BlockHint[]> hints_;                       // for bytewise orders only
  std::optional<ValueLogReader> value_log_;                  // from when the footer is read
  mutable std::atomic<bool> used_ = false;
};

}  // namespace peladb
