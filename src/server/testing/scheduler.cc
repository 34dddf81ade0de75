/*
 * Hands a single turn from thread to thread. due_ holds waiting actors and events by time;
 * pass_turn() takes the earliest entries, advances the clock to them, runs the events itself and
 * wakes the first actor it meets, while await_turn() blocks the others. The turn keeps due_, the
 * clock and the trace to one thread at a time.
 */
#include "server/testing/scheduler.h"

#include <utility>

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "base/assert.h"

namespace korvel::server {

using std::chrono::duration_cast;
using std::chrono::milliseconds;

// The deque leaves earlier actors where they are, which the pointers in due_ rely on.
void Scheduler::add_actor(std::string name, std::function<void()> script) {
  due_.emplace(clock_.monotonic(), &actors_.emplace_back(std::move(name), std::move(script)));
}

void Scheduler::run() {
  for (Actor& actor : actors_) actor.thread = std::thread([this, &actor] { act(actor); });
  pass_turn();
  for (Actor& actor : actors_) actor.thread.join();
  actors_.clear();
}

void Scheduler::act(Actor& actor) {
  await_turn(actor);
  try {
    actor.script();
  } catch (const std::exception& failure) {
    ADD_FAILURE() << actor.name << ": " << failure.what();
  }
  pass_turn();
}

void Scheduler::sleep(milliseconds duration) {
  KORVEL_ASSERT(running_ != nullptr && running_->thread.get_id() == std::this_thread::get_id(),
                "a thread that is no actor's would make the run depend on chance");
  Actor& sleeper = *running_;
  // Has to come before the turn is passed on. A sleep of 0 lets those already due now go first.
  due_.emplace(clock_.monotonic() + duration, &sleeper);
  pass_turn();
  await_turn(sleeper);
}

void Scheduler::after(milliseconds delay, std::function<void()> event) {
  due_.emplace(clock_.monotonic() + delay, std::move(event));
}

void Scheduler::pass_turn() {
  Actor* next = nullptr;
  while (next == nullptr && !due_.empty()) {
    const auto entry = due_.extract(due_.begin());
    clock_.advance(duration_cast<milliseconds>(entry.key() - clock_.monotonic()));
    if (const auto* event = std::get_if<std::function<void()>>(&entry.mapped())) {
      (*event)();
    } else {
      next = std::get<Actor*>(entry.mapped());
    }
  }
  // Set under the lock, so an actor can't miss the wakeup between its check and its wait.
  const std::lock_guard lock(mutex_);
  running_ = next;
  if (next != nullptr) next->woken.notify_one();
}

void Scheduler::await_turn(Actor& actor) {
  std::unique_lock lock(mutex_);
  actor.woken.wait(lock, [&] { return running_ == &actor; });
}

void Scheduler::note(std::string_view what) {
  trace_ += fmt::format("{:8} {:7} {}\n", duration_cast<milliseconds>(clock_.monotonic()).count(),
                        running_ != nullptr ? running_->name : "", what);
}

}  // namespace korvel::server
