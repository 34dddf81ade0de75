// The random choices of a simulation. They follow from the seed alone, with any standard library.
#pragma once

#include <chrono>
#include <cstdint>
#include <initializer_list>
#include <random>

namespace korvel::server {

class Dice {
 public:
  explicit Dice(uint64_t seed) : engine_(seed) {}

  uint64_t below(uint64_t bound) { return engine_() % bound; }
  bool one_in(uint64_t count) { return below(count) == 0; }
  std::chrono::milliseconds between(std::chrono::milliseconds least,
                                    std::chrono::milliseconds most) {
    return least + std::chrono::milliseconds(below((most - least).count() + 1));
  }
  template <typename T>
  T one_of(std::initializer_list<T> choices) {
    return choices.begin()[below(choices.size())];
  }

 private:
  std::mt19937_64 engine_;
};

}  // namespace korvel::server
