/*
 * Ties each error kind to its name, text prefix and status number through one table. The text
 * functions index it by kind while from_status() searches it by number, so a new kind needs its
 * row at the same position as in the enum.
 */
#include "peladb/common/db_error.h"

#include <array>

#include <fmt/format.h>

#include "base/file.h"
#include "base/text.h"

namespace peladb {

namespace {

struct KindNames {
  std::string_view name;
  std::string_view prefix;  // of the text for people
  int32_t status;
};

// In the order of DbError::Kind. There is no status -11: it reads as an unknown one.
constexpr std::array<KindNames, 15> KINDS = {{
    {"Memory", "memory error: ", -1},
    {"InvalidArgs", "invalid arguments: ", -2},
    {"NotFound", "not found", -3},
    {"Io", "io error: ", -4},
    {"Corruption", "corruption: ", -5},
    {"Exists", "already exists: ", -6},
    {"Conflict", "transaction conflict: ", -7},
    {"TooLarge", "too large: ", -8},
    {"MemoryLimit", "memory limit reached: ", -9},
    {"InvalidDb", "invalid database: ", -10},
    {"Locked", "locked: ", -12},
    {"ReadOnly", "read-only: ", -13},
    {"Busy", "busy: ", -14},
    {"Poisoned", "poisoned (fail-stop after durability failure): ", -15},
    {"Unknown", "unknown error: ", -16},
}};

const KindNames& names_of(DbError::Kind kind) { return KINDS[static_cast<size_t>(kind)]; }

}  // namespace

DbError::DbError(const korvel::base::IoError& error)
    : kind_(Kind::Io), error_number_(error.code), message_(error.message()) {}

DbError DbError::os(int error_number) { return korvel::base::IoError{error_number}; }

DbError DbError::from_status(int32_t code) {
  for (size_t i = 0; i < KINDS.size(); ++i) {
    const auto kind = static_cast<Kind>(i);
    // Unknown is passed over even for its own number, so that the fallback below records it as
    // "code -16".
    if (KINDS[i].status != code || kind == Kind::Unknown) continue;
    // A bare number brings no message along, so kinds other than Io come back with an empty one.
    return {kind, kind == Kind::Io ? "io error" : ""};
  }
  return unknown(fmt::format("code {}", code));
}

std::string DbError::to_string() const {
  return fmt::format("{}{}", names_of(kind_).prefix, message_);
}

std::string DbError::debug_string() const {
  // Has no message to quote; the general form would print NotFound("").
  if (kind_ == Kind::NotFound) return "NotFound";
  return fmt::format("{}({})", names_of(kind_).name, korvel::base::quoted(message_));
}

}  // namespace peladb
