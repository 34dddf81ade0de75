// What one piece of a request's work holds of the request's budget, such as the streams over one
// unit. It counts for itself and charges the budget in steps, so a little more costs next to
// nothing, and gives all back at its end.
//
// Threads: one at a time. Lifetime: the budget must outlive it.
#pragma once

#include <cstdint>

#include "base/request_budget.h"

namespace korvel::base {

class BudgetShare {
 public:
  explicit BudgetShare(RequestBudget& budget) : budget_(budget) {}
  BudgetShare(const BudgetShare&) = delete;
  BudgetShare& operator=(const BudgetShare&) = delete;
  ~BudgetShare() {
    if (charged_ != 0) budget_.refund(charged_);
  }

  // False once the request is over.
  bool hold(uint64_t bytes) {
    held_ += bytes;
    if (held_ <= charged_ + STEP_BYTES) return true;
    const uint64_t missing = held_ - charged_;
    charged_ = held_;
    return budget_.charge(missing);
  }

  bool is_over() const { return budget_.is_over(); }

 private:
  static constexpr uint64_t STEP_BYTES = 256 * 1024;

  RequestBudget& budget_;
  uint64_t held_ = 0;
  uint64_t charged_ = 0;  // less than a step behind
};

}  // namespace korvel::base
