/*
 * Keeps searchers and leaves in one cache and loads what it lacks through the caller's loader.
 * Threads that want the same searcher meet at a Building, where one loads while the others wait
 * for their turn and then take its result. Leaves have no such meeting point, so two threads may
 * load the same one at once. Both kinds enter through keep(), which also demotes unused entries
 * from time to time.
 */
#include "server/query/prober_cache.h"

#include <utility>

#include "base/result.h"
#include "vector/ivf/ivf_probe.h"
#include "vector/space/flat_index.h"

namespace korvel::server {
namespace {

// So that entries which hold next to nothing count too.
constexpr uint64_t ENTRY_BYTES = 256;

uint64_t memory_bytes(const VectorSearcher& searcher) {
  if (searcher.prober != nullptr) return ENTRY_BYTES + searcher.prober->heap_bytes();
  if (searcher.exact == nullptr) return ENTRY_BYTES;
  const vector::VectorSet& records = searcher.exact->records();
  return ENTRY_BYTES + records.values().size_bytes() + records.size() * sizeof(vector::VectorKey);
}

uint64_t memory_bytes(const vector::IvfLeaf& leaf) {
  constexpr uint64_t ONE_BIT_FACTOR_BYTES = 16;
  // Worked out from the dimension, not measured: for 256 it is 256 + 32 + 16 = 304 bytes for each
  // entry of the leaf.
  const uint64_t codes_bytes = leaf.dim + leaf.dim / 8 + ONE_BIT_FACTOR_BYTES;
  return ENTRY_BYTES + leaf.size() * (sizeof(vector::IvfLeafEntry) + codes_bytes);
}

// Building a prober uses the fork-join pool, and a thread that waits there takes on other units of
// its query. Two such threads could wait for each other's generation, so a thread that is building
// never waits.
thread_local bool is_building = false;

class BuildingScope {
 public:
  // Scopes can nest. The inner one puts back true, so the thread still counts as building until
  // the outermost ends.
  BuildingScope() : outer_(std::exchange(is_building, true)) {}
  ~BuildingScope() { is_building = outer_; }
  BuildingScope(const BuildingScope&) = delete;
  BuildingScope& operator=(const BuildingScope&) = delete;

 private:
  bool outer_;
};

}  // namespace

ProberCache::Searcher ProberCache::find_searcher(const base::ContentDigest& generation) {
  const auto kept = kept_.find({generation});
  // The pointer leads into the variant but owns all of it, which keeps an evicted entry alive for
  // its holders.
  return kept != nullptr ? Searcher(kept, &std::get<VectorSearcher>(*kept)) : nullptr;
}

Result<ProberCache::Searcher> ProberCache::searcher(
    const base::ContentDigest& generation, base::FunctionRef<Result<VectorSearcher>()> load) {
  if (Searcher kept = find_searcher(generation)) return kept;
  std::shared_ptr<Building> building;
  {
    KORVEL_TRY(guard, lock_.lock());
    // Built meanwhile?
    if (Searcher kept = find_searcher(generation)) return kept;
    // build() erases this entry and keeps the result under one hold of the lock, so nobody can
    // look in between the two.
    std::shared_ptr<Building>& under_way = building_[generation];
    if (under_way == nullptr) under_way = std::make_shared<Building>();
    building = under_way;
  }
  // Such a thread loads for itself, even if another is loading the same generation.
  if (is_building) return build(generation, load);
  const std::lock_guard turn(building->turn);
  // Still nullptr if the one before failed; then the next in turn tries with its own loader.
  if (building->built == nullptr) {
    KORVEL_TRY_ASSIGN(building->built, build(generation, load));
  }
  return building->built;
}

Result<ProberCache::Searcher> ProberCache::build(const base::ContentDigest& generation,
                                                 base::FunctionRef<Result<VectorSearcher>()> load) {
  const BuildingScope scope;
  Result<VectorSearcher> searcher = load();
  KORVEL_TRY(guard, lock_.lock());
  // Done after a failure too, so that later callers start afresh. Those already waiting hold the
  // Building through their own pointer.
  building_.erase(generation);
  if (!searcher) return std::unexpected(std::move(searcher).error());
  const auto rank = searcher->prober ? storage::CacheRank::Second : storage::CacheRank::First;
  const uint64_t size_bytes = memory_bytes(*searcher);
  const auto kept = std::make_shared<const Kept>(*std::move(searcher));
  keep({generation}, kept, size_bytes, rank);
  return Searcher(kept, &std::get<VectorSearcher>(*kept));
}

Result<ProberCache::Leaf> ProberCache::leaf(const base::ContentDigest& generation, uint32_t leaf_id,
                                            base::FunctionRef<Result<Leaf>()> load) {
  const Key key{generation, leaf_id};
  if (const auto kept = kept_.find(key)) return Leaf(kept, std::get<Leaf>(*kept).get());
  KORVEL_TRY(leaf, load());
  keep(key, std::make_shared<const Kept>(leaf), memory_bytes(*leaf), storage::CacheRank::First);
  return leaf;
}

void ProberCache::keep(const Key& key, std::shared_ptr<const Kept> value, uint64_t size_bytes,
                       storage::CacheRank rank) {
  const std::chrono::nanoseconds now = clock_.monotonic();
  std::chrono::nanoseconds before = demoted_at_;
  // Of several threads that find the time up, only the one whose exchange succeeds demotes. Hits
  // don't come here, so the clock is looked at only when something is added.
  if (now - before >= IDLE_TIME && demoted_at_.compare_exchange_strong(before, now)) {
    kept_.demote_unused();
  }
  kept_.insert(key, std::move(value), size_bytes, kept_.generation(), rank);
}

}  // namespace korvel::server
