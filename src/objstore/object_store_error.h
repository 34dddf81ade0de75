// Why an operation on a bucket failed. The first three kinds are answers that callers act on; the
// texts reach operators unchanged.
#pragma once

#include <concepts>
#include <cstdint>
#include <expected>
#include <string>
#include <utility>
#include <variant>

#include "base/file.h"

namespace korvel::objstore {

class ObjectStoreError {
 public:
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

  // Implicit: `return std::unexpected(ObjectStoreError::NotFound{key})` in a function whose error
  // this is.
  template <typename Kind>
  requires std::constructible_from<Failure, Kind> &&
      (!std::same_as<std::remove_cvref_t<Kind>, ObjectStoreError>)
          ObjectStoreError(Kind&& failure)  // NOLINT
      : failure_(std::forward<Kind>(failure)) {}

  // Other, with the system's own text. Implicit, so that KORVEL_TRY wraps it.
  ObjectStoreError(const base::IoError& error)
      : ObjectStoreError(Other{error.message()}) {}  // NOLINT

  const Failure& failure() const { return failure_; }
  template <typename Kind>
  bool is() const {
    return std::holds_alternative<Kind>(failure_);
  }
  // The failure if it is of this kind, else nullptr; valid as long as this error.
  template <typename Kind>
  const Kind* as() const {
    return std::get_if<Kind>(&failure_);
  }

  // Whether a conditional put lost to another writer: PreconditionFailed or Conflict.
  bool is_lost_race() const { return is<PreconditionFailed>() || is<Conflict>(); }

  std::string message() const;

 private:
  Failure failure_;
};

template <typename T>
using Result = std::expected<T, ObjectStoreError>;
using Status = Result<void>;

// `return other_failure("...")` in a function that returns a Result.
inline std::unexpected<ObjectStoreError> other_failure(std::string message) {
  return std::unexpected(ObjectStoreError(ObjectStoreError::Other{std::move(message)}));
}

}  // namespace korvel::objstore
