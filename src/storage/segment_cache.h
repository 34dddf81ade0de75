// The two caches that spare queries from decoding the same parts of stored segments again: the base
// of a segment (its documents' metadata and filters), and what was learnt about its terms. Both
// keep within a budget of bytes by dropping whole segments, the one used least recently first.
//
// Threads: any number at once; each cache has one mutex, held only for the map's own work.
//
// A segment's content never changes, but its slot can be purged and installed again, and "this term
// is absent" may be true in between. So who fills a cache takes its generation() before reading
// from the store and hands it to insert(), which drops what was read before the last evict().
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>

#include "storage/segment_ref.h"

namespace korvel::storage {

struct SegmentBase;
struct TermEntry;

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

  // nullptr when nothing is known of the term; a hit is counted.
  std::shared_ptr<const TermEntry> get(const SegmentRef& segment, std::string_view term);
  // For a caller that goes to the store.
  void count_miss();

  // Replaces what was known of the term.
  void insert(const SegmentRef& segment, std::string_view term,
              std::shared_ptr<const TermEntry> entry, uint64_t size_bytes, uint64_t generation);

  uint64_t generation() const;
  void set_budget(uint64_t bytes);
  void evict(const SegmentRef& segment);
  LaneCacheStats stats() const;

 private:
  struct TermHash {
    using is_transparent = void;
    size_t operator()(std::string_view term) const { return std::hash<std::string_view>{}(term); }
  };
  struct Term {
    std::shared_ptr<const TermEntry> entry;
    uint64_t size_bytes = 0;
  };
  struct Segment {
    SegmentRef segment;
    std::unordered_map<std::string, Term, TermHash, std::equal_to<>> terms;
    uint64_t size_bytes = 0;
  };

  void evict_to_budget(std::list<Segment>& dropped);

  mutable std::mutex mutex_;     // guards everything below
  std::list<Segment> segments_;  // the one used last in front
  std::unordered_map<SegmentRef, std::list<Segment>::iterator> by_segment_;
  uint64_t budget_ = DEFAULT_BUDGET_BYTES;
  uint64_t size_bytes_ = 0;
  uint64_t generation_ = 0;
  uint64_t hits_ = 0;
  uint64_t misses_ = 0;
  uint64_t evictions_ = 0;
};

}  // namespace korvel::storage
