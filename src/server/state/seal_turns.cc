/*
 * Hands out turns by ticket: each name has a line, and whoever's ticket is at its front has the
 * turn. The handles' deleters end turns and return permits, so this object must outlive them.
 */
#include "server/state/seal_turns.h"

namespace korvel::server {

SealTurns::Turn SealTurns::take_turn(std::string_view name) {
  std::unique_lock lock(mutex_);
  Line& line = sealing_[std::string(name)];
  const uint64_t ticket = line.emplace_back(++tickets_issued_);
  // The reference survives the wait: map entries don't move, and a line that holds this ticket is
  // not empty, so nobody erases it.
  turn_ended_.wait(lock, [&] { return line.front() == ticket; });
  return Turn(this, {std::string(name)});
}

SealTurns::Turn SealTurns::take_turn_or_await(std::string_view name,
                                              std::chrono::nanoseconds patience, bool& ended) {
  std::unique_lock lock(mutex_);
  Line& line = sealing_[std::string(name)];
  if (line.empty()) {
    line.push_back(++tickets_issued_);
    return Turn(this, {std::string(name)});
  }
  const uint64_t awaited = line.front();
  // Watches the holder's ticket and not for an empty line, since the next in line may take over at
  // once.
  ended = turn_ended_.wait_for(lock, patience, [&] {
    const auto found = sealing_.find(name);
    return found == sealing_.end() || found->second.front() != awaited;
  });
  return nullptr;
}

bool SealTurns::is_taken(std::string_view name) {
  const std::lock_guard lock(mutex_);
  return sealing_.contains(name);
}

void SealTurns::await_any_end(std::chrono::nanoseconds patience) {
  std::unique_lock lock(mutex_);
  turn_ended_.wait_for(lock, patience);
}

void SealTurns::end_turn(const std::string& name) {
  const std::lock_guard lock(mutex_);
  const auto line = sealing_.find(name);
  line->second.pop_front();
  if (line->second.empty()) sealing_.erase(line);
  // Waiters for all names share this condition, so waking just one could pick the wrong one.
  turn_ended_.notify_all();
}

SealTurns::Permit SealTurns::take_permit() {
  std::unique_lock lock(mutex_);
  permit_returned_.wait(lock, [&] { return free_permits_ > 0; });
  --free_permits_;
  return Permit(this);
}

void SealTurns::return_permit() {
  const std::lock_guard lock(mutex_);
  ++free_permits_;
  permit_returned_.notify_one();
}

}  // namespace korvel::server
