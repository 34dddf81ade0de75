// What the environment tells tests with random choices: KORVEL_TEST_SEED repeats those of an
// earlier run, KORVEL_TEST_SCALE makes a run that many times as long.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <random>

namespace peladb {

inline uint64_t test_seed() {
  const char* const text = std::getenv("KORVEL_TEST_SEED");
  return text == nullptr ? std::random_device()() : std::strtoull(text, nullptr, 10);
}

inline uint64_t test_scale() {
  const char* const text = std::getenv("KORVEL_TEST_SCALE");
  return text == nullptr ? 1 : std::strtoull(text, nullptr, 10);
}

}  // namespace peladb
