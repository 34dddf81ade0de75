// What the vector leg has read and prepared of stored vector generations, within a budget of bytes:
// a generation's prober, which takes time cubic in the dimension to build, or its exact index, and
// the decoded leaves. A generation never changes under its digest, so nothing here goes stale.
//
// Probers are small and dear, so leaves and exact indexes make room for them. That ends when nobody
// has used a prober for a while: nobody says when its segment has been merged or dropped.
//
// Threads: any number at once; a hit writes to no memory that they share. Loaders run without a
// lock. Those who want a searcher that is being built wait for it. What is handed out stays valid
// when it is evicted.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <variant>

#include "base/clock.h"
#include "base/digest.h"
#include "base/function_ref.h"
#include "base/named_mutex.h"
#include "server/common/server_error.h"
#include "storage/database/striped_cache.h"

namespace korvel::vector {
class FlatVectorIndex;
struct IvfLeaf;
class IvfProber;
}  // namespace korvel::vector

namespace korvel::server {

// How a generation is searched: by its partitioned index or, when it has none, exactly. Both are
// nullptr when it holds no vectors.
struct VectorSearcher {
  std::shared_ptr<const vector::IvfProber> prober{};
  std::shared_ptr<const vector::FlatVectorIndex> exact{};
};

class ProberCache {
 public:
  using Searcher = std::shared_ptr<const VectorSearcher>;  // never nullptr
  using Leaf = std::shared_ptr<const vector::IvfLeaf>;

  // Probers that are in use at least as often are never evicted for anything else.
  static constexpr std::chrono::minutes IDLE_TIME{10};

  explicit ProberCache(uint64_t budget_bytes, const base::Clock& clock = base::Clock::system())
      : clock_(clock), kept_(budget_bytes), demoted_at_(clock.monotonic()) {}

  // What is kept, else what `load` gives. Its failure is handed on and not remembered.
  Result<Searcher> searcher(const base::ContentDigest& generation,
                            base::FunctionRef<Result<VectorSearcher>()> load);
  Result<Leaf> leaf(const base::ContentDigest& generation, uint32_t leaf_id,
                    base::FunctionRef<Result<Leaf>()> load);

  uint64_t total_bytes() const { return kept_.size_bytes(); }

 private:
  struct Key {
    base::ContentDigest generation;
    std::optional<uint32_t> leaf_id{};  // none: the searcher

    bool operator==(const Key&) const = default;
  };
  struct KeyHash {
    size_t operator()(const Key& key) const {
      return std::hash<base::ContentDigest>()(key.generation) + key.leaf_id.value_or(UINT32_MAX);
    }
  };
  using Kept = std::variant<VectorSearcher, Leaf>;
  // One generation's searcher on its way into the cache.
  struct Building {
    std::mutex turn;
    Searcher built;  // guarded by turn
  };

  Searcher find_searcher(const base::ContentDigest& generation);
  Result<Searcher> build(const base::ContentDigest& generation,
                         base::FunctionRef<Result<VectorSearcher>()> load);
  void keep(const Key& key, std::shared_ptr<const Kept> value, uint64_t size_bytes,
            storage::CacheRank rank);

  const base::Clock& clock_;
  storage::StripedCache<Key, Kept, KeyHash> kept_;
  std::atomic<std::chrono::nanoseconds> demoted_at_;  // when idle probers last were
  // Guards building_. Taken after a Building's turn, never before.
  base::NamedMutex lock_{"prober cache"};
  std::unordered_map<base::ContentDigest, std::shared_ptr<Building>> building_;
};

}  // namespace korvel::server
