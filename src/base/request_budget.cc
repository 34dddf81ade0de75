/*
 * Keeps a request's count of bytes and covers it from the shared purse without locks. held_ is the
 * exact count, and drawn_ is what the purse gave for it, in whole steps. charge and refund move
 * drawn_ towards held_ rounded down, by compare-exchange, so threads that race don't settle the
 * same step twice.
 */
#include "base/request_budget.h"

namespace korvel::base {

bool MemoryPurse::take(uint64_t bytes) {
  uint64_t left = left_.load(std::memory_order_relaxed);
  // A failed exchange reloads `left`, so the comparison is made anew and the purse can't fall
  // below zero.
  while (left >= bytes) {
    if (left_.compare_exchange_weak(left, left - bytes, std::memory_order_relaxed)) return true;
  }
  return false;
}

RequestBudget::~RequestBudget() {
  // Returns what was drawn, so bytes that were never refunded aren't lost to the purse.
  if (purse_ != nullptr) purse_->put_back(drawn_.load(std::memory_order_relaxed));
}

RequestBudget& RequestBudget::unlimited() {
  static RequestBudget budget;
  return budget;
}

bool RequestBudget::charge(uint64_t bytes) {
  if (purse_ == nullptr) return true;
  const uint64_t held = held_.fetch_add(bytes, std::memory_order_relaxed) + bytes;
  // Rounded down, so 9 MiB held draws 8 MiB.
  const uint64_t wanted = held / STEP_BYTES * STEP_BYTES;
  uint64_t drawn = drawn_.load(std::memory_order_relaxed);
  while (drawn < wanted) {
    const uint64_t missing = wanted - drawn;
    if (!purse_->take(missing)) {
      end_as(End::OutOfMemory);
      break;
    }
    if (drawn_.compare_exchange_strong(drawn, wanted, std::memory_order_relaxed)) break;
    purse_->put_back(missing);  // another thread of the request has drawn meanwhile
  }
  return !is_over();
}

void RequestBudget::refund(uint64_t bytes) {
  if (purse_ == nullptr) return;
  const uint64_t held = held_.fetch_sub(bytes, std::memory_order_relaxed) - bytes;
  const uint64_t wanted = held / STEP_BYTES * STEP_BYTES;
  uint64_t drawn = drawn_.load(std::memory_order_relaxed);
  while (drawn > wanted) {
    if (!drawn_.compare_exchange_weak(drawn, wanted, std::memory_order_relaxed)) continue;
    purse_->put_back(drawn - wanted);
    // Another thread may have charged meanwhile, and found enough drawn.
    if (held_.load(std::memory_order_relaxed) > held) static_cast<void>(charge(0));
    break;
  }
}

bool RequestBudget::charge_answer(uint64_t bytes, uint64_t more_bytes) {
  if (purse_ == nullptr) return true;
  if (answer_.fetch_add(bytes, std::memory_order_relaxed) + bytes > answer_max_) {
    end_as(End::AnswerTooLarge);
    return false;
  }
  // The answer is there twice while it is encoded.
  return charge(2 * bytes + more_bytes);
}

void RequestBudget::end_as(End end) {
  End none = End::None;
  end_.compare_exchange_strong(none, end, std::memory_order_relaxed);
}

}  // namespace korvel::base
