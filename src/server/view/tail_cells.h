// The indexes through which a tail is searched. Each is built by the first query that needs it,
// under a lock of its own that the others wait at. That of a run of documents serves all tails that
// hold the run, so a query after a write indexes only what is new.
#pragma once

#include <memory>

#include "base/named_mutex.h"
#include "base/result.h"
#include "server/common/server_error.h"

namespace korvel::index {
class JoinedSegment;
struct SegmentRun;
}  // namespace korvel::index
namespace korvel::vector {
class FlatVectorIndex;
}

namespace korvel::server {

template <typename Value>
class TailCell {
 public:
  using Shared = std::shared_ptr<const Value>;

  explicit TailCell(const char* lock_name) : mutex_(lock_name) {}

  // A build that fails, or finds nothing to build, is tried again by the next caller.
  template <typename Build>
  Result<Shared> get(Build build) {
    KORVEL_TRY(guard, mutex_.lock());
    if (!value_) {
      KORVEL_TRY_ASSIGN(value_, build());
    }
    return value_;
  }

 private:
  base::NamedMutex mutex_;
  Shared value_;
};

// Of a run.
class RunCells {
 public:
  TailCell<index::SegmentRun> text{"tail run cell"};
  TailCell<vector::FlatVectorIndex> vectors{"tail vector cell"};
};

// Of a whole tail.
class TailCells {
 public:
  TailCell<index::JoinedSegment> text{"tail cell"};
  RunCells last_run;  // of the documents behind the full runs
};

}  // namespace korvel::server
