// Who may seal: one seal a namespace at a time, by its turn, and only so many at once that build
// segments, by a permit. A turn is taken before a permit, and both before the write gate.
//
// Threads: any.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

namespace korvel::server {

class SealTurns {
 private:
  struct EndTurn {
    std::string name;
    void operator()(SealTurns* turns) const { turns->end_turn(name); }
  };
  struct ReturnPermit {
    void operator()(SealTurns* turns) const { turns->return_permit(); }
  };

 public:
  // Both are held for as long as they live.
  using Turn = std::unique_ptr<SealTurns, EndTurn>;
  using Permit = std::unique_ptr<SealTurns, ReturnPermit>;

  explicit SealTurns(uint64_t permits) : free_permits_(permits) {}

  // Waits without a limit.
  Turn take_turn(std::string_view name);
  // The turn if it is free. Otherwise nullptr, and `ended` tells whether its holder has given it up
  // within `patience`.
  Turn take_turn_or_await(std::string_view name, std::chrono::nanoseconds patience, bool& ended);
  // Whether somebody has the turn.
  bool is_taken(std::string_view name);
  // Returns when any turn has ended, or after `patience`.
  void await_any_end(std::chrono::nanoseconds patience);

  // Waits without a limit.
  Permit take_permit();

 private:
  // The tickets of a turn's holder and of those who wait for it, in order; never empty. With a
  // backlog one seal follows another at once, and would starve whoever waited for a free turn.
  using Line = std::deque<uint64_t>;

  void end_turn(const std::string& name);
  void return_permit();

  std::mutex mutex_;  // guards the fields below
  std::condition_variable turn_ended_;
  std::condition_variable permit_returned_;
  std::map<std::string, Line, std::less<>> sealing_;
  uint64_t tickets_issued_ = 0;
  uint64_t free_permits_;
};

}  // namespace korvel::server
