// Makes the tails survive a restart: one record in the family w_tail for each accepted write, under
// the namespace and the seq of its first document. What each record covers is kept in memory, so
// that pruning reads nothing.
//
// Threads: any. The caller holds the namespace's write gate, except for prune() and compaction.
#pragma once

#include <cstdint>
#include <functional>
#include <limits>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "server/common/server_error.h"
#include "server/common/tail_record.h"

namespace peladb {
class Txn;
}
namespace korvel::storage {
class StorageDb;
}

namespace korvel::server {

// Of a write that has a record.
struct JournaledWrite {
  index::DocVersionId first;
  index::DocVersionId last;
  uint64_t wall_ms;  // when it was made
};

class TailJournal {
 public:
  static constexpr uint64_t ANY = std::numeric_limits<uint64_t>::max();

  explicit TailJournal(storage::StorageDb& storage) : storage_(storage) {}

  // Those that have a record.
  Result<std::vector<std::string>> namespaces() const;

  // The documents of all records. A record that does not decode is an error, never skipped.
  // Records that were stored before this process started can be pruned only after they were read.
  Result<std::vector<TailDoc>> read(std::string_view name);

  // Those with a document at or above `seq_min`, ascending.
  std::vector<JournaledWrite> writes_from(std::string_view name, uint64_t seq_min) const;
  // The one that this document belongs to.
  std::optional<JournaledWrite> write_of(std::string_view name,
                                         const index::DocVersionId& version) const;

  // `record` is the encoding of `docs`. It replaces the record of a write that failed after it was
  // stored, if that began at the same seq. Without documents nothing is written.
  Status append(std::string_view name, std::span<const TailDoc> docs, std::string_view record);

  struct Part {
    uint64_t seq_min = 0;
    uint64_t seq_end = ANY;  // exclusive
    uint64_t epoch_max = ANY;
  };
  // Removes, in one commit, the records that end in this part, but for the writes that begin with
  // one of `spared`, which ascends.
  Status prune(std::string_view name, const Part& part,
               std::span<const index::DocVersionId> spared = {});

  // Commits a transaction with what its argument adds.
  using Commit = base::FunctionRef<Status(base::FunctionRef<void(peladb::Txn&)>)>;
  // Removes the record that begins with this document, if there is one. Either way it calls
  // `commit`, which may add more.
  Status remove_write(std::string_view name, const index::DocVersionId& first, Commit commit);
  Status remove_write(std::string_view name, const index::DocVersionId& first);
  // Removes all records, read or not, sound or not.
  Status clear(std::string_view name);

  // Compacting rewrites all that lives, so it is done only if more than that has been removed.
  Status compact_if_mostly_dead();

 private:
  struct Extent {
    uint64_t seq_end = 0;
    uint64_t epoch = 0;
    uint64_t wall_ms = 0;
    uint64_t bytes = 0;

    static Extent of(std::span<const TailDoc> docs, std::string_view record);
    JournaledWrite write(uint64_t first_seq) const {
      return {{epoch, first_seq}, {epoch, seq_end - 1}, wall_ms};
    }
  };
  using Extents = std::map<uint64_t, Extent>;  // by the seq in the key

  void remember(std::string_view name, uint64_t first_seq, Extent extent);
  std::vector<uint64_t> ending_in(std::string_view name, const Part& part,
                                  std::span<const index::DocVersionId> spared) const;
  Status remove(std::string_view name, std::span<const uint64_t> first_seqs);
  Status remove(std::string_view name, std::span<const uint64_t> first_seqs, Commit commit);
  Status commit_alone(base::FunctionRef<void(peladb::Txn&)> stage);

  storage::StorageDb& storage_;

  // Held from choosing records until they are removed. A key is used again only after clear() or
  // read(), which take it too: a slow prune can't hit the new record.
  std::mutex removal_mutex_;
  mutable std::mutex mutex_;  // guards the fields below; taken after removal_mutex_
  std::map<std::string, Extents, std::less<>> extents_;
  uint64_t live_bytes_ = 0;
  uint64_t removed_bytes_ = 0;  // since the last compaction
};

}  // namespace korvel::server
