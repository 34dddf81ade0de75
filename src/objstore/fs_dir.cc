/*
 * Performs a directory bucket's file system calls relative to open directories, and passes each
 * change through observed(), where the FsHooks may watch it or make it fail. New bytes go to disk
 * in two stages: TempObject::write() creates, fills and syncs a file under a temporary name, then
 * replace_object() renames it or create_object() links it to the object's name. The new name
 * itself is durable only after the caller's FsDir::sync(). Directories opened from one another
 * share the same hooks.
 */
#include "objstore/fs_dir.h"

#include <algorithm>
#include <atomic>
#include <cerrno>

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/result.h"

namespace korvel::objstore {
namespace {

using Kind = FsStep::Kind;

std::unexpected<base::IoError> last_error() { return std::unexpected(base::IoError{errno}); }

// Has to be given the system call's result directly, since it reads errno, which a later call
// could overwrite.
IoStatus outcome(int returned) {
  if (returned < 0) return last_error();
  return {};
}

// The step's own error outranks the observer's: if mkdirat() fails with EEXIST and after() with
// EIO, the caller gets EEXIST and can still take the directory as present. An error from after()
// alone is returned although the step has taken effect.
template <typename Perform>
IoStatus observed(FsHooks& hooks, const FsStep& step, const Perform& perform) {
  KORVEL_TRY_VOID(hooks.before(step));
  const IoStatus performed = perform();
  const IoStatus observation = hooks.after(step);
  return performed ? observation : performed;
}

// O_NOFOLLOW refuses a link in the last component only, which is enough because callers pass one
// component at a time.
IoResult<base::File> open_at(int directory, const char* name, int flags, mode_t mode = 0) {
  while (true) {
    const int fd = ::openat(directory, name, flags | O_NOFOLLOW | O_CLOEXEC, mode);
    if (fd >= 0) return base::File(fd);
    if (errno != EINTR) return last_error();
  }
}

IoResult<base::File> open_directory_at(int directory, const char* name) {
  return open_at(directory, name, O_RDONLY | O_DIRECTORY);
}

// Unique within the process. A name can exist all the same: an earlier process with the same id may
// have been killed, as happens in containers.
std::atomic<uint64_t> next_temp_number{0};

}  // namespace

// Walks down from "/" one component at a time, so that O_NOFOLLOW covers each of them: "/srv/data"
// opens "/", then "srv" in it, then "data" in that.
IoResult<std::shared_ptr<const FsDir>> FsDir::open(std::string_view path,
                                                   std::shared_ptr<FsHooks> hooks) {
  KORVEL_TRY(directory, open_directory_at(AT_FDCWD, "/"));
  for (size_t at = 0; at < path.size();) {
    // Behind the last slash find() returns npos, which min() turns into the path's length. An
    // empty stretch, like the one before the leading slash, opens nothing.
    const size_t end = std::min(path.find('/', at), path.size());
    if (end > at) {
      const std::string name(path.substr(at, end - at));
      KORVEL_TRY_ASSIGN(directory, open_directory_at(directory.fd(), name.c_str()));
    }
    at = end + 1;
  }
  return std::shared_ptr<const FsDir>(
      new FsDir(std::string(path), std::move(directory), std::move(hooks)));
}

IoResult<std::shared_ptr<const FsDir>> FsDir::open_dir(const std::string& name) const {
  KORVEL_TRY(directory, open_directory_at(fd(), name.c_str()));
  return std::shared_ptr<const FsDir>(new FsDir(path_of(name), std::move(directory), hooks_));
}

std::string FsDir::path_of(std::string_view name) const {
  // The root directory's path already ends in a slash; a second one would give "//name".
  return fmt::format("{}{}{}", path_, path_.ends_with('/') ? "" : "/", name);
}

IoResult<FsDir::Id> FsDir::id() const {
  struct stat status;
  if (::fstat(fd(), &status) != 0) return last_error();
  return Id{status.st_dev, status.st_ino};
}

IoResult<FsDir::OpenObject> FsDir::open_object(const std::string& name) const {
  // Not waiting matters for a pipe that somebody put there: it would block until a writer comes.
  KORVEL_TRY(file, open_at(fd(), name.c_str(), O_RDONLY | O_NONBLOCK));
  struct stat status;
  // Asks the open file and not the name, so that type and size belong to the very file that will
  // be read, even if the name is given to another one meanwhile.
  if (::fstat(file.fd(), &status) != 0) return last_error();
  if (S_ISDIR(status.st_mode)) return std::unexpected(base::IoError{EISDIR});
  if (!S_ISREG(status.st_mode)) return std::unexpected(base::IoError{EINVAL});
  return OpenObject{std::move(file), static_cast<uint64_t>(status.st_size)};
}

bool FsDir::contains(const std::string& name) const {
  struct stat status;
  return ::fstatat(fd(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
}

IoStatus FsDir::create_dir(const std::string& name) const {
  return observed(*hooks_, {Kind::CreateDir, path_of(name), {}},
                  [&] { return outcome(::mkdirat(fd(), name.c_str(), 0755)); });
}

IoStatus FsDir::remove_object(const std::string& name) const {
  return observed(*hooks_, {Kind::RemoveObject, path_of(name), {}},
                  [&] { return outcome(::unlinkat(fd(), name.c_str(), 0)); });
}

IoStatus FsDir::sync() const {
  return observed(*hooks_, {Kind::SyncDir, path_, {}}, [&]() -> IoStatus {
    while (::fsync(fd()) != 0) {
      if (errno == EINVAL) break;  // a file system that can't, as in base::sync_directory()
      if (errno != EINTR) return last_error();
    }
    return {};
  });
}

IoResult<TempObject> TempObject::write(std::shared_ptr<const FsDir> dir, const std::string& leaf,
                                       std::string_view bytes) {
  FsHooks& hooks = *dir->hooks_;
  while (true) {
    // For leaf "a", process 42 and number 0 this is ".a.tmp-42-0". Listings recognize such a name
    // by the "tmp-" behind its last dot, so the two places must change together.
    TempObject temporary(leaf, fmt::format(".{}.tmp-{}-{}", leaf, ::getpid(), next_temp_number++));
    const std::string path = dir->path_of(temporary.name_);
    base::File file;
    const IoStatus created = observed(hooks, {Kind::CreateTemp, path, {}}, [&]() -> IoStatus {
      KORVEL_TRY_ASSIGN(
          file, open_at(dir->fd(), temporary.name_.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600));
      temporary.dir_ = dir;  // from here on the name is ours to remove
      return {};
    });
    // Only a name that was already taken leads to another round with the next number. If the file
    // is open, the EEXIST came from after(), and the write ends with that error while the
    // destructor removes the file.
    if (!created && !file.is_open() && created.error().code == EEXIST) continue;
    KORVEL_TRY_VOID(created);
    KORVEL_TRY_VOID(
        observed(hooks, {Kind::WriteTemp, path, {}}, [&] { return file.write(bytes); }));
    // The bytes must be on disk before the object's name can point to them; otherwise a crash
    // after the rename could leave an object with incomplete content.
    KORVEL_TRY_VOID(observed(hooks, {Kind::SyncTemp, path, {}}, [&] { return file.sync(); }));
    // Moving the result out leaves `dir_` null in the local object, so its destructor doesn't
    // remove the file.
    return temporary;
  }
}

IoStatus TempObject::replace_object() {
  const FsDir& dir = *dir_;
  KORVEL_TRY_VOID(observed(
      *dir.hooks_, {Kind::Rename, dir.path_of(name_), dir.path_of(leaf_)},
      [&] { return outcome(::renameat(dir.fd(), name_.c_str(), dir.fd(), leaf_.c_str())); }));
  // The rename has used up the temporary name, so there is nothing left for discard() to remove.
  dir_ = nullptr;
  return {};
}

// A link, unlike a rename, fails when the target name exists, and the kernel checks and creates in
// one step. Afterwards both names lead to the same file, so `dir_` stays set and discard() still
// has the temporary name to remove.
IoStatus TempObject::create_object() {
  const FsDir& dir = *dir_;
  return observed(*dir.hooks_, {Kind::Link, dir.path_of(name_), dir.path_of(leaf_)}, [&] {
    return outcome(::linkat(dir.fd(), name_.c_str(), dir.fd(), leaf_.c_str(), 0));
  });
}

void TempObject::discard() {
  // Makes a second call harmless, such as the destructor's after an explicit discard().
  if (dir_ == nullptr) return;
  (void)observed(*dir_->hooks_, {Kind::RemoveTemp, dir_->path_of(name_), {}},
                 [&] { return outcome(::unlinkat(dir_->fd(), name_.c_str(), 0)); });
  dir_ = nullptr;
}

}  // namespace korvel::objstore
