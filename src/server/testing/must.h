// For the steps of tests and fixtures that are not what is being tested.
#pragma once

#include <expected>
#include <stdexcept>
#include <type_traits>
#include <utility>

namespace korvel::server {

// The value of a result that the test can't go on without.
template <typename T, typename Error>
T must(std::expected<T, Error> result) {
  if (!result) throw std::runtime_error(result.error().message());
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}

}  // namespace korvel::server
