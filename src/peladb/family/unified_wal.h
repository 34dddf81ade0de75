// The one log of a database with the unified layout. A commit is one frame in it, whatever families
// it writes to, and each key there has its family's id in front, 8 bytes big-endian.
//
// In memory each family keeps its share in a memtable of its own, in its own key order; the shares
// are rotated and flushed together. So reads, conflict checks and compactions are the same in both
// layouts.
//
// Threads: any may write; add_family() and open() are called by one at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "peladb/common/db_error.h"
#include "peladb/common/options.h"
#include "peladb/family/family_writes.h"

namespace peladb {

class RotatingLog;
struct DbShared;

class UnifiedWal {
 public:
  UnifiedWal(const std::shared_ptr<DbShared>& shared, const Options& options);

  // What the families are made with.
  const std::shared_ptr<RotatingLog>& log() const { return log_; }
  void add_family(std::shared_ptr<ColumnFamily> family);

  // Replays the logs into the families added so far, which are all that the MANIFEST lists, and
  // starts the next one. Returns the highest sequence, 0 without records.
  Result<uint64_t> open();

  // Logs all records together, then makes them readable. After a failure none of them is.
  Status write_batch(std::span<const FamilyWrites> commit);

 private:
  const std::string dir_;
  const std::shared_ptr<RotatingLog> log_;
  std::vector<std::shared_ptr<ColumnFamily>> families_;
};

}  // namespace peladb
