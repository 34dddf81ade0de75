// For work on the fork-join pool that can fail.
#pragma once

#include <cstddef>
#include <vector>

#include "base/fork_join.h"
#include "base/function_ref.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

// Runs task(i) for every i below `count`, also after one has failed, and returns the failure with
// the lowest i: which error it is does not depend on timing.
inline Status try_in_parallel(size_t count, base::FunctionRef<Status(size_t)> task) {
  std::vector<Status> results(count);
  base::parallel_for(count, [&](size_t i) { results[i] = task(i); });
  for (const Status& result : results) {
    if (!result) return result;
  }
  return {};
}

}  // namespace korvel::storage
