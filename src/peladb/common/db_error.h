// The one error type of the engine. Every operation that can fail returns a Result or a Status; no
// operation reports failure any other way, and no exception leaves the engine.
//
// Plain values without shared state: any thread may make, copy and read them.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

namespace korvel::base {
struct IoError;
}

namespace peladb {

class DbError {
 public:
  enum class Kind : uint8_t {
    Memory,
    InvalidArgs,
    NotFound,
    Io,
    Corruption,
    Exists,
    Conflict,
    TooLarge,
    MemoryLimit,
    InvalidDb,
    Locked,
    ReadOnly,
    Busy,
    Poisoned,
    Unknown,
  };

  DbError(Kind kind, std::string message) : kind_(kind), message_(std::move(message)) {}

  // Io; implicit, so that KORVEL_TRY hands the failures of base/file.h on.
  DbError(const korvel::base::IoError& error);  // NOLINT

  static DbError memory(std::string message) { return {Kind::Memory, std::move(message)}; }
  static DbError invalid_args(std::string message) {
    return {Kind::InvalidArgs, std::move(message)};
  }
  static DbError not_found() { return {Kind::NotFound, {}}; }
  // An I/O failure that no system call reported, such as a file that ends early.
  static DbError io(std::string message) { return {Kind::Io, std::move(message)}; }
  // The failure of a system call, described by its errno.
  static DbError os(int error_number);
  static DbError corruption(std::string message) { return {Kind::Corruption, std::move(message)}; }
  static DbError exists(std::string message) { return {Kind::Exists, std::move(message)}; }
  static DbError conflict(std::string message) { return {Kind::Conflict, std::move(message)}; }
  static DbError too_large(std::string message) { return {Kind::TooLarge, std::move(message)}; }
  static DbError invalid_db(std::string message) { return {Kind::InvalidDb, std::move(message)}; }
  static DbError locked(std::string message) { return {Kind::Locked, std::move(message)}; }
  static DbError read_only(std::string message) { return {Kind::ReadOnly, std::move(message)}; }
  static DbError busy(std::string message) { return {Kind::Busy, std::move(message)}; }
  static DbError poisoned(std::string message) { return {Kind::Poisoned, std::move(message)}; }
  static DbError unknown(std::string message) { return {Kind::Unknown, std::move(message)}; }

  // The error behind a status number that crossed a thread boundary; 0 is success and has none.
  static DbError from_status(int32_t code);

  Kind kind() const { return kind_; }
  bool is(Kind kind) const { return kind_ == kind; }
  bool is_not_found() const { return kind_ == Kind::NotFound; }

  // The errno of a failed system call; 0 for every other error.
  int error_number() const { return error_number_; }

  // The bare message, without the words that to_string() puts in front of it.
  const std::string& message() const { return message_; }

  // For people: "corruption: block: checksum mismatch".
  std::string to_string() const;
  // For diagnostics: Corruption("block: checksum mismatch").
  std::string debug_string() const;

  friend bool operator==(const DbError&, const DbError&) = default;

 private:
  Kind kind_;
  int error_number_ = 0;
  std::string message_;
};

template <typename T>
using Result = std::expected<T, DbError>;
using Status = Result<void>;

}  // namespace peladb
