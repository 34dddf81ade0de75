/*
 * Builds options from a few numeric settings and checks the fallbacks, the lower bounds and the
 * conversion of units in from_settings().
 */
#include "server/common/engine_options.h"

#include <gtest/gtest.h>

#include "config/settings.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;

EngineOptions options_of(std::initializer_list<std::pair<std::string_view, uint64_t>> numbers) {
  config::Settings::Map resolved;
  for (const auto& [key, number] : numbers) resolved[key] = {.value = number};
  return EngineOptions::from_settings(config::Settings(std::move(resolved)));
}

TEST(EngineOptions, FallsBackAndKeepsNumbersWithinTheirBounds) {
  const EngineOptions unset = options_of({});
  // Both this and the drain window differ from the struct's initialisers, 16 MiB and 0, so they
  // show that the fallbacks of the readers apply.
  EXPECT_EQ(unset.seal_bytes, 0);
  EXPECT_EQ(unset.tail_drain_window, 60s);
  EXPECT_TRUE(unset.impacts);

  const EngineOptions options = options_of({{"merge.max_segments", 1},
                                            {"write.dedup_history", 0},
                                            {"write.seal_concurrency", 0},
                                            {"query.result_cache_mb", 3},
                                            {"storage.cache_capacity_gb", uint64_t{1} << 34}});
  EXPECT_EQ(options.merge_max_segments, 2);
  EXPECT_EQ(options.dedup_history, 1);
  // Here 0 selects the default, whereas the two numbers above are raised to their least value.
  EXPECT_EQ(options.seal_concurrency, default_seal_concurrency());
  EXPECT_EQ(options.result_cache_bytes, 3 << 20);
  // 2^34 GiB are 2^64 bytes, one more than the type holds, so the product stops at the maximum.
  EXPECT_EQ(options.cache_capacity_bytes, UINT64_MAX);
}

}  // namespace
}  // namespace korvel::server
