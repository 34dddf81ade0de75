/*
 * Wraps descriptor calls so that short transfers are continued, calls interrupted by a signal are
 * repeated and failures come back as IoError values. Both write methods share one loop, write_all,
 * and differ in the system call they hand it. replace_file builds on the rest: open a temporary
 * file, write, sync, rename, then sync the parent directory, in that order. Errors travel through
 * errno, so last_error() has to run before another call can change it.
 */
#include "base/file.h"

#include <cerrno>
#include <cstdio>
#include <system_error>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/result.h"

namespace korvel::base {

namespace {

std::unexpected<IoError> last_error() { return std::unexpected(IoError{errno}); }

// Repeats a system call that a signal interrupted.
template <typename Call>
auto uninterrupted(const Call& call) {
  while (true) {
    const auto result = call();
    // errno keeps its old value after a success, so the result is tested first.
    if (result >= 0 || errno != EINTR) return result;
  }
}

template <typename WriteSome>
std::expected<void, IoError> write_all(std::string_view bytes, const WriteSome& write_some) {
  while (!bytes.empty()) {
    const ssize_t written = uninterrupted([&] { return write_some(bytes); });
    if (written < 0) return last_error();
    // Without this check a call that keeps taking nothing would loop for ever.
    if (written == 0) return std::unexpected(IoError{IoError::NO_PROGRESS});
    bytes.remove_prefix(static_cast<size_t>(written));
  }
  return {};
}

}  // namespace

std::string IoError::message() const {
  if (code == NO_PROGRESS) return "failed to write whole buffer";
  return std::generic_category().message(code) + " (os error " + std::to_string(code) + ")";
}

// A default or moved-from File holds -1 and closes nothing.
File::~File() {
  if (fd_ >= 0) ::close(fd_);
}

std::expected<File, IoError> File::open(const std::string& path, int flags, int mode) {
  // The system would take the text before it, and open another file.
  if (path.find('\0') != std::string::npos) return std::unexpected(IoError{EINVAL});
  const int fd = uninterrupted([&] { return ::open(path.c_str(), flags | O_CLOEXEC, mode); });
  if (fd < 0) return last_error();
  return File(fd);
}

std::expected<size_t, IoError> File::read_at(uint64_t offset, char* to, size_t length) const {
  size_t done = 0;
  while (done < length) {
    // A read can stop short before the end of the file. If 6 of 10 bytes arrive, the next round
    // asks for 4 at offset + 6.
    const ssize_t got = uninterrupted(
        [&] { return ::pread(fd_, to + done, length - done, static_cast<off_t>(offset + done)); });
    if (got < 0) return last_error();
    if (got == 0) break;
    done += static_cast<size_t>(got);
  }
  return done;
}

std::expected<void, IoError> File::write_at(uint64_t offset, std::string_view bytes) const {
  return write_all(bytes, [&](std::string_view rest) {
    const ssize_t written = ::pwrite(fd_, rest.data(), rest.size(), static_cast<off_t>(offset));
    // write_all shortens only the text, so the offset moves here: of 10 bytes at 100, 4 taken
    // leave 6 for 104.
    if (written > 0) offset += static_cast<uint64_t>(written);
    return written;
  });
}

std::expected<void, IoError> File::write(std::string_view bytes) const {
  return write_all(bytes,
                   [&](std::string_view rest) { return ::write(fd_, rest.data(), rest.size()); });
}

std::expected<uint64_t, IoError> File::size() const {
  struct stat status;
  if (::fstat(fd_, &status) != 0) return last_error();
  return static_cast<uint64_t>(status.st_size);
}

std::expected<void, IoError> File::sync() const {
  if (uninterrupted([&] { return ::fdatasync(fd_); }) != 0) return last_error();
  return {};
}

std::expected<std::string, IoError> read_file(const std::string& path) {
  KORVEL_TRY(file, File::open(path, O_RDONLY));
  KORVEL_TRY(size, file.size());
  // The size is a first guess: the file can grow, and pipes and special files report none.
  std::string content;
  size_t length = 0;
  while (true) {
    // The extra byte lets a file of unchanged size end in the first buffer: 5 bytes get room for
    // 6, and the next read returns 0. A full buffer doubles, so a reported size of 0 goes 1, 2, 4.
    content.resize(length == 0 ? static_cast<size_t>(size) + 1 : 2 * length);
    while (length < content.size()) {
      const ssize_t got = uninterrupted(
          [&] { return ::read(file.fd(), content.data() + length, content.size() - length); });
      if (got < 0) return last_error();
      if (got == 0) {
        content.resize(length);
        return content;
      }
      length += static_cast<size_t>(got);
    }
  }
}

std::string parent_directory(std::string_view path) {
  const size_t slash = path.rfind('/');
  if (slash == std::string_view::npos) return ".";
  // A slash at the front is the root itself, not an empty name. A trailing slash counts as the
  // last one: "a/b/" gives "a/b".
  return slash == 0 ? "/" : std::string(path.substr(0, slash));
}

std::expected<void, IoError> sync_directory(const std::string& path) {
  KORVEL_TRY(directory, File::open(path, O_RDONLY | O_DIRECTORY));
  // EINVAL is a file system that can't sync directories, or is read-only: it has nothing to offer.
  if (uninterrupted([&] { return ::fsync(directory.fd()); }) != 0 && errno != EINVAL)
    return last_error();
  return {};
}

std::expected<void, IoError> replace_file(const std::string& path, std::string_view bytes) {
  const std::string temporary = path + ".tmp";
  // Every early return in here ends at the one check below, which removes the temporary file.
  const auto replace = [&]() -> std::expected<void, IoError> {
    KORVEL_TRY(file, File::open(temporary, O_WRONLY | O_CREAT | O_TRUNC));
    KORVEL_TRY_VOID(file.write(bytes));
    // The content must be on disk before the rename, or a crash could leave the new name on
    // incomplete data.
    KORVEL_TRY_VOID(file.sync());
    if (::rename(temporary.c_str(), path.c_str()) != 0) return last_error();
    return {};
  };
  if (auto replaced = replace(); !replaced) {
    ::unlink(temporary.c_str());
    return replaced;
  }
  // If this step fails, the call reports an error although `path` already holds the new content.
  return sync_directory(parent_directory(path));
}

}  // namespace korvel::base
