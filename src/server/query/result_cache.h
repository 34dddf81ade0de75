// Whole answers of recent queries, within a budget of bytes. Nothing is ever invalidated: a key
// names the view that the query ran on, so after any change of the namespace the old answers are no
// longer asked for, and age out.
//
// Threads: any number at once. Answers are shared and constant.
#pragma once

#include <cstdint>
#include <memory>

#include "base/digest.h"
#include "base/named_mutex.h"
#include "server/common/server_error.h"
#include "server/query/lru_map.h"
#include "server/query/query_outcome.h"
#include "server/query/query_params.h"

namespace korvel::server {

// Compared within one process only; never stored or sent.
using ResultCacheKey = base::ContentDigest;

// Of everything in `params` that decides the answer. `view_number` must never name two views.
ResultCacheKey result_cache_key(const QueryParams& params, uint64_t view_number);

// What an answer is charged against the budget.
uint64_t estimated_bytes(const QueryOutcome& outcome);

struct ResultCacheStats {
  uint64_t entries = 0;
  uint64_t bytes = 0;
  uint64_t budget_bytes = 0;

  friend bool operator==(const ResultCacheStats&, const ResultCacheStats&) = default;
};

class ResultCache {
 public:
  // A budget of 0 keeps nothing.
  explicit ResultCache(uint64_t budget_bytes) : budget_bytes_(budget_bytes) {}

  bool is_enabled() const { return budget_bytes_ > 0; }

  // nullptr when there is none.
  Result<std::shared_ptr<const QueryOutcome>> lookup(const ResultCacheKey& key);
  // Keeps a copy, unless that alone is larger than the budget.
  Status insert(const ResultCacheKey& key, const QueryOutcome& outcome);
  Result<ResultCacheStats> stats() const;

 private:
  const uint64_t budget_bytes_;
  mutable base::NamedMutex lock_{"result cache"};
  LruMap<ResultCacheKey, std::shared_ptr<const QueryOutcome>> answers_;  // guarded by lock_
};

}  // namespace korvel::server
