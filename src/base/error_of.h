// The frame of an error type that is one of several kinds, each with data of its own. A module
// lists its kinds in a struct, and adds the texts:
//
//   struct TreeErrorKinds {
//     struct Corrupt { std::string what; };
//     ...
//     using Failure = std::variant<Corrupt, ...>;
//   };
//   class TreeError : public base::ErrorOf<TreeErrorKinds> {
//    public:
//     using ErrorOf::ErrorOf;
//     std::string message() const;
//   };
//
// An error is immutable and two words wide, so results that carry one stay small and cheap to copy.
#pragma once

#include <memory>
#include <type_traits>
#include <utility>
#include <variant>

namespace korvel::base {

template <typename Kind, typename Variant>
inline constexpr bool IS_ALTERNATIVE = false;
template <typename Kind, typename... Alternatives>
inline constexpr bool IS_ALTERNATIVE<Kind, std::variant<Alternatives...>> =
    (std::is_same_v<Kind, Alternatives> || ...);

template <typename Kinds>
class ErrorOf : public Kinds {
 public:
  using Failure = typename Kinds::Failure;

  // Implicit, for `return std::unexpected(TreeError::Corrupt{...})`.
  template <typename Kind>
  requires IS_ALTERNATIVE<std::remove_cvref_t<Kind>, Failure> ErrorOf(Kind&& kind)  // NOLINT
      : failure_(std::make_shared<const Failure>(std::forward<Kind>(kind))) {}

  const Failure& failure() const { return *failure_; }
  template <typename Kind>
  bool is() const {
    return std::holds_alternative<Kind>(*failure_);
  }
  // nullptr for an error of another kind.
  template <typename Kind>
  const Kind* as() const {
    return std::get_if<Kind>(failure_.get());
  }

 private:
  std::shared_ptr<const Failure> failure_;
};

}  // namespace korvel::base
