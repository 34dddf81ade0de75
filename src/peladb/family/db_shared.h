// What a column family, the flush workers and the compaction worker share with their database. Made
// once by an open and referenced by whatever may outlive the database handle.
//
// The references and plain fields are set before any thread starts and don't change afterwards.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "peladb/family/compaction_queue.h"
#include "peladb/family/flush_queue.h"

namespace peladb {

class BlockCache;
class FailStopLatch;
class TableCache;
class TierRegistry;

struct DbShared {
  std::shared_ptr<TierRegistry> tiers;
  std::shared_ptr<BlockCache> block_cache;
  std::shared_ptr<TableCache> table_cache;
  std::shared_ptr<FailStopLatch> latch;
  std::shared_ptr<std::atomic<uint64_t>> wal_sync_count;  // every log counts its syncs here
  std::optional<uint64_t> instance_nonce;  // which tables on a shared tier are this database's own
  bool read_only = false;

  std::atomic<uint64_t> next_cache_id{1};  // what the caches will know the next table handle by

  FlushQueue flush_queue;
  CompactionQueue compaction_queue;

  // Set once, when the database begins to close: stalled writers go on.
  std::atomic<bool> closing{false};
};

}  // namespace peladb
