// The reading half of the bucket's write-ahead log: replay, and truncation after a seal. It
// remembers the highest document of each object that this node has put or fetched, so that a
// truncation need not fetch it again.
//
// Threads: any. No lock is held across a request.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "server/bucket/bucket.h"
#include "server/bucket/wal_object.h"
#include "server/common/tail_record.h"
#include "server/lease/lease_backend.h"

namespace korvel::server {

struct FetchedWalObject {
  WalKey name;
  std::string bytes;
};

// The objects of a namespace's log that came before `fence`, in order. One that has vanished since
// the listing is left out: a root that is read after this call covers it.
Result<std::vector<FetchedWalObject>> fetch_wal(const Bucket& bucket, const std::string& name,
                                                const std::optional<Fence>& fence);

class WalReader {
 public:
  explicit WalReader(const Bucket& bucket) : bucket_(bucket) {}

  // The documents numbered `floor` and higher, in order of identity, each once. A batch that holds
  // documents of another epoch than its object's is refused with a line on stderr.
  Result<std::vector<TailDoc>> replay_wal(const std::string& name,
                                          std::vector<FetchedWalObject> objects, uint64_t floor);

  Status truncate_wal(const std::string& name, uint64_t epoch, uint64_t watermark);

  // Of an object that this node has put.
  void note_object(const std::string& name, std::string key, std::span<const std::string> batches);
  void forget(const std::string& name);

 private:
  // By key; none for an object without documents.
  using HighestSeqs = std::map<std::string, std::optional<uint64_t>>;

  HighestSeqs take_known(const std::string& name);
  void remember(const std::string& name, HighestSeqs objects);

  const Bucket& bucket_;
  std::mutex mutex_;
  std::map<std::string, HighestSeqs> known_;  // by namespace
};

}  // namespace korvel::server
