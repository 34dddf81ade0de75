// What the engine knows about one sorted table without opening it; the MANIFEST stores it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace peladb {

struct TableMeta {
  // Wall-clock nanoseconds since the Unix epoch at which the newest entries were written as a
  // table.
  std::optional<uint64_t> created_at;
  std::string smallest;  // first and last user key
  std::string largest;
  std::optional<std::string> partition;  // the partition of all its keys; set by compaction
  std::optional<std::string> tier;       // absent: the database directory
  std::optional<std::string> object;     // its name on a shared tier
  uint64_t id = 0;                       // unique in the database; names the files
  uint64_t entries = 0;
  uint64_t tombstones = 0;
  uint64_t max_seq = 0;
  uint64_t klog_bytes = 0;  // the key file
  uint64_t vlog_bytes = 0;  // the value log; 0 = none
  uint32_t level = 0;

  uint64_t size_bytes() const { return klog_bytes + vlog_bytes; }

  friend bool operator==(const TableMeta&, const TableMeta&) = default;
};

}  // namespace peladb
