// Why the published state of a namespace could not be read or written. Layers above put their own
// words in front of these texts.
#pragma once

#include <expected>
#include <string>
#include <utility>
#include <variant>

#include "base/digest.h"
#include "base/error_of.h"

namespace korvel::manifest {

struct TreeErrorKinds {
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
};

class TreeError : public base::ErrorOf<TreeErrorKinds> {
 public:
  using ErrorOf::ErrorOf;

  std::string message() const;
};

template <typename T>
using Result = std::expected<T, TreeError>;

// `return corrupt("...")` in a function that returns a Result.
inline std::unexpected<TreeError> corrupt(std::string what) {
  return std::unexpected(TreeError(TreeError::Corrupt{std::move(what)}));
}

}  // namespace korvel::manifest
