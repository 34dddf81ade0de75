// A part is the tables of one partition in one column family: the unit in which data moves to
// another tier, and from one database to another without being rewritten. One database publishes a
// part on a shared tier and exports its PartManifest; another attaches that and reads the tables
// where they lie.
//
// Plain values and functions, for any thread.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace peladb {

using PartDigest = std::array<char, 32>;  // SHA-256

struct PartTable {
  std::string smallest;  // first and last user key
  std::string largest;
  std::optional<std::string> tier;    // none: the directory of the exporting database
  std::optional<std::string> object;  // its name on a shared tier, without ".klog" or ".vlog"
  uint64_t id = 0;                    // in the exporting database
  uint64_t max_seq = 0;
  uint64_t entries = 0;
  uint64_t klog_bytes = 0;
  uint64_t vlog_bytes = 0;  // 0 = no value log
  PartDigest digest{};      // of the key file followed by the value log

  friend bool operator==(const PartTable&, const PartTable&) = default;
};

struct PartManifest {
  std::string column_family;
  std::string partition;
  std::string tier;               // of all its tables; empty when they have none in common
  std::vector<PartTable> tables;  // by the bytes of `smallest`, then by id; they may overlap
  PartDigest digest{};            // part_manifest_digest() of the tables

  friend bool operator==(const PartManifest&, const PartManifest&) = default;
};

// The same for the same data, wherever the tables lie and whatever their numbers.
PartDigest part_manifest_digest(std::span<const PartTable> tables);

// A partition whose keys are one range.
struct PartitionRange {
  std::string name;   // as the family's partition scheme calls it
  std::string start;  // included
  std::string end;    // excluded
};

struct TieredTable {
  std::string column_family;
  std::string smallest;  // the first key
  std::string tier;
  std::optional<std::string> object;  // on a shared tier
};

}  // namespace peladb
