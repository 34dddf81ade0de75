// What each namespace answered to its recent mutation ids, in memory and in the database.
//
// Threads: any. Its lock is never held across I/O.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/function_ref.h"
#include "base/named_mutex.h"
#include "server/state/write_gate.h"
#include "storage/format/dedup_state.h"

namespace peladb {
class Txn;
}
namespace korvel::storage {
class StorageDb;
}

namespace korvel::server {

class DedupTable {
 public:
  // `history` is the number of ids that a namespace keeps after a seal.
  DedupTable(storage::StorageDb& storage, uint64_t history);

  // Takes over the newest of the stored records.
  Status load(const WriteGate& gate);

  Result<std::optional<storage::DedupRecord>> find(const WriteGate& gate,
                                                   const std::string& mutation_id);
  // It is durable before it can be found.
  Status record(const WriteGate& gate, storage::DedupRecord record);

  // For a write that is not stored, by its first document: forgets its id, if that is known, in one
  // commit with whatever `also` adds.
  Status withdraw(const WriteGate& gate, const index::DocVersionId& first,
                  base::FunctionRef<void(peladb::Txn&)> also);

  // The first document of each write whose id is known, ascending.
  Result<std::vector<index::DocVersionId>> first_documents(const std::string& name);

  // Forgets all but the newest ids. A failure is logged: it only leaves records behind.
  void trim_dedup(const std::string& name);

  // For a namespace whose stored records a checkpoint has dropped.
  Status forget(const WriteGate& gate);
  // Removes the ids of writes under an epoch up to `epoch_max`, from the database too.
  Status remove_through_epoch(const WriteGate& gate, uint64_t epoch_max);

 private:
  using Records = std::unordered_map<std::string, storage::DedupRecord>;  // by mutation id

  // Oldest first.
  Result<std::vector<std::string>> ids_beyond_history(const std::string& name);
  // The ids are forgotten even if their stored records stay.
  Status remove(const std::string& name, const storage::DedupChange& change);

  storage::StorageDb& storage_;
  const uint64_t history_;

  base::NamedMutex lock_{"dedup"};
  std::map<std::string, Records, std::less<>> records_;
};

}  // namespace korvel::server
