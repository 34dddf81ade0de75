// Files by descriptor, and the steps that make a change durable: written beside, synced, renamed,
// directory synced. Every failure is the system's error number; callers put their own words in
// front.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <utility>

namespace korvel::base {

struct IoError {
  // In place of an errno: the system took none of the bytes and gave no reason.
  static constexpr int NO_PROGRESS = -1;

  int code;  // errno

  // "No such file or directory (os error 2)"
  std::string message() const;
};

// An open file, closed at the end of its scope. read_at and write_at may be called from any number
// of threads at once.
class File {
 public:
  File() = default;
  explicit File(int fd) : fd_(fd) {}
  File(File&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  File& operator=(File&& other) noexcept {
    std::swap(fd_, other.fd_);
    return *this;
  }
  ~File();

  // `flags` and `mode` as for open(2); the descriptor is not handed to child processes.
  static std::expected<File, IoError> open(const std::string& path, int flags, int mode = 0644);

  int fd() const { return fd_; }
  bool is_open() const { return fd_ >= 0; }

  // Fills `to` with up to `length` bytes from `offset`; fewer only at the end of the file.
  std::expected<size_t, IoError> read_at(uint64_t offset, char* to, size_t length) const;
  // Writes all of `bytes`, or fails with any part of them written.
  std::expected<void, IoError> write_at(uint64_t offset, std::string_view bytes) const;
  // The same at the descriptor's own position.
  std::expected<void, IoError> write(std::string_view bytes) const;

  std::expected<uint64_t, IoError> size() const;
  // The data and what is needed to read it back (fdatasync). After a failure nothing is known about
  // what reached the disk: a second call proves nothing.
  std::expected<void, IoError> sync() const;

 private:
  int fd_ = -1;
};

std::expected<std::string, IoError> read_file(const std::string& path);

// Makes creations, renames and removals in a directory durable.
std::expected<void, IoError> sync_directory(const std::string& path);

// Replaces the file at `path` so that a crash leaves the old content or the new, never a mixture.
// On return the new content is on disk. The temporary file is "<path>.tmp": one writer a path at a
// time.
std::expected<void, IoError> replace_file(const std::string& path, std::string_view bytes);

// The directory part of a path, "." without one.
std::string parent_directory(std::string_view path);

}  // namespace korvel::base
