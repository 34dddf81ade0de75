/*
 * Checks how errors arise from status numbers and from a failed system call, and the texts that
 * they give.
 */
#include "peladb/common/db_error.h"

#include <cerrno>

#include <gtest/gtest.h>

#include "base/file.h"
#include "base/result.h"

namespace peladb {
namespace {

// A known number brings no details, so most texts end at the prefix, as in "corruption: ". The
// table has no row for -11 or 5, and -16 belongs to Unknown itself; all three come back as Unknown
// with the number in the text.
TEST(DbError, StatusNumbersComeBackAsErrors) {
  const struct {
    int32_t status;
    DbError::Kind kind;
    std::string_view text;
  } cases[] = {
      {-1, DbError::Kind::Memory, "memory error: "},
      {-2, DbError::Kind::InvalidArgs, "invalid arguments: "},
      {-3, DbError::Kind::NotFound, "not found"},
      {-4, DbError::Kind::Io, "io error: io error"},
      {-5, DbError::Kind::Corruption, "corruption: "},
      {-6, DbError::Kind::Exists, "already exists: "},
      {-7, DbError::Kind::Conflict, "transaction conflict: "},
      {-8, DbError::Kind::TooLarge, "too large: "},
      {-9, DbError::Kind::MemoryLimit, "memory limit reached: "},
      {-10, DbError::Kind::InvalidDb, "invalid database: "},
      {-11, DbError::Kind::Unknown, "unknown error: code -11"},
      {-12, DbError::Kind::Locked, "locked: "},
      {-13, DbError::Kind::ReadOnly, "read-only: "},
      {-14, DbError::Kind::Busy, "busy: "},
      {-15, DbError::Kind::Poisoned, "poisoned (fail-stop after durability failure): "},
      {-16, DbError::Kind::Unknown, "unknown error: code -16"},
      {5, DbError::Kind::Unknown, "unknown error: code 5"},
  };
  for (const auto& expected : cases) {
    const DbError error = DbError::from_status(expected.status);
    EXPECT_EQ(error.kind(), expected.kind) << expected.status;
    EXPECT_EQ(error.to_string(), expected.text);
  }
}

TEST(DbError, DescribesItselfForDiagnostics) {
  EXPECT_EQ(DbError::not_found().debug_string(), "NotFound");
  // Quotes inside the message come back escaped, so the part in parentheses stays one quoted
  // string.
  EXPECT_EQ(DbError::corruption("a \"b\"").debug_string(), "Corruption(\"a \\\"b\\\"\")");
}

TEST(DbError, CarriesTheErrorOfAFailedSystemCall) {
  const auto read = []() -> Result<std::string> {
    // The failure here is an IoError; KORVEL_TRY hands it on, and the implicit constructor of
    // DbError turns it into kind Io.
    KORVEL_TRY(text, korvel::base::read_file("/no/such/file"));
    return text;
  };
  const auto result = read();
  ASSERT_FALSE(result);
  EXPECT_EQ(result.error().kind(), DbError::Kind::Io);
  EXPECT_EQ(result.error().error_number(), ENOENT);
  // The Io prefix is followed by the IoError's own message, which ends with the number, 2 for
  // ENOENT.
  EXPECT_EQ(result.error().to_string(), "io error: No such file or directory (os error 2)");
}

}  // namespace
}  // namespace peladb
