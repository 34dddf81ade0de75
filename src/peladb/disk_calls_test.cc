/*
 * Defines open, write, rename, fsync and their kin for the test program, whose calls then land
 * here and go on by raw syscall. On the way a call may be counted and made to fail with EIO, a
 * sync may be held until a test lets it go, and an observer may hear of syncs and new files. The
 * lock `disk` ties this together: writes share it while an observer is set, and the observer is
 * called with it held alone, so that it sees a disk that stands still.
 */
#include "peladb/testing/disk_calls.h"

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

namespace peladb::disk_calls {

namespace {

std::atomic<int64_t> calls{0};
std::atomic<int64_t> first_failure{INT64_MAX};
std::atomic<int64_t> end_of_failures{INT64_MAX};

std::atomic<Observer*> observer{nullptr};
std::shared_mutex disk;  // held alone while the observer looks at it
thread_local bool is_observer = false;
std::string kept_file;  // guarded by `disk`

enum class Hold { None, NextSync, Reached };
// Set to NextSync by a HeldSync, to Reached by the sync that arrives, and back to None when the
// HeldSync goes.
std::atomic<Hold> hold{Hold::None};

void wait_while_held() {
  Hold next = Hold::NextSync;
  // One thread wins this exchange; other syncs pass while it is held.
  if (!hold.compare_exchange_strong(next, Hold::Reached)) return;
  hold.notify_all();
  hold.wait(Hold::Reached);
}

bool is_observed() { return observer.load() != nullptr && !is_observer; }

// With the disk to itself.
template <typename Tell>
void tell_observer(const Tell& tell) {
  // Read again under the lock: the observer may have been taken away since is_observed() looked.
  Observer* const present = observer.load();
  if (present == nullptr) return;
  // Writes by the observer itself must skip the lock, which this thread already holds, or
  // change_disk() would wait for itself.
  is_observer = true;
  tell(*present);
  is_observer = false;
}

// After fail(2, 4) calls 0 and 1 go through, 2 and 3 fail, and 4 goes through again. While
// first_failure is INT64_MAX nothing is counted.
bool fails_now() {
  if (first_failure.load(std::memory_order_relaxed) == INT64_MAX) return false;
  const int64_t call = calls.fetch_add(1);
  if (call < first_failure || call >= end_of_failures) return false;
  errno = EIO;
  return true;
}

template <typename Call>
auto change_disk(const Call& call) -> decltype(call()) {
  if (fails_now()) return -1;
  if (!is_observed()) return call();
  const std::shared_lock shared(disk);
  return call();
}

int sync(int file, long number) {
  wait_while_held();
  if (fails_now()) return -1;
  struct stat status;
  if (::fstat(file, &status) != 0) return -1;
  // Whatever else it is has its own way of refusing.
  if (!S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode)) {
    return static_cast<int>(syscall(number, file));
  }
  if (is_observed()) {
    const std::unique_lock alone(disk);
    tell_observer([file](Observer& present) { present.synced(file); });
  }
  // Success without a syscall: for regular files and directories a sync is only an event for the
  // observer.
  return 0;
}

int remove_file(const char* path) {
  if (fails_now()) return -1;
  // Taken even without an observer, because it also guards kept_file.
  const std::shared_lock shared(disk);
  if (kept_file == path) {
    errno = EIO;
    return -1;
  }
  return static_cast<int>(syscall(SYS_unlink, path));
}

int open_file(const char* path, int flags, mode_t mode) {
  const auto open = [&] {
    return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
  };
  if ((flags & O_CREAT) == 0) return open();
  if (fails_now()) return -1;
  if (!is_observed()) return open();
  // Alone, so that another thread's create or rename does not fall between the check and the open
  // and make is_new wrong.
  const std::unique_lock alone(disk);
  const bool is_new = ::access(path, F_OK) != 0;
  const int file = open();
  if (is_new && file >= 0) {
    tell_observer([file](Observer& present) { present.created(file); });
  }
  return file;
}

}  // namespace

void fail(int64_t first, int64_t end) {
  calls = 0;
  end_of_failures = end;
  // Last, because this is what switches the counting on.
  first_failure = first;
}

int64_t counted() { return calls; }

void refuse_removal_of(std::string path) {
  const std::unique_lock alone(disk);
  kept_file = std::move(path);
}

HeldSync::HeldSync() { hold = Hold::NextSync; }

HeldSync::~HeldSync() {
  hold = Hold::None;
  hold.notify_all();
}

void HeldSync::await() const { hold.wait(Hold::NextSync); }

void observe(Observer* next) {
  // Waits for a running callback, so the old observer is out of use once this returns.
  const std::unique_lock alone(disk);
  observer = next;
}

}  // namespace peladb::disk_calls

using peladb::disk_calls::change_disk;

extern "C" {

int open(const char* path, int flags, ...) {
  mode_t mode = 0;
  if ((flags & O_CREAT) != 0) {
    va_list arguments;
    va_start(arguments, flags);
    mode = va_arg(arguments, mode_t);
    va_end(arguments);
  }
  return peladb::disk_calls::open_file(path, flags, mode);
}
ssize_t write(int file, const void* bytes, size_t length) {
  return change_disk([&] { return static_cast<ssize_t>(syscall(SYS_write, file, bytes, length)); });
}
ssize_t pwrite(int file, const void* bytes, size_t length, off_t offset) {
  return change_disk(
      [&] { return static_cast<ssize_t>(syscall(SYS_pwrite64, file, bytes, length, offset)); });
}
ssize_t writev(int file, const iovec* parts, int count) {
  return change_disk([&] { return static_cast<ssize_t>(syscall(SYS_writev, file, parts, count)); });
}
ssize_t pwritev(int file, const iovec* parts, int count, off_t offset) {
  return change_disk(
      [&] { return static_cast<ssize_t>(syscall(SYS_pwritev, file, parts, count, offset, 0)); });
}
int ftruncate(int file, off_t length) noexcept {
  return change_disk([&] { return static_cast<int>(syscall(SYS_ftruncate, file, length)); });
}
int rename(const char* from, const char* to) noexcept {
  return change_disk([&] { return static_cast<int>(syscall(SYS_rename, from, to)); });
}
int unlink(const char* path) noexcept { return peladb::disk_calls::remove_file(path); }
int fsync(int file) { return peladb::disk_calls::sync(file, SYS_fsync); }
int fdatasync(int file) { return peladb::disk_calls::sync(file, SYS_fdatasync); }

}  // extern "C"
