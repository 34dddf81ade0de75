// The decoded bases of stored segments, which every query needs before it reads a term: their
// documents' metadata and filters. Kept within a budget of bytes; the base used least recently goes
// first.
//
// A segment's content never changes, but its slot can be purged and installed again. So whoever
// loads a base takes the cache's generation() first and hands it to insert(), which drops what was
// read before the last evict().
//
// Threads: any number at once; one mutex, held only for the map's own work.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "storage/format/segment_ref.h"

namespace korvel::storage {

struct SegmentBase;

class SegmentBaseCache {
 public:
  static constexpr uint64_t DEFAULT_BUDGET_BYTES = 192ULL << 20;

  // nullptr when it isn't there.
  std::shared_ptr<const SegmentBase> find(const SegmentRef& segment);

  // `size_bytes` is charged against the budget. The segment inserted last always stays.
  void insert(const SegmentRef& segment, std::shared_ptr<const SegmentBase> base,
              uint64_t size_bytes, uint64_t generation);

  uint64_t generation() const;
  void set_budget(uint64_t bytes);
  void evict(const SegmentRef& segment);

 private:
  struct Entry {
    SegmentRef segment;
    std::shared_ptr<const SegmentBase> base;
    uint64_t size_bytes;
  };

  void evict_to_budget(std::list<Entry>& dropped);

  mutable std::mutex mutex_;  // guards everything below
  std::list<Entry> entries_;  // the one used last in front
  std::unordered_map<SegmentRef, std::list<Entry>::iterator> by_segment_;
  uint64_t budget_ = DEFAULT_BUDGET_BYTES;
  uint64_t size_bytes_ = 0;
  uint64_t generation_ = 0;
};

}  // namespace korvel::storage
