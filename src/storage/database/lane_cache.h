// What was learnt about the terms of stored segments: their ids, document frequencies and bounds,
// their postings where these are few, and which terms a segment lacks. It spares repeated queries
// the reads of dictionary and statistics, and the scans that cost more to open than to read.
//
// A segment's reader opens the segment's terms once and asks them from then on, so that threads
// meet only at the segment they share. A full cache takes in few new terms
// (base/cache_admission.h), and for them forgets some of those that were not asked for lately.
//
// Threads: any number at once. Lifetime: SegmentTerms must not outlive the cache.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string_view>

#include "base/cache_admission.h"
#include "base/function_ref.h"
#include "storage/database/packed_terms.h"
#include "storage/format/segment_ref.h"

namespace korvel::storage {

class LaneCache;

class SegmentTerms {
 public:
  explicit SegmentTerms(LaneCache& cache) : cache_(cache) {}

  // None when nothing is known of the term.
  std::optional<TermEntry> find(std::string_view term, TermPart wanted);
  // For a caller that goes to the store.
  void count_miss() { misses_.fetch_add(1, std::memory_order_relaxed); }

  // The first that is known of a term. False when the cache is full and did not take it in.
  bool learn(std::string_view term, const TermEntry& entry);
  // Adds to what is known of a term, if anything is. `change` runs under the lock.
  void extend(std::string_view term, base::FunctionRef<void(TermEntry&)> change);

 private:
  friend class LaneCache;

  // Runs `change` on the terms under the lock, unless they are closed. Returns by how much they
  // shrank.
  uint64_t change_terms(base::FunctionRef<void()> change);
  // Closed terms know nothing and learn nothing any more.
  void close();

  // All that a look-up writes, in a cache line of its own: the rest stays shared between the cores.
  alignas(64) std::shared_mutex mutex_;  // guards terms_ and closed_
  std::atomic<uint64_t> hits_ = 0;

  alignas(64) LaneCache& cache_;
  PackedTerms terms_;
  bool closed_ = false;
  std::atomic<uint64_t> size_bytes_ = 0;  // of terms_; written under the lock
  std::atomic<uint64_t> misses_ = 0;
};

struct LaneCacheStats {
  uint64_t bytes = 0;
  uint64_t segments = 0;
  uint64_t hits = 0;
  uint64_t misses = 0;
  uint64_t evictions = 0;

  bool operator==(const LaneCacheStats&) const = default;
};

class LaneCache {
 public:
  static constexpr uint64_t DEFAULT_BUDGET_BYTES = 32ULL << 20;

  std::shared_ptr<SegmentTerms> open(const SegmentRef& segment);

  void set_budget(uint64_t bytes);

  // For a segment that is purged, or installed where another was. Its readers go on without a
  // cache: what they read before may be true no longer.
  void evict(const SegmentRef& segment);

  LaneCacheStats stats() const;

 private:
  friend class SegmentTerms;

  // An eviction leaves the cache in between, so that neither it nor what it makes room for counts
  // as an end to the shortage.
  static uint64_t full_at(uint64_t budget) { return budget - budget / 8; }
  static uint64_t evicted_to(uint64_t budget) { return budget - budget / 16; }

  bool has_room() const { return size_bytes_ <= full_at(budget_); }
  void evict_to_budget();

  // Taken before the lock of any SegmentTerms.
  mutable std::mutex mutex_;  // guards the fields up to evictions_
  std::map<SegmentRef, std::shared_ptr<SegmentTerms>> segments_;
  SegmentRef hand_;            // the segment that was last made to forget terms
  uint64_t retired_hits_ = 0;  // of segments that were evicted by name
  uint64_t retired_misses_ = 0;
  uint64_t evictions_ = 0;

  std::atomic<uint64_t> budget_ = DEFAULT_BUDGET_BYTES;
  std::atomic<uint64_t> size_bytes_ = 0;
  base::CacheAdmission admission_;
};

}  // namespace korvel::storage
