#include "storage/database/lane_cache.h"

#include <algorithm>
#include <utility>

#include "storage/database/kept_postings.h"

namespace korvel::storage {
namespace {

constexpr uint64_t ENTRY_BYTES = 40;

uint64_t size_of(std::string_view term, const TermEntry& entry) {
  const uint64_t blocks =
      entry.bound_blocks == nullptr ? 0 : entry.bound_blocks->size() * sizeof(index::BoundBlock);
  const uint64_t postings = entry.postings == nullptr ? 0 : entry.postings->size_bytes();
  return term.size() + ENTRY_BYTES + blocks + postings;
}

}  // namespace

std::optional<TermEntry> SegmentTerms::find(std::string_view term) {
  const std::shared_lock lock(mutex_);
  const auto found = terms_.find(term);
  if (found == terms_.end()) return std::nullopt;
  hits_.fetch_add(1, std::memory_order_relaxed);
  const uint64_t now = cache_.clock_.load(std::memory_order_relaxed) + 1;
  if (last_used_.load(std::memory_order_relaxed) != now) {
    last_used_.store(now, std::memory_order_relaxed);
  }
  return found->second;
}

void SegmentTerms::update(std::string_view term, base::FunctionRef<void(TermEntry&)> change) {
  {
    const std::lock_guard lock(mutex_);
    if (closed_) return;
    auto found = terms_.find(term);
    uint64_t old_bytes = 0;
    if (found == terms_.end()) {
      found = terms_.emplace(term, TermEntry()).first;
    } else {
      old_bytes = size_of(term, found->second);
    }
    const bool had_postings = found->second.postings != nullptr;
    change(found->second);
    if (!had_postings && found->second.postings != nullptr) {
      with_postings_.push_back(&found->second);
    }
    const uint64_t growth = size_of(term, found->second) - old_bytes;
    size_bytes_.fetch_add(growth, std::memory_order_relaxed);
    cache_.size_bytes_.fetch_add(growth, std::memory_order_relaxed);
    last_used_.store(cache_.clock_.fetch_add(2, std::memory_order_relaxed) + 2,
                     std::memory_order_relaxed);
  }
  if (cache_.size_bytes_.load(std::memory_order_relaxed) >
      cache_.evict_above_.load(std::memory_order_relaxed)) {
    cache_.evict_to_budget();
  }
}

SegmentTerms::Terms SegmentTerms::clear(bool close) {
  const std::lock_guard lock(mutex_);
  closed_ = closed_ || close;
  cache_.size_bytes_.fetch_sub(size_bytes_.exchange(0, std::memory_order_relaxed),
                               std::memory_order_relaxed);
  with_postings_.clear();
  return std::exchange(terms_, {});
}

void SegmentTerms::forget_postings(std::vector<std::shared_ptr<const KeptPostings>>& dropped) {
  const std::lock_guard lock(mutex_);
  uint64_t bytes = 0;
  for (TermEntry* entry : with_postings_) {
    bytes += entry->postings->size_bytes();
    dropped.push_back(std::move(entry->postings));
  }
  with_postings_.clear();
  size_bytes_.fetch_sub(bytes, std::memory_order_relaxed);
  cache_.size_bytes_.fetch_sub(bytes, std::memory_order_relaxed);
}

std::shared_ptr<SegmentTerms> LaneCache::open(const SegmentRef& segment) {
  const std::lock_guard lock(mutex_);
  std::shared_ptr<SegmentTerms>& terms = segments_[segment];
  if (terms == nullptr) terms = std::make_shared<SegmentTerms>(*this);
  return terms;
}

void LaneCache::set_budget(uint64_t bytes) {
  budget_ = bytes;
  evict_to_budget();
}

void LaneCache::evict(const SegmentRef& segment) {
  std::shared_ptr<SegmentTerms> terms;
  {
    const std::lock_guard lock(mutex_);
    const auto found = segments_.find(segment);
    if (found == segments_.end()) return;
    terms = std::move(found->second);
    segments_.erase(found);
    retired_hits_ += terms->hits_;
    retired_misses_ += terms->misses_;
  }
  terms->clear(true);
}

LaneCacheStats LaneCache::stats() const {
  const std::lock_guard lock(mutex_);
  LaneCacheStats stats{.bytes = size_bytes_,
                       .hits = retired_hits_,
                       .misses = retired_misses_,
                       .evictions = evictions_};
  for (const auto& [segment, terms] : segments_) {
    if (terms->size_bytes_ != 0) ++stats.segments;
    stats.hits += terms->hits_;
    stats.misses += terms->misses_;
  }
  return stats;
}

void LaneCache::evict_to_budget() {
  // Freed after the lock is released.
  std::vector<std::shared_ptr<const KeptPostings>> dropped_postings;
  std::vector<SegmentTerms::Terms> dropped;
  const std::lock_guard lock(mutex_);
  const uint64_t budget = budget_;
  evict_above_ = budget;
  if (size_bytes_ <= budget) return;

  struct Victim {
    uint64_t last_used;
    const SegmentRef* segment;
    SegmentTerms* terms;
  };
  std::vector<Victim> victims;
  for (const auto& [segment, terms] : segments_) {
    if (terms->size_bytes_ != 0) victims.push_back({terms->last_used_, &segment, terms.get()});
  }
  std::ranges::sort(victims, [](const Victim& a, const Victim& b) {
    return a.last_used != b.last_used ? a.last_used < b.last_used : *a.segment < *b.segment;
  });
  // A little below the budget, so that not every new term leads here.
  const uint64_t target = budget - budget / 16;
  const auto forget_terms = [&](SegmentTerms& terms) {
    dropped.push_back(terms.clear(false));
    ++evictions_;
  };
  for (size_t i = 0; i < victims.size() && size_bytes_ > target; ++i) {
    SegmentTerms& terms = *victims[i].terms;
    const uint64_t bytes_before = terms.size_bytes_;
    terms.forget_postings(dropped_postings);
    // Terms that outweigh their postings go too. Else those that were asked for once would pile up
    // until no postings fit.
    if (i + 1 < victims.size() && terms.size_bytes_ > bytes_before / 2) forget_terms(terms);
  }
  for (size_t i = 0; i + 1 < victims.size() && size_bytes_ > target; ++i) {
    if (victims[i].terms->size_bytes_ != 0) forget_terms(*victims[i].terms);
  }
  if (size_bytes_ / 2 > std::max(budget, DEFAULT_BUDGET_BYTES) && !victims.empty()) {
    forget_terms(*victims.back().terms);
  }
  evict_above_ = std::max(budget, size_bytes_ + size_bytes_ / 16);
}

}  // namespace korvel::storage
