#include "base/thread.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <exception>
#include <vector>

#include <sched.h>

#include "base/file.h"
#include "base/process_limits.h"

namespace korvel::base {

namespace {

size_t cpus_of_affinity(size_t unreported) {
  // The system refuses a set with less room than it has CPUs.
  constexpr size_t SETS_MAX = 64;
  for (size_t sets = 1; sets <= SETS_MAX; sets *= 2) {
    std::vector<cpu_set_t> allowed(sets);
    const size_t bytes = sets * sizeof(cpu_set_t);
    if (sched_getaffinity(0, bytes, allowed.data()) == 0)
      return static_cast<size_t>(std::max(CPU_COUNT_S(bytes, allowed.data()), 1));
    if (errno != EINVAL) break;
  }
  return unreported;
}

}  // namespace

size_t available_cpus(size_t unreported) {
  // More threads than a container's quota pays for would only be throttled together.
  static const std::optional<size_t> quota = cpu_quota();
  return std::min(cpus_of_affinity(unreported), quota.value_or(SIZE_MAX));
}

bool run_reported(const char* name, FunctionRef<void()> task) noexcept {
  try {
    task();
    return true;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "korvel: %s ended by an exception: %s\n", name, error.what());
  } catch (...) {
    std::fprintf(stderr, "korvel: %s ended by an exception of unknown type\n", name);
  }
  return false;
}

Thread& Thread::operator=(Thread&& other) noexcept {
  if (this != &other) {
    join();
    handle_ = other.handle_;
    joinable_ = std::exchange(other.joinable_, false);
  }
  return *this;
}

void Thread::join() {
  if (!std::exchange(joinable_, false)) return;
  if (pthread_equal(handle_, pthread_self()))
    pthread_detach(handle_);
  else
    pthread_join(handle_, nullptr);
}

std::expected<Thread, std::string> Thread::launch(std::unique_ptr<Body> body) {
  Thread thread;
  const int code = pthread_create(&thread.handle_, nullptr, enter, body.get());
  if (code != 0) return std::unexpected(IoError{code}.message());
  body.release();  // NOLINT: enter() owns it now
  thread.joinable_ = true;
  return thread;
}

void* Thread::enter(void* body) {
  std::unique_ptr<Body> owned(static_cast<Body*>(body));
  const char* const name = owned->name;
  char short_name[16] = {};
  std::strncpy(short_name, name, sizeof(short_name) - 1);
  pthread_setname_np(pthread_self(), short_name);
  // What the task captured is released under the same protection as it ran.
  run_reported(name, [&] {
    owned->run();
    owned.reset();
  });
  return nullptr;
}

}  // namespace korvel::base
