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
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "server/common/server_error.h"
#include "server/common/tail_record.h"

namespace korvel::storage {
class StorageDb;
}

namespace korvel::server {

class TailJournal {
 public:
  // For the bounds of prune().
  static constexpr uint64_t ANY = std::numeric_limits<uint64_t>::max();

  explicit TailJournal(storage::StorageDb& storage) : storage_(storage) {}

  // Those that have a record.
  Result<std::vector<std::string>> namespaces() const;

  // The documents of all records. A record that does not decode is an error, never skipped.
  // Records that were stored before this process started can be pruned only after they were read.
  Result<std::vector<TailDoc>> read(std::string_view name);

  // The version of the last document of each record that reaches `seq_min`, ascending by seq.
  std::vector<index::DocVersionId> ends_from(std::string_view name, uint64_t seq_min) const;

  // `record` is the encoding of `docs`. It replaces the record of a write that failed after it was
  // stored, if that began at the same seq. Without documents nothing is written.
  Status append(std::string_view name, std::span<const TailDoc> docs, std::string_view record);

  // Removes, in one commit, the records whose documents all lie below `seq_end` and were written
  // under an epoch up to `epoch_max`.
  Status prune(std::string_view name, uint64_t seq_end, uint64_t epoch_max);
  // Removes the record that begins with this document, if there is one.
  Status remove_write(std::string_view name, const index::DocVersionId& first);
  // Removes all records, read or not, sound or not.
  Status clear(std::string_view name);

  // Compacting rewrites all that lives, so it is done only if more than that has been removed.
  Status compact_if_mostly_dead();

 private:
  struct Extent {
    uint64_t seq_end = 0;
    uint64_t epoch = 0;
    uint64_t bytes = 0;

    static Extent of(std::span<const TailDoc> docs, std::string_view record);
  };
  using Extents = std::map<uint64_t, Extent>;  // by the seq in the key

  void remember(std::string_view name, uint64_t first_seq, Extent extent);
  std::vector<uint64_t> covered(std::string_view name, uint64_t seq_end, uint64_t epoch_max);
  Status remove(std::string_view name, std::span<const uint64_t> first_seqs);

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
