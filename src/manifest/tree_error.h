// Why the published state of a namespace could not be read or written. Layers above put their own
// words in front of these texts.
#pragma once

#include <concepts>
#include <expected>
#include <string>
#include <utility>
#include <variant>

#include "base/digest.h"

namespace korvel::manifest {

class TreeError {
 public:
  struct Missing {
    base::ContentDigest node;
  };
  struct DigestMismatch {
    base::ContentDigest expected;
    base::ContentDigest got;
  };
  // Also the refusal of a name that can't be part of a key.
  struct Corrupt {
    std::string what;
  };
  struct Store {
    std::string cause;
  };
  // Another writer has published meanwhile; nothing was written.
  struct RootAdvanced {
    std::string cause;
  };
  using Failure = std::variant<Missing, DigestMismatch, Corrupt, Store, RootAdvanced>;

  // Implicit: `return std::unexpected(TreeError::Corrupt{...})` in a function whose error this is.
  template <typename Kind>
  requires std::constructible_from<Failure, Kind> &&
      (!std::same_as<std::remove_cvref_t<Kind>, TreeError>)TreeError(Kind&& failure)  // NOLINT
      : failure_(std::forward<Kind>(failure)) {}

  const Failure& failure() const { return failure_; }
  template <typename Kind>
  bool is() const {
    return std::holds_alternative<Kind>(failure_);
  }

  std::string message() const;

 private:
  Failure failure_;
};

template <typename T>
using Result = std::expected<T, TreeError>;

// `return corrupt("...")` in a function that returns a Result.
inline std::unexpected<TreeError> corrupt(std::string what) {
  return std::unexpected(TreeError(TreeError::Corrupt{std::move(what)}));
}

}  // namespace korvel::manifest
