// The one error type that reaches the clients of a node. Each kind becomes one status code; clients
// tell conditions apart by it, never by the text.
#pragma once

#include <concepts>
#include <expected>
#include <string>
#include <utility>
#include <variant>

namespace korvel::server {

class ServerError {
 public:
  // The request itself is malformed or breaks a limit.
  struct InvalidRequest {
    std::string message;
  };
  // A failure that the client can do nothing about.
  struct Internal {
    std::string message;
  };
  using Failure = std::variant<InvalidRequest, Internal>;

  // Implicit: `return std::unexpected(ServerError::Internal{...})` in a function whose error this
  // is.
  template <typename Kind>
  requires std::constructible_from<Failure, Kind> &&
      (!std::same_as<std::remove_cvref_t<Kind>, ServerError>)ServerError(Kind&& failure)  // NOLINT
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
using Result = std::expected<T, ServerError>;

}  // namespace korvel::server
