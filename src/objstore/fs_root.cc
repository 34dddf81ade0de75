/*
 * Turns the configured path of a store into an open root directory and creates the part of it that
 * is missing. The path is first cleaned by its text, then shortened until something exists there;
 * that ancestor is made canonical and opened, and the remaining names are created below it one by
 * one. Each new entry is synced in its parent before the walk goes deeper.
 */
#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <utility>
#include <vector>

#include <sys/stat.h>

#include "base/result.h"
#include "objstore/fs_store.h"

namespace korvel::objstore {
namespace {

// The names on the way from "/", without ".", ".." and repeated slashes; by the text alone.
Result<std::vector<std::string>> normal_components(const std::string& absolute) {
  std::vector<std::string> names;
  for (size_t at = 0; at < absolute.size();) {
    const size_t end = std::min(absolute.find('/', at), absolute.size());
    std::string name = absolute.substr(at, end - at);
    at = end + 1;
    if (name.empty() || name == ".") continue;
    // "/srv/a/../b" becomes "srv", "b", even where "a" is a link to somewhere else. A ".." above
    // the root is an error here, while the kernel would stay at "/".
    if (name != "..") {
      names.push_back(std::move(name));
    } else if (!names.empty()) {
      names.pop_back();
    } else {
      return other_failure("filesystem store root escapes the filesystem root: " + absolute);
    }
  }
  return names;
}

}  // namespace

Result<std::shared_ptr<const FsDir>> FsStore::resolve_root(std::string_view path,
                                                           std::shared_ptr<FsHooks> hooks) {
  // The system calls below take C strings and would silently stop at the NUL byte.
  if (path.find('\0') != std::string_view::npos) return std::unexpected(base::IoError{EINVAL});
  std::error_code error;
  const std::string absolute = std::filesystem::absolute(
      path.empty() ? std::filesystem::path(".") : std::filesystem::path(path), error);
  if (error) return std::unexpected(base::IoError{error.value()});

  KORVEL_TRY(names, normal_components(absolute));

  // The part of the path that exists, and behind it the names that don't.
  const auto prefix = [&](size_t count) {
    std::string text = "/";
    for (size_t i = 0; i < count; ++i) text.append(i == 0 ? "" : "/").append(names[i]);
    return text;
  };
  size_t existing = names.size();
  struct stat status;
  // With only "/srv" present, "/srv/x/y" goes from three names down to one. lstat() also finds a
  // dangling link, which is then refused below instead of being taken for a missing directory.
  // `status` ends up describing prefix(existing).
  while (::lstat(prefix(existing).c_str(), &status) != 0) {
    if (errno != ENOENT) return std::unexpected(base::IoError{errno});
    if (existing == 0)
      return other_failure("cannot locate an existing ancestor for " + prefix(names.size()));
    --existing;
  }
  if (S_ISLNK(status.st_mode))
    return other_failure("filesystem store directory component is a symbolic link: " +
                         prefix(existing));
  if (!S_ISDIR(status.st_mode))
    return other_failure("filesystem store path component is not a directory: " + prefix(existing));

  // Links further up in the path are resolved here, because FsDir::open() accepts none at all.
  const std::filesystem::path canonical = std::filesystem::canonical(prefix(existing), error);
  if (error) return std::unexpected(base::IoError{error.value()});
  KORVEL_TRY(directory, FsDir::open(canonical.native(), hooks));

  // The directory may have been created by a process that stopped before syncing its entry. "/"
  // has no parent to sync.
  if (existing == names.size() && canonical.has_relative_path()) {
    KORVEL_TRY(parent, FsDir::open(canonical.parent_path().native(), hooks));
    KORVEL_TRY_VOID(parent->sync());
  }
  for (; existing < names.size(); ++existing) {
    const IoStatus created = directory->create_dir(names[existing]);
    // EEXIST means that somebody else created it in the meantime; open_dir() then opens it, or
    // fails if it is no directory.
    if (!created && created.error().code != EEXIST) return std::unexpected(created.error());
    KORVEL_TRY(child, directory->open_dir(names[existing]));
    KORVEL_TRY_VOID(directory->sync());
    directory = std::move(child);
  }
  return directory;
}

}  // namespace korvel::objstore
