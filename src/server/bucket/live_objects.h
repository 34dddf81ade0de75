// The mark of the bucket's garbage collection: the keys of all that the namespaces still need.
#pragma once

#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>

#include <fmt/core.h>

#include "server/bucket/bucket.h"

namespace korvel::server::bucket_gc {

using LiveSet = std::unordered_set<std::string>;

// Fails if the tree of any namespace can't be read: nothing may be taken for garbage then.
Result<LiveSet> mark_live(const Bucket& bucket);

// A result of the store or of a tree, its failure in the collector's words.
template <typename T, typename Error>
Result<T> in_step(std::string_view step, std::expected<T, Error> result) {
  if (!result) return internal_failure(fmt::format("gc: {}: {}", step, result.error().message()));
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return std::move(*result);
  }
}

}  // namespace korvel::server::bucket_gc
