// A vector that a search found, and the order of found vectors. Plain values.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "base/total_order.h"
#include "vector/space/vector_record.h"

namespace korvel::vector {

struct VectorCandidate {
  VectorKey key;
  double score = 0;

  bool operator==(const VectorCandidate&) const = default;
};

// Best score first, then by document, then by scope, where none counts as 0. Candidates that are
// equal in all three keep the order in which they were found.
bool ranks_before(const VectorCandidate& a, const VectorCandidate& b);

// Which vectors a search considers.
enum class ScopeSelector : uint8_t { Unscoped = 0, Scoped = 1, Any = 2 };

constexpr bool admits(ScopeSelector selector, const std::optional<uint32_t>& scope) {
  return selector == ScopeSelector::Any || scope.has_value() == (selector == ScopeSelector::Scoped);
}

// Keeps the highest of many scores, those of equal scores by their numbers: what sorting all of
// them by score and cutting the list would leave. Memory grows with what is offered, never with the
// limit alone, which comes from users.
class BestScores {
 public:
  struct Entry {
    int64_t rank;  // the score as a key of the total order
    uint32_t number;

    double score() const { return base::double_of_total_order_key(rank); }
  };

  explicit BestScores(uint64_t limit) : limit_(std::min<uint64_t>(limit, UINT32_MAX)) {}

  // Numbers must ascend from call to call.
  void offer(double score, uint32_t number) {
    const int64_t rank = base::total_order_key(score);
    if (limit_ == 0 || (is_full_ && rank <= worst_)) return;
    entries_.push_back({rank, number});
    if (entries_.size() >= 2 * limit_ + SLACK) cut();
  }

  // At most as many as the limit, best first.
  std::vector<Entry> take() &&;

 private:
  static constexpr size_t SLACK = 64;

  void cut();

  size_t limit_;
  int64_t worst_ = 0;  // of the entries kept at the last cut, once there was one
  bool is_full_ = false;
  std::vector<Entry> entries_;
};

}  // namespace korvel::vector
