// Starting named threads whose top reports what a task let escape. Whoever starts a thread owns the
// Thread object and joins it, at the latest by destroying it.
#pragma once

#include <cstddef>
#include <expected>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>

#include <pthread.h>

#include "base/function_ref.h"

namespace korvel::base {

// The CPUs this process may run on, which can be fewer than the machine has; at least 1.
// `unreported` stands in where the system doesn't tell.
size_t available_cpus(size_t unreported = 1);

// The top of a thread or task: runs it, and writes an exception that it lets escape to stderr under
// the task's name. Returns whether the task ended normally.
bool run_reported(const char* name, FunctionRef<void()> task) noexcept;

class Thread {
 public:
  Thread() = default;
  Thread(Thread&& other) noexcept
      : handle_(other.handle_), joinable_(std::exchange(other.joinable_, false)) {}
  Thread& operator=(Thread&& other) noexcept;
  ~Thread() { join(); }

  // Starts `task` on a thread called `name`, a string literal; the system keeps 15 bytes of it. The
  // error is the system's text.
  template <typename Task>
  static std::expected<Thread, std::string> start(const char* name, Task&& task) {
    return launch(std::make_unique<BodyOf<std::decay_t<Task>>>(name, std::forward<Task>(task)));
  }

  bool joinable() const { return joinable_; }

  // Waits for the thread to end; does nothing without one. On the thread itself, where waiting
  // would never end, it lets the thread run out by itself: the last reference to an object that
  // owns its threads can fall on one of them.
  void join();

 private:
  struct Body {
    explicit Body(const char* name) : name(name) {}
    virtual ~Body() = default;
    virtual void run() = 0;
    const char* name;
  };
  template <typename Task>
  struct BodyOf final : Body {
    template <typename Given>
    BodyOf(const char* name, Given&& given) : Body(name), task(std::forward<Given>(given)) {}
    void run() override { task(); }
    Task task;
  };

  static std::expected<Thread, std::string> launch(std::unique_ptr<Body> body);
  static void* enter(void* body);

  pthread_t handle_{};
  bool joinable_ = false;
};

}  // namespace korvel::base
