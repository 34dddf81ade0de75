// Why an operation on a bucket failed. The first three kinds are answers that callers act on; the
// texts reach operators unchanged.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <utility>
#include <variant>

#include "base/error_of.h"
#include "base/file.h"

namespace korvel::objstore {

struct ObjectStoreErrorKinds {
  // The condition of a put did not hold; nothing was written.
  struct PreconditionFailed {
    std::string key;
  };
  // The store reports a put as neither done nor refused for its condition. Who races on a key takes
  // it as a lost race.
  struct Conflict {
    std::string key;
  };
  struct NotFound {
    std::string key;
  };
  struct RangeOutOfBounds {
    std::string key;
    uint64_t offset;
    uint64_t len;
    uint64_t size;  // of the object, in bytes
  };
  // Everything else; the message is the whole explanation.
  struct Other {
    std::string message;
  };
  using Failure = std::variant<PreconditionFailed, Conflict, NotFound, RangeOutOfBounds, Other>;
};

class ObjectStoreError : public base::ErrorOf<ObjectStoreErrorKinds> {
 public:
  using ErrorOf::ErrorOf;

  // Other, with the system's own text. Implicit, so that KORVEL_TRY wraps it.
  ObjectStoreError(const base::IoError& error)
      : ObjectStoreError(Other{error.message()}) {}  // NOLINT

  // Whether a conditional put lost to another writer: PreconditionFailed or Conflict.
  bool is_lost_race() const { return is<PreconditionFailed>() || is<Conflict>(); }

  std::string message() const;
};

template <typename T>
using Result = std::expected<T, ObjectStoreError>;
using Status = Result<void>;

// `return other_failure("...")` in a function that returns a Result.
inline std::unexpected<ObjectStoreError> other_failure(std::string message) {
  return std::unexpected(ObjectStoreError(ObjectStoreError::Other{std::move(message)}));
}

}  // namespace korvel::objstore
