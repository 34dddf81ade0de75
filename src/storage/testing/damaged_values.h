// For tests of decoders: damaged copies of a good value, each in memory of its own size, so that
// the address sanitizer sees every byte read beyond it.
#pragma once

#include <cstdint>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include <gtest/gtest.h>

namespace korvel::storage {

// Calls `decode`, which returns whether it succeeded, with every beginning of the value, which must
// fail, and with random changes to it, which may give anything but a crash.
void decode_damaged(std::string_view good, const auto& decode) {
  const auto run = [&](std::string_view value) {
    const std::vector<char> copy(value.begin(), value.end());
    return decode(std::string_view(copy.data(), copy.size()));
  };
  EXPECT_TRUE(run(good));
  for (size_t length = 0; length < good.size(); ++length)
    EXPECT_FALSE(run(good.substr(0, length))) << "the first " << length << " bytes";

  std::mt19937 random(static_cast<uint32_t>(good.size()));
  for (int round = 0; round < 2000; ++round) {
    std::string damaged(good);
    for (uint32_t flips = 1 + random() % 3; flips > 0; --flips) {
      char& byte = damaged[random() % damaged.size()];
      byte = static_cast<char>(random() % 2 == 0 ? byte ^ 1 << random() % 8 : random());
    }
    run(damaged);
  }
}

}  // namespace korvel::storage
