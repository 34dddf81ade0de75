// What crash tests write and look for: lanes, each a writer with keys of its own whose n-th commit
// is always the same. So after a crash a lane must hold exactly its acknowledged commits, and
// perhaps the one that was under way. A lane of several families spreads its keys over them, so
// half a commit shows as well.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <random>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <fmt/format.h>

#include "base/result.h"
#include "peladb/db.h"
#include "peladb/ingestion.h"
#include "peladb/part.h"

namespace peladb::test_lanes {

using Content = std::map<std::string, std::string>;

struct Write {
  std::string key;
  std::optional<std::string> value;  // none for a deletion
};

inline std::vector<Write> writes_of(size_t lane, uint64_t commit) {
  std::mt19937_64 random(lane * 1'000'003 + commit);
  std::vector<Write> writes;
  for (uint64_t count = 1 + random() % 8; count > 0; --count) {
    Write write{fmt::format("{}/{:03}", lane, random() % 150), std::nullopt};
    if (random() % 3 != 0) {
      write.value = fmt::format("{} {}", commit, std::string(random() % 10 == 0 ? 2000 : 50, 'x'));
    }
    writes.push_back(std::move(write));
  }
  return writes;
}

inline void apply(size_t lane, uint64_t commit, Content& content) {
  for (const Write& write : writes_of(lane, commit)) {
    content.erase(write.key);
    if (write.value) content.emplace(write.key, *write.value);
  }
}

// Small tables and memtables, so that a few hundred commits go through all levels.
inline ColumnFamilyConfig small_config(SyncMode sync_mode) {
  ColumnFamilyConfig config;
  config.write_buffer_size = 20'000;
  config.value_log_threshold = 1'000;
  config.l1_base_bytes = 100'000;
  config.target_file_size = 20'000;
  config.sync_mode = sync_mode;
  return config;
}

inline PartitionRange partition_of(size_t lane) {
  return {std::to_string(lane), fmt::format("{}/", lane), fmt::format("{}0", lane)};
}

// The same with a partition for each lane, which moves to the tier "cold" as soon as it can.
inline ColumnFamilyConfig partitioned_config(SyncMode sync_mode, size_t lanes) {
  ColumnFamilyConfig config = small_config(sync_mode);
  for (size_t lane = 0; lane < lanes; ++lane) {
    config.partition_rules.push_back({partition_of(lane).start, partition_of(lane).name});
  }
  config.tier_rules = {{"", "cold", {}}};
  return config;
}

using Families = std::span<const ColumnFamilyRef>;

inline size_t family_of(std::string_view key, Families families) {
  return static_cast<size_t>(key.back()) % families.size();
}

inline Status commit_in_txn(Db& db, Families families, const std::vector<Write>& writes) {
  Txn txn = db.begin_txn(IsolationLevel::ReadCommitted);
  for (const auto& [key, value] : writes) {
    txn.stage_write(families[family_of(key, families)], key, value.value_or(""), 0, !value);
  }
  return txn.commit();
}

inline Status ingest(Db& db, Families families, const std::vector<Write>& writes) {
  std::map<std::string, std::optional<std::string>> newest;
  for (const Write& write : writes) newest.insert_or_assign(write.key, write.value);
  std::vector<Ingestion> ingestions;
  for (const ColumnFamilyRef& family : families) {
    KORVEL_TRY(ingestion, db.begin_ingestion(family));
    ingestions.push_back(std::move(ingestion));
  }
  for (const auto& [key, value] : newest) {
    KORVEL_TRY_VOID(ingestions[family_of(key, families)].put(key, value.value_or(""), {}, !value));
  }
  return Ingestion::finish_all(ingestions);
}

// Every 16th commit is an ingestion.
inline Status commit(Db& db, Families families, size_t lane, uint64_t commit) {
  const std::vector<Write> writes = writes_of(lane, commit);
  return commit % 16 == 0 ? ingest(db, families, writes) : commit_in_txn(db, families, writes);
}

inline Result<Content> read_lane(Db& db, Families families, size_t lane) {
  const std::string low = fmt::format("{}/", lane);
  const std::string high = fmt::format("{}0", lane);  // '0' follows '/'
  Txn txn = db.begin_txn(IsolationLevel::Snapshot);
  Content content;
  for (const ColumnFamilyRef& family : families) {
    DbIterator scan = txn.range(family, Bound::included(low), Bound::excluded(high));
    for (scan.seek_to_first(); scan.valid(); scan.next()) content.emplace(scan.key(), scan.value());
    if (scan.status()) return std::unexpected(*scan.status());
  }
  return content;
}

// For the message of a failed comparison.
inline std::string first_difference(const Content& found, const Content& expected) {
  for (const auto& [key, value] : expected) {
    const auto other = found.find(key);
    if (other == found.end()) return fmt::format("{} is missing", key);
    if (other->second != value) {
      return fmt::format("{} has {:.20}, not {:.20}", key, other->second, value);
    }
  }
  for (const auto& [key, value] : found) {
    if (!expected.contains(key)) return fmt::format("{} came back with {:.20}", key, value);
  }
  return "nothing";
}

}  // namespace peladb::test_lanes
