// The decoded bases of stored segments, which every query needs before it reads a term: their
// documents' metadata and filters. Kept within a budget of bytes; the oldest base goes first,
// unless it was used since it was last looked at.
//
// A segment's content never changes, but its slot can be purged and installed again. So whoever
// loads a base takes the cache's generation() first and hands it to insert(), which drops what was
// read before the last evict().
//
// Threads: any number at once; a hit touches only the calling thread's stripe.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "peladb/common/striped.h"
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
    Entry(SegmentRef segment, std::shared_ptr<const SegmentBase> base, uint64_t size_bytes)
        : segment(std::move(segment)), base(std::move(base)), size_bytes(size_bytes) {}

    const SegmentRef segment;
    const std::shared_ptr<const SegmentBase> base;
    const uint64_t size_bytes;
    std::atomic<bool> was_used = false;
  };
  using Entries = std::list<Entry>;

  // A stripe's way to an entry; it goes before the entry does.
  struct Shortcut {
    std::shared_ptr<const SegmentBase> base;  // with a reference count of its own
    std::atomic<bool>* was_used;

    std::shared_ptr<const SegmentBase> use() const;
  };
  struct alignas(peladb::STRIPE_ALIGNMENT) Stripe {
    std::mutex mutex;  // guards shortcuts; taken after mutex_
    std::unordered_map<SegmentRef, Shortcut> shortcuts;
  };

  void drop(const SegmentRef& segment, Entries& dropped);
  void evict_to_budget(size_t entries_min, Entries& dropped);

  std::array<Stripe, peladb::STRIPES> stripes_;

  mutable std::mutex mutex_;  // guards everything below
  Entries entries_;           // the next to go at the back
  std::unordered_map<SegmentRef, Entries::iterator> by_segment_;
  uint64_t budget_ = DEFAULT_BUDGET_BYTES;
  uint64_t size_bytes_ = 0;
  uint64_t generation_ = 0;
};

}  // namespace korvel::storage
