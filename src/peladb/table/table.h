// The handle of one sorted table that a column family's levels hold. Making one opens nothing: a
// reader is opened through the table cache when the table is first read.
//
// A compaction replaces tables while scans and point reads still use them. The files of a replaced
// table therefore go with the last reference to its handle; if the process ends before, the next
// open sweeps them.
//
// Threads: any.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "peladb/common/db_error.h"
#include "peladb/table/table_meta.h"

namespace peladb {

class Comparator;
class TableCache;
class TableReader;
class TierStorage;
struct TableOpenRequest;

class Table {
 public:
  Table(TableMeta meta, TableOpenRequest request, std::shared_ptr<TableCache> cache);
  ~Table();
  Table(const Table&) = delete;
  Table& operator=(const Table&) = delete;

  // Its level is the one that it was first put in: a table can change levels without a new handle.
  const TableMeta& meta() const { return meta_; }
  uint64_t id() const { return meta_.id; }
  const std::string& klog_path() const;
  TierStorage& storage() const;

  Result<std::shared_ptr<const TableReader>> reader() const;
  // Whether any read so far, through this handle, got other bytes than were written.
  bool is_damaged() const;

  enum class End : uint8_t { Included, Excluded };
  // Whether it has any entry from `start` up to `end`; read only where its own range leaves that
  // open.
  Result<bool> holds_entry_in(std::string_view start, std::string_view end, End end_is) const;

  // Makes the table cache and the tier forget what they hold open for this table.
  void evict_reader() const;

  // Deletes the files once the last reference is gone. Call it only when the table has left the
  // levels and a MANIFEST without it is on disk.
  void mark_obsolete() const { obsolete_.store(true, std::memory_order_relaxed); }

  // The SHA-256 of its files, kept from whoever last had to read them whole; none before that.
  using Digest = std::array<char, 32>;
  std::optional<Digest> known_digest() const;
  void remember_digest(const Digest& digest) const;

 private:
  const TableMeta meta_;
  const std::unique_ptr<const TableOpenRequest> request_;
  const std::shared_ptr<TableCache> cache_;
  mutable std::atomic<bool> obsolete_{false};
  mutable std::mutex digest_mutex_;
  mutable std::optional<Digest> digest_;  // guarded by digest_mutex_
};

using TableRef = std::shared_ptr<const Table>;
using TableList = std::vector<TableRef>;

std::set<uint64_t> table_ids(const TableList& tables);

// Copies of the smallest first key and the largest last key; two empty keys for an empty list.
std::pair<std::string, std::string> table_key_span(const TableList& tables,
                                                   const Comparator& comparator);

}  // namespace peladb
