// The sequences that somebody still reads at, and what compaction may therefore drop.
//
// A reader registers before it reads, in one step with looking up the visible sequence, and
// compaction takes its limit through the same locks, so a version that a registered reader can see
// is never dropped. An unfinished bulk ingestion counts like a snapshot for its own family: a
// deletion newer than its reserved sequence has to survive until the ingested tables are installed,
// or the keys it deletes would come back.
//
// Threads: any. Every thread registers in a stripe of its own, since each read transaction does.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <vector>

#include "peladb/common/striped.h"
#include "peladb/sequences.h"

namespace peladb {

class ColumnFamily;

class SnapshotRegistry {
 public:
  struct Snapshot {
    uint64_t sequence;
    uint32_t stripe;  // where release() finds it, on whichever thread
  };

  explicit SnapshotRegistry(Sequences& sequences) : sequences_(sequences) {}

  // Registers the visible sequence, or `floor` when that is higher.
  Snapshot acquire(uint64_t floor = 0);
  void release(Snapshot snapshot);

  // Reserves one sequence for a bulk ingestion into `family`, publishes it at once and keeps
  // compactions of the family from dropping deletions above it until release_ingestion().
  uint64_t acquire_ingestion(const ColumnFamily* family);
  void release_ingestion(const ColumnFamily* family, uint64_t sequence);

  // Of the versions of a key at or below this sequence, only the newest is ever read again. A job
  // takes its limit before it looks at the tables and memtables it works on.
  uint64_t compaction_limit(const ColumnFamily* family) const;

  // How many registrations stand at `sequence`.
  uint64_t count(uint64_t sequence) const;

 private:
  struct Registered {
    uint64_t sequence;
    uint32_t count;
  };
  struct alignas(STRIPE_ALIGNMENT) Stripe {
    mutable std::mutex mutex;
    // Ascending. New snapshots are nearly always the newest, so both ends are cheap.
    std::vector<Registered> snapshots;
  };
  struct OpenIngestion {
    const ColumnFamily* family;
    uint64_t sequence;
  };

  Sequences& sequences_;
  std::array<Stripe, STRIPES> stripes_;
  mutable std::mutex ingestions_mutex_;
  std::vector<OpenIngestion> ingestions_;  // guarded by ingestions_mutex_
};

// A registration that ends with its scope.
class RegisteredSnapshot {
 public:
  explicit RegisteredSnapshot(SnapshotRegistry& registry, uint64_t floor = 0)
      : registry_(registry), snapshot_(registry.acquire(floor)) {}
  ~RegisteredSnapshot() { registry_.release(snapshot_); }
  RegisteredSnapshot(const RegisteredSnapshot&) = delete;
  RegisteredSnapshot& operator=(const RegisteredSnapshot&) = delete;

  uint64_t sequence() const { return snapshot_.sequence; }

 private:
  SnapshotRegistry& registry_;
  SnapshotRegistry::Snapshot snapshot_;
};

}  // namespace peladb
