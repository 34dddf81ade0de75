// A span of time as configurations store it: whole seconds and nanoseconds, never negative. It
// reaches further than std::chrono::nanoseconds, because persisted spans reach 2^64 microseconds.
#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <limits>

namespace peladb {

struct Duration {
  uint64_t seconds = 0;
  uint32_t nanoseconds = 0;  // below 10^9

  constexpr Duration() = default;
  constexpr Duration(uint64_t whole_seconds, uint32_t extra_nanoseconds)
      : seconds(whole_seconds), nanoseconds(extra_nanoseconds) {}

  // Any std::chrono span; a negative one becomes zero.
  template <typename Rep, typename Period>
  constexpr Duration(std::chrono::duration<Rep, Period> span) {  // NOLINT: meant to be implicit
    if (span <= span.zero()) return;
    const auto whole = std::chrono::duration_cast<std::chrono::seconds>(span);
    seconds = static_cast<uint64_t>(whole.count());
    nanoseconds = static_cast<uint32_t>(
        std::chrono::duration_cast<std::chrono::nanoseconds>(span - whole).count());
  }

  static constexpr Duration from_micros(uint64_t micros) {
    return {micros / 1'000'000, static_cast<uint32_t>(micros % 1'000'000) * 1000};
  }
  // Whole microseconds, at most 2^64 - 1.
  constexpr uint64_t to_micros() const {
    const auto micros = static_cast<unsigned __int128>(seconds) * 1'000'000 + nanoseconds / 1000;
    constexpr uint64_t LARGEST = std::numeric_limits<uint64_t>::max();
    return micros > LARGEST ? LARGEST : static_cast<uint64_t>(micros);
  }
  // Nanoseconds, at most 2^63 - 1 (292 years).
  constexpr int64_t to_nanos() const {
    const auto nanos = static_cast<unsigned __int128>(seconds) * 1'000'000'000 + nanoseconds;
    constexpr int64_t LARGEST = std::numeric_limits<int64_t>::max();
    return nanos > static_cast<uint64_t>(LARGEST) ? LARGEST : static_cast<int64_t>(nanos);
  }
  constexpr std::chrono::nanoseconds to_chrono() const {
    return std::chrono::nanoseconds(to_nanos());
  }

  constexpr bool is_zero() const { return seconds == 0 && nanoseconds == 0; }

  friend constexpr auto operator<=>(const Duration&, const Duration&) = default;
};

}  // namespace peladb
