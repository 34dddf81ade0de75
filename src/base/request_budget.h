// What keeps one request from taking more than its share: the memory that all requests of a node
// may hold together, and whether anybody still waits for this one's answer. Whoever works long for
// a request, or holds much for it, asks its budget now and then and ends early when that is over;
// whoever began the request then says why it ended.
//
// Threads: any. Lifetime: a purse outlives the budgets that draw on it.
#pragma once

#include <atomic>
#include <cstdint>

namespace korvel::base {

// The memory of all requests together. Nobody waits for it, so no request can wait for another.
class MemoryPurse {
 public:
  explicit MemoryPurse(uint64_t bytes) : left_(bytes) {}

  bool take(uint64_t bytes);
  void put_back(uint64_t bytes) { left_.fetch_add(bytes, std::memory_order_relaxed); }
  uint64_t left() const { return left_.load(std::memory_order_relaxed); }

 private:
  std::atomic<uint64_t> left_;
};

class RequestBudget {
 public:
  // A request draws on the purse in steps of this size, and has the first one free.
  static constexpr uint64_t STEP_BYTES = 4 * 1024 * 1024;

  enum class End : uint8_t { None, Abandoned, OutOfMemory, AnswerTooLarge };

  explicit RequestBudget(MemoryPurse& purse) : purse_(&purse) {}
  RequestBudget(const RequestBudget&) = delete;
  RequestBudget& operator=(const RequestBudget&) = delete;
  ~RequestBudget();

  // For work that no client's request stands behind. It never ends.
  static RequestBudget& unlimited();

  // Counts what the request holds from now on. False, then and ever after, if the purse lacks it.
  [[nodiscard]] bool charge(uint64_t bytes);
  // What it holds no longer. Whole steps go back into the purse.
  void refund(uint64_t bytes);

  // No larger answer can be sent; without a call, any can. Comes before the answer's first part.
  void limit_answer(uint64_t bytes) { answer_max_ = bytes; }
  // Counts a part of the answer before it is gathered: `bytes` as a message has them at least, and
  // `more_bytes` that it takes in memory beyond those. Both are held until the request ends.
  [[nodiscard]] bool charge_answer(uint64_t bytes, uint64_t more_bytes = 0);

  // Nobody waits for the answer any more.
  void abandon() { end_as(End::Abandoned); }

  bool is_over() const { return end() != End::None; }
  End end() const { return end_.load(std::memory_order_relaxed); }

 private:
  RequestBudget() = default;
  void end_as(End end);

  MemoryPurse* const purse_ = nullptr;
  uint64_t answer_max_ = UINT64_MAX;
  std::atomic<uint64_t> answer_ = 0;
  std::atomic<uint64_t> held_ = 0;
  std::atomic<uint64_t> drawn_ = 0;
  std::atomic<End> end_ = End::None;
};

}  // namespace korvel::base
