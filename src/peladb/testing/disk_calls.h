// The system calls through which the engine changes the disk, as this test program makes them:
// disk_calls_test.cc puts its own functions in their place.
//
// They can be made to fail, and an observer can record what a power cut would leave. Syncs only
// pretend: no test outlives the machine it runs on, and real ones would be most of the time.
#pragma once

#include <cstdint>
#include <string>

namespace peladb::disk_calls {

// From now on counts the calls that can fail to reach the disk, and fails those from number `first`
// up to `end` with EIO. The first call has number 0.
void fail(int64_t first, int64_t end = INT64_MAX);
int64_t counted();

// Removing this file fails; "" for none.
void refuse_removal_of(std::string path);

// Holds up the next sync of anybody for as long as it lives. One at a time.
class HeldSync {
 public:
  HeldSync();
  ~HeldSync();
  HeldSync(const HeldSync&) = delete;
  HeldSync& operator=(const HeldSync&) = delete;

  // Until a thread has come to that sync.
  void await() const;
};

// Told of every call on a file or directory, on the thread that makes it. Nobody else changes the
// disk through these calls until it returns.
class Observer {
 public:
  virtual ~Observer() = default;
  virtual void created(int file) = 0;
  virtual void synced(int file_or_directory) = 0;
};

// One at a time; nullptr for none.
void observe(Observer* observer);

}  // namespace peladb::disk_calls
