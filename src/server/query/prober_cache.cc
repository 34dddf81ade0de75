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
  const uint64_t codes_bytes = leaf.dim + leaf.dim / 8 + ONE_BIT_FACTOR_BYTES;
  return ENTRY_BYTES + leaf.size() * (sizeof(vector::IvfLeafEntry) + codes_bytes);
}

// Building a prober uses the fork-join pool, and a thread that waits there takes on other units of
// its query. Two such threads could wait for each other's generation, so a thread that is building
// never waits.
thread_local bool is_building = false;

class BuildingScope {
 public:
  BuildingScope() : outer_(std::exchange(is_building, true)) {}
  ~BuildingScope() { is_building = outer_; }
  BuildingScope(const BuildingScope&) = delete;
  BuildingScope& operator=(const BuildingScope&) = delete;

 private:
  bool outer_;
};

}  // namespace

Result<VectorSearcher> ProberCache::searcher(const base::ContentDigest& generation,
                                             base::FunctionRef<Result<VectorSearcher>()> load) {
  std::shared_ptr<Building> building;
  {
    KORVEL_TRY(guard, lock_.lock());
    if (const auto* kept = kept_.find({generation})) return std::get<VectorSearcher>(*kept);
    std::shared_ptr<Building>& under_way = building_[generation];
    if (under_way == nullptr) under_way = std::make_shared<Building>();
    building = under_way;
  }
  if (is_building) return build(generation, load);
  const std::lock_guard turn(building->turn);
  if (!building->built) {
    KORVEL_TRY_ASSIGN(building->built, build(generation, load));
  }
  return *building->built;
}

Result<VectorSearcher> ProberCache::build(const base::ContentDigest& generation,
                                          base::FunctionRef<Result<VectorSearcher>()> load) {
  const BuildingScope scope;
  Result<VectorSearcher> searcher = load();
  KORVEL_TRY(guard, lock_.lock());
  building_.erase(generation);
  if (searcher) {
    kept_.insert({generation}, *searcher, memory_bytes(*searcher));
    kept_.shrink_to(budget_bytes_, 1);
  }
  return searcher;
}

Result<ProberCache::Leaf> ProberCache::leaf(const base::ContentDigest& generation, uint32_t leaf_id,
                                            base::FunctionRef<Result<Leaf>()> load) {
  {
    KORVEL_TRY(guard, lock_.lock());
    if (const auto* kept = kept_.find({generation, leaf_id})) return std::get<Leaf>(*kept);
  }
  KORVEL_TRY(leaf, load());
  KORVEL_TRY(guard, lock_.lock());
  const bool has_searcher = kept_.find({generation}) != nullptr;
  kept_.insert({generation, leaf_id}, leaf, memory_bytes(*leaf));
  kept_.shrink_to(budget_bytes_, has_searcher ? 2 : 1);
  return leaf;
}

Result<uint64_t> ProberCache::total_bytes() const {
  KORVEL_TRY(guard, lock_.lock());
  return kept_.bytes();
}

}  // namespace korvel::server
