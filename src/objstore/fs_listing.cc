#include "objstore/fs_listing.h"

#include <algorithm>
#include <cerrno>
#include <memory>

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include "base/result.h"
#include "base/utf8.h"

namespace korvel::objstore {
namespace {

struct CloseStream {
  void operator()(DIR* stream) const { ::closedir(stream); }
};
using Stream = std::unique_ptr<DIR, CloseStream>;

// A stream of its own position, also over a directory that is open elsewhere.
IoResult<Stream> open_stream(int parent, const char* name) {
  const int fd = ::openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  if (fd < 0) return std::unexpected(base::IoError{errno});
  DIR* stream = ::fdopendir(fd);
  if (stream != nullptr) return Stream(stream);
  const base::IoError error{errno};
  ::close(fd);
  return std::unexpected(error);
}

// Whether the name's extension is that of temporary files.
bool is_hidden(std::string_view name) {
  const size_t dot = name.rfind('.');
  return dot != std::string_view::npos && dot > 0 && name.substr(dot + 1).starts_with("tmp-");
}

// `directory` is a directory's key with a "/" behind it.
bool may_hold(std::string_view directory, std::string_view prefix) {
  return directory.starts_with(prefix) || prefix.starts_with(directory);
}

}  // namespace

IoResult<std::vector<ListedObject>> list_objects(const FsDir& root, std::string_view prefix) {
  // The open directories from the root to the current one; a key's depth is the user's, so this is
  // no recursion. `key` is the current directory's with a "/" behind it.
  struct Level {
    Stream stream;
    size_t key_length;
  };
  std::vector<Level> levels;
  std::string key;
  std::vector<ListedObject> found;

  KORVEL_TRY(top, open_stream(root.fd(), "."));
  levels.push_back({std::move(top), 0});
  while (!levels.empty()) {
    DIR* stream = levels.back().stream.get();
    key.resize(levels.back().key_length);
    errno = 0;
    const dirent* entry = ::readdir(stream);
    if (entry == nullptr) {
      if (errno != 0) return std::unexpected(base::IoError{errno});
      levels.pop_back();
      continue;
    }
    const std::string_view name = entry->d_name;
    if (name == "." || name == ".." || entry->d_type == DT_LNK) continue;
    key += base::to_valid_utf8(name);

    struct stat status {};
    if (entry->d_type != DT_DIR) {
      // Some file systems tell types only here.
      const bool is_candidate = key.starts_with(prefix) && !is_hidden(name);
      if (!is_candidate && entry->d_type == DT_REG) continue;
      if (::fstatat(::dirfd(stream), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) {
        if (errno == ENOENT) continue;  // removed meanwhile
        return std::unexpected(base::IoError{errno});
      }
      if (S_ISREG(status.st_mode)) {
        if (is_candidate) found.push_back({key, static_cast<uint64_t>(status.st_size)});
        continue;
      }
      if (!S_ISDIR(status.st_mode)) continue;
    }
    key += '/';
    if (!may_hold(key, prefix)) continue;
    IoResult<Stream> child = open_stream(::dirfd(stream), entry->d_name);
    if (child) {
      levels.push_back({std::move(*child), key.size()});
    } else if (child.error().code != ENOENT) {
      return std::unexpected(child.error());
    }
  }
  std::ranges::sort(found, {}, &ListedObject::key);
  return found;
}

}  // namespace korvel::objstore
