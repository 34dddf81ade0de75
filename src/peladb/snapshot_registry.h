// The sequences that somebody still reads at, and what compaction may therefore drop.
//
// A reader registers before it reads, and compaction takes its limit under the same mutex, so a
// version that a registered reader can see is never dropped. An unfinished bulk ingestion counts
// like a snapshot for its own family: a deletion newer than its reserved sequence has to survive
// until the ingested tables are installed, or the keys it deletes would come back.
//
// Threads: any.
#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "peladb/sequences.h"

namespace peladb {

class ColumnFamily;

class SnapshotRegistry {
 public:
  explicit SnapshotRegistry(Sequences& sequences) : sequences_(sequences) {}

  // Registers the visible sequence, or `floor` when that is higher, and returns what it registered.
  uint64_t acquire(uint64_t floor = 0);
  void release(uint64_t sequence);

  // Reserves one sequence for a bulk ingestion into `family`, publishes it at once and keeps
  // compactions of the family from dropping deletions above it until release_ingestion().
  uint64_t acquire_ingestion(const ColumnFamily* family);
  void release_ingestion(const ColumnFamily* family, uint64_t sequence);

  // Of the versions of a key at or below this sequence, only the newest is ever read again. A job
  // takes its limit before it looks at the tables and memtables it works on.
  uint64_t compaction_limit(const ColumnFamily* family) const;

  // How many registrations stand at `sequence`.
  uint32_t count(uint64_t sequence) const;

 private:
  struct Snapshot {
    uint64_t sequence;
    uint32_t count;
  };
  struct OpenIngestion {
    const ColumnFamily* family;
    uint64_t sequence;
  };

  Sequences& sequences_;
  mutable std::mutex mutex_;  // guards the fields below
  // Ascending. New snapshots are nearly always the newest, so both ends are cheap.
  std::vector<Snapshot> snapshots_;
  std::vector<OpenIngestion> ingestions_;
};

// A registration that ends with its scope.
class RegisteredSnapshot {
 public:
  explicit RegisteredSnapshot(SnapshotRegistry& registry, uint64_t floor = 0)
      : registry_(registry), sequence_(registry.acquire(floor)) {}
  ~RegisteredSnapshot() { registry_.release(sequence_); }
  RegisteredSnapshot(const RegisteredSnapshot&) = delete;
  RegisteredSnapshot& operator=(const RegisteredSnapshot&) = delete;

  uint64_t sequence() const { return sequence_; }

 private:
  SnapshotRegistry& registry_;
  uint64_t sequence_;
};

}  // namespace peladb
