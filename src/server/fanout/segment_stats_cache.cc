/*
 * Holds segment figures and document frequencies behind one lock, so queries can share what peers
 * have told. Storing merges terms into a segment's entry; a lookup answers with one number for
 * each requested term, in order, or with nothing.
 */
#include "server/fanout/segment_stats_cache.h"

#include "base/result.h"

namespace korvel::server::fanout {

Status SegmentStatsCache::store_segment_stats(const base::ContentDigest& segment,
                                              std::span<const std::string> terms,
                                              const SegmentStats& stats) {
  // Declared before the guard and so destroyed after it: freeing a full map doesn't keep other
  // threads waiting.
  decltype(segments_) freed_after_the_lock;
  KORVEL_TRY(guard, lock_.lock());
  // Counts all given terms as new, even known ones: with 1048570 cached, storing 10 empties the
  // cache.
  if ((segments_.size() >= SEGMENTS_MAX && !segments_.contains(segment)) ||
      cached_terms_ + terms.size() > TERMS_MAX) {
    freed_after_the_lock.swap(segments_);
    cached_terms_ = 0;
  }
  auto& dfs = segments_.try_emplace(segment, CachedSegmentStats{stats.figures}).first->second.dfs;
  for (size_t i = 0; i < terms.size(); ++i)
    cached_terms_ += dfs.insert_or_assign(terms[i], stats.dfs[i]).second;
  return {};
}

Result<std::optional<SegmentStats>> SegmentStatsCache::cached_segment_stats(
    const base::ContentDigest& segment, std::span<const std::string> terms) {
  KORVEL_TRY(guard, lock_.lock());
  const auto cached = segments_.find(segment);
  if (cached == segments_.end()) return std::nullopt;
  SegmentStats stats{cached->second.figures, {}};
  stats.dfs.reserve(terms.size());
  for (const std::string& term : terms) {
    const auto df = cached->second.dfs.find(term);
    if (df == cached->second.dfs.end()) return std::nullopt;
    stats.dfs.push_back(df->second);
  }
  return stats;
}

}  // namespace korvel::server::fanout
