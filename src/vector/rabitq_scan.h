// Adds up a query's values with the signs of many one-bit codes: nearly exactly, and many times
// faster than one by one, since groups of signs look their sums up in small tables.
//
// Threads: one at a time; make one for each search.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace korvel::vector {

class RabitqScan {
 public:
  // For queries of `dim` values.
  explicit RabitqScan(size_t dim);

  void set_query(std::span<const float> values);

  // A sum for each code; the words of the codes lie end to end.
  void sum(std::span<const uint64_t> codes, std::span<float> sums);

  // No sum lies farther from the true one. Not finite unless all values of the query are.
  float error() const { return error_; }

  // The values in whole steps, so that tables of small numbers do, and what that leaves out.
  struct Steps {
    float size = 0;
    int32_t total = 0;
    float lost = 0;
  };
  // What four values of each byte of a code, 32 components in all, add up to by their signs: 16-bit
  // numbers in two bytes. The four with the lower signs come first.
  struct alignas(64) SignTables {
    uint8_t upper[2][64];
    uint8_t lower[2][64];
  };

 private:
  void set_query_bytes(std::span<const float> values);
  void sum_bytes(std::span<const uint64_t> codes, std::span<float> sums) const;

  size_t words_;  // of a code
  float error_ = 0;
  Steps steps_;
  std::vector<SignTables> tables_;  // on processors that search them quickly
  std::vector<float> byte_sums_;    // on others: sums of eight values by their signs
  std::vector<uint64_t> few_codes_;
};

}  // namespace korvel::vector
