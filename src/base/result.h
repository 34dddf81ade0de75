// Failures are values: functions that can fail return std::expected<T, E>, and these macros hand an
// error to the caller in one line. The error converts implicitly to the caller's error type.
#pragma once

#include <expected>
#include <type_traits>
#include <utility>

#define KORVEL_RESULT_CONCAT_(a, b) a##b
#define KORVEL_RESULT_CONCAT(a, b) KORVEL_RESULT_CONCAT_(a, b)

// KORVEL_TRY(name, expression): `name` becomes the value, or the function returns the error.
#define KORVEL_TRY(name, ...) \
  KORVEL_TRY_IMPL_(KORVEL_RESULT_CONCAT(korvel_try_, __COUNTER__), name, __VA_ARGS__)
#define KORVEL_TRY_IMPL_(temporary, name, ...)            \
  auto temporary = (__VA_ARGS__);                         \
  if (!temporary) [[unlikely]]                            \
    return std::unexpected(std::move(temporary).error()); \
  auto name = std::move(*temporary)

// KORVEL_TRY_ASSIGN(target, expression): the same for a variable that exists already.
#define KORVEL_TRY_ASSIGN(target, ...) \
  KORVEL_TRY_ASSIGN_IMPL_(KORVEL_RESULT_CONCAT(korvel_try_, __COUNTER__), target, __VA_ARGS__)
#define KORVEL_TRY_ASSIGN_IMPL_(temporary, target, ...)   \
  auto temporary = (__VA_ARGS__);                         \
  if (!temporary) [[unlikely]]                            \
    return std::unexpected(std::move(temporary).error()); \
  target = std::move(*temporary)

// KORVEL_TRY_VOID(expression): for results without a value.
#define KORVEL_TRY_VOID(...)                                                     \
  do {                                                                           \
    if (auto korvel_try_result = (__VA_ARGS__); !korvel_try_result) [[unlikely]] \
      return std::unexpected(std::move(korvel_try_result).error());              \
  } while (false)
