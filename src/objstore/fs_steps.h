// The steps in which a directory bucket changes its file system. An observer sees each one before
// and after it happens and may make it fail, which is how tests reach what only a broken disk would
// show.
#pragma once

#include <cstdint>
#include <expected>
#include <string>

#include "base/file.h"

namespace korvel::objstore {

template <typename T>
using IoResult = std::expected<T, base::IoError>;
using IoStatus = IoResult<void>;

struct FsStep {
  enum class Kind : uint8_t {
    CreateDir,
    CreateTemp,
    WriteTemp,
    SyncTemp,
    Rename,  // of a temporary file onto an object
    Link,    // of an object's name to a temporary file
    RemoveObject,
    RemoveTemp,
    SyncDir,
  };

  Kind kind;
  std::string path;    // of what the step works on
  std::string object;  // of the object that Rename and Link give a name to
};

// The base class observes without effect. Called from every thread that uses the store.
class FsHooks {
 public:
  virtual ~FsHooks() = default;
  // A failure takes the place of the step: it isn't performed, and after() isn't called.
  virtual IoStatus before(const FsStep&) { return {}; }
  // Called whether or not the step succeeded; a failure turns a success into this failure.
  virtual IoStatus after(const FsStep&) { return {}; }
};

}  // namespace korvel::objstore
