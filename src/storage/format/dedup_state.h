// What a namespace remembers of the mutations it applied, and the digest over all of it, the dedup
// root. Every change is committed together with the root it leads to, so that a region's manifest
// can name the exact state of its checkpoint.
//
// The records are kept as one string in the digest's own form: each write with a mutation id hashes
// all of them.
//
// Threads: one at a time; StorageDb's DedupStates holds the lock.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/digest.h"
#include "base/hash.h"
#include "index/stored_document.h"

namespace korvel::storage {

// What a write answered, by the idempotency token that its client chose.
struct DedupRecord {
  std::string mutation_id;
  std::vector<index::DocVersionId> doc_versions{};  // in write order
  uint64_t first_log_position = 0;                  // of the first of them
  uint32_t documents_written = 0;
  bool sealed_segment = false;

  bool operator==(const DedupRecord&) const = default;
};

// Deletes come after puts: an id in both is gone.
struct DedupChange {
  std::vector<DedupRecord> puts{};
  std::vector<std::string> deletes{};
  std::optional<std::string> watermark{};  // replaces the stored one

  bool empty() const { return puts.empty() && deletes.empty() && !watermark; }
};

class DedupState {
 public:
  DedupState(std::string namespace_name, const std::vector<DedupRecord>& records,
             std::optional<std::string> watermark);

  // The root that apply(change) leads to; hashes all records.
  base::ContentDigest root_after(const DedupChange& change) const;
  void apply(const DedupChange& change);

  std::vector<std::string> mutation_ids() const;

 private:
  // Ids with their new records; an empty one stands for removal.
  using Edits = std::map<std::string, std::string, std::less<>>;
  static Edits edits_of(const DedupChange& change);

  void replace(std::string_view id, std::string_view record);
  void merge(const Edits& edits);

  std::string_view id_at(size_t index) const;
  // Behind the last record: where it ends.
  size_t start_of(size_t index) const {
    return index < starts_.size() ? starts_[index] : records_.size();
  }
  // The first record whose id is not below `id`.
  size_t lower_bound(std::string_view id) const;

  std::string namespace_name_;
  std::string records_;         // in the order of their ids
  std::vector<size_t> starts_;  // where each begins
  std::optional<std::string> watermark_;
};

// The dedup states in memory, one a namespace, each with the lock that is held from computing a
// root to its commit. Who needs several takes them in the order of the names.
class DedupStates {
 public:
  struct Entry {
    std::mutex mutex;
    // What is committed; none: not read from the store yet. Most namespaces need their root only.
    std::optional<base::ContentDigest> root;
    std::optional<DedupState> state;
  };

  // Entries stay as long as the database.
  Entry& entry(std::string_view namespace_name);

 private:
  std::mutex mutex_;  // guards the map, not its entries
  std::map<std::string, Entry, std::less<>> entries_;
};

}  // namespace korvel::storage
