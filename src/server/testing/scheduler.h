// Runs the actors of a simulation one at a time, on a clock of its own. An actor keeps the turn
// until it sleeps; then the clock jumps to whatever is due next. So a run depends on nothing but
// the lengths of these sleeps, although each actor has a thread.
//
// Threads: the one that made it until run(), then only the actor that has the turn.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <variant>

#include "base/testing/manual_clock.h"

namespace korvel::server {

class Scheduler {
 public:
  const base::Clock& clock() const { return clock_; }

  void add_actor(std::string name, std::function<void()> script);
  // Until all actors have ended and all events have happened. An exception ends its actor and fails
  // the test.
  void run();

  // For actors. Whatever a sleeper has locked stays locked.
  void sleep(std::chrono::milliseconds duration);
  // `event` must not sleep.
  void after(std::chrono::milliseconds delay, std::function<void()> event);

  // Adds a line to the trace, with the time and the name of the actor that has the turn.
  void note(std::string_view what);
  const std::string& trace() const { return trace_; }

 private:
  struct Actor {
    std::string name;
    std::function<void()> script;
    std::condition_variable woken{};
    std::thread thread{};
  };

  void act(Actor& actor);
  // Lets the events happen that are due before the next actor is, and gives it the turn.
  void pass_turn();
  void await_turn(Actor& actor);

  base::ManualClock clock_;
  std::deque<Actor> actors_;
  // By monotonic time; of equal ones the earlier entry comes first.
  std::multimap<std::chrono::nanoseconds, std::variant<Actor*, std::function<void()>>> due_;
  std::string trace_;

  std::mutex mutex_;  // held to hand on the turn, and to wait for it
  Actor* running_ = nullptr;
};

}  // namespace korvel::server
