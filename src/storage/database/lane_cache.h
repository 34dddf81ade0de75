// What was learnt about the terms of stored segments: their ids, document frequencies and bounds,
// their postings where these are few, and which terms a segment lacks. It spares repeated queries
// the reads of dictionary and statistics, and the scans that cost more to open than to read.
//
// A segment's reader opens the segment's terms once and asks them from then on, so that threads
// meet only at the segment they share. When the budget is exceeded, the segments used least
// recently lose their postings, and their terms too where these weigh more or that is not enough;
// readers keep their reference and fill it again.
//
// Threads: any number at once. Lifetime: SegmentTerms must not outlive the cache.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/function_ref.h"
#include "index/unit_reader.h"
#include "storage/format/segment_ref.h"

namespace korvel::storage {

class KeptPostings;
class LaneCache;

struct TermEntry {
  bool absent = false;  // the segment lacks the term; the rest has no meaning
  bool bound_blocks_read = false;
  uint32_t term_id = 0;
  std::optional<uint64_t> document_frequency;  // none: not read yet
  // Once they are read: nullptr when the term has none.
  std::shared_ptr<const std::vector<index::BoundBlock>> bound_blocks;
  std::shared_ptr<const KeptPostings> postings;  // nullptr: not kept
};

class SegmentTerms {
 public:
  explicit SegmentTerms(LaneCache& cache) : cache_(cache) {}

  // None when nothing is known of the term.
  std::optional<TermEntry> find(std::string_view term);
  // For a caller that goes to the store.
  void count_miss() { misses_.fetch_add(1, std::memory_order_relaxed); }
  // Changes what is known of the term, beginning with an empty entry. `change` runs under the lock.
  void update(std::string_view term, base::FunctionRef<void(TermEntry&)> change);

 private:
  friend class LaneCache;

  struct Hash {
    using is_transparent = void;
    size_t operator()(std::string_view term) const { return std::hash<std::string_view>{}(term); }
  };
  using Terms = std::unordered_map<std::string, TermEntry, Hash, std::equal_to<>>;

  // Forgets everything; closed terms learn nothing any more.
  Terms clear(bool close);
  void forget_postings(std::vector<std::shared_ptr<const KeptPostings>>& dropped);

  // All that a look-up writes, in a cache line of its own: the rest stays shared between the cores.
  alignas(64) std::shared_mutex mutex_;  // guards terms_, with_postings_ and closed_
  std::atomic<uint64_t> hits_ = 0;

  alignas(64) LaneCache& cache_;
  std::atomic<uint64_t> last_used_ = 0;
  Terms terms_;
  std::vector<TermEntry*> with_postings_;
  bool closed_ = false;
  std::atomic<uint64_t> size_bytes_ = 0;  // written under the lock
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

  // The segment with the latest use may exceed it alone: up to twice the budget, and twice the
  // default one in any case.
  void set_budget(uint64_t bytes);

  // For a segment that is purged, or installed where another was. Its readers go on without a
  // cache: what they read before may be true no longer.
  void evict(const SegmentRef& segment);

  LaneCacheStats stats() const;

 private:
  friend class SegmentTerms;

  void evict_to_budget();

  // Taken before the lock of any SegmentTerms.
  mutable std::mutex mutex_;  // guards segments_, retired_hits_, retired_misses_ and evictions_
  std::unordered_map<SegmentRef, std::shared_ptr<SegmentTerms>> segments_;
  uint64_t retired_hits_ = 0;  // of segments that were evicted by name
  uint64_t retired_misses_ = 0;
  uint64_t evictions_ = 0;

  std::atomic<uint64_t> budget_ = DEFAULT_BUDGET_BYTES;
  std::atomic<uint64_t> size_bytes_ = 0;
  // Who makes the cache larger than this evicts. Above the budget while a segment alone exceeds it,
  // so that not every new term of it looks for others to evict.
  std::atomic<uint64_t> evict_above_ = DEFAULT_BUDGET_BYTES;
  // Advances by two with every update, so that a look-up lies between the updates around it without
  // having to write here.
  std::atomic<uint64_t> clock_ = 0;
};

}  // namespace korvel::storage
