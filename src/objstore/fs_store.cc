/*
 * Stores each object as a file whose place below the root follows its key and whose version is the
 * BLAKE3 hash of its content. By its condition, put() goes to swap(), create() or replace(); each
 * writes a TempObject beside the target, gives it the object's name and syncs the directory before
 * it reports success. Reads take no lock: put() exchanges whole files, so an opened one keeps its
 * content. Replacements and removals hold the SwapGuard, so that none of them falls between the
 * version check and the rename in swap().
 */
#include "objstore/fs_store.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include <sys/file.h>

#include "base/hash.h"
#include "base/result.h"
#include "objstore/fs_listing.h"

namespace korvel::objstore {
namespace {

// Depends on the content alone: an object changed from A to B and back to A has its first version
// again, and a put that expects that version succeeds.
std::string version_of(std::string_view bytes) { return base::blake3(bytes).to_hex(); }

std::unexpected<ObjectStoreError> not_found(std::string_view key) {
  return std::unexpected<ObjectStoreError>(ObjectStoreError::NotFound{std::string(key)});
}

std::unexpected<ObjectStoreError> precondition_failed(std::string_view key) {
  return std::unexpected<ObjectStoreError>(ObjectStoreError::PreconditionFailed{std::string(key)});
}

// The directories on the way to a key's object, and last the object's own name.
Result<std::vector<std::string>> split_key(std::string_view key) {
  // Empty names are dropped, so "a//b/" and "a/b" are the same object.
  std::vector<std::string> names;
  for (size_t at = 0; at < key.size();) {
    const size_t end = std::min(key.find('/', at), key.size());
    const std::string_view name = key.substr(at, end - at);
    at = end + 1;
    if (name.empty()) continue;
    if (name == "." || name == ".." || name.find('\\') != std::string_view::npos)
      return other_failure("object key contains forbidden path component: " + std::string(key));
    // A NUL byte would cut the name short in the system calls and lead to a different object.
    if (name.find('\0') != std::string_view::npos) return std::unexpected(base::IoError{EINVAL});
    names.emplace_back(name);
  }
  if (names.empty()) return other_failure("object key is empty");
  return names;
}

IoResult<std::string> read_bytes(const base::File& file, uint64_t offset, uint64_t len) {
  std::string bytes;
  // The callback can only return a length, so the error leaves through this variable. After a
  // failed read the string has length 0 and is dropped.
  IoResult<size_t> read = 0;
  // The size that a string hands on can be that of its allocation, which is longer.
  bytes.resize_and_overwrite(len, [&](char* to, size_t) {
    read = file.read_at(offset, to, len);
    return read.value_or(0);
  });
  if (!read) return std::unexpected(read.error());
  return bytes;
}

// Refuses with NotFound or PreconditionFailed unless the object has this version now.
Status check_version(const FsDir& dir, const std::string& leaf, std::string_view key,
                     const std::string& version) {
  const auto object = dir.open_object(leaf);
  if (!object && object.error().code == ENOENT) return not_found(key);
  if (!object) return std::unexpected(object.error());
  // Versions aren't stored anywhere, so each check reads and hashes the whole object.
  KORVEL_TRY(bytes, read_bytes(object->file, 0, object->size));
  if (version_of(bytes) != version) return precondition_failed(key);
  return {};
}

}  // namespace

// Excludes every other replacement and removal in this bucket, by any store on this machine. Held
// without syncing anything.
class FsStore::SwapGuard {
 public:
  // Takes the mutex first, then the file lock. A flock() belongs to the open directory, which all
  // threads of this store share, so it can't keep them apart; it excludes other stores and
  // processes, and the mutex excludes the threads.
  static IoResult<SwapGuard> lock(FsStore& store) {
    SwapGuard guard(store);
    while (::flock(store.root_->fd(), LOCK_EX) != 0) {
      if (errno == EINTR) continue;
      // Network file systems may have no such lock; there only the users of this store are safe
      // from each other.
      if (errno == EBADF || errno == EINVAL || errno == EOPNOTSUPP || errno == ENOSYS) return guard;
      return std::unexpected(base::IoError{errno});
    }
    // Set only once the lock is held, so that a guard returned without it has nothing to unlock.
    guard.locked_fd_ = store.root_->fd();
    return guard;
  }
  SwapGuard(SwapGuard&& other) noexcept
      : lock_(std::move(other.lock_)), locked_fd_(std::exchange(other.locked_fd_, -1)) {}
  SwapGuard& operator=(SwapGuard&&) = delete;
  // The body runs before the members are destroyed, so the file lock goes before the mutex. In the
  // other order the next thread could lock the same descriptor, and this unlock would then take
  // its lock away.
  ~SwapGuard() {
    if (locked_fd_ >= 0) ::flock(locked_fd_, LOCK_UN);
  }

 private:
  explicit SwapGuard(FsStore& store) : lock_(store.swap_mutex_) {}

  std::unique_lock<std::mutex> lock_;
  int locked_fd_ = -1;
};

Result<std::shared_ptr<FsStore>> FsStore::open(std::string_view root,
                                               std::shared_ptr<FsHooks> hooks) {
  KORVEL_TRY(directory, resolve_root(root, std::move(hooks)));
  KORVEL_TRY(id, directory->id());
  std::shared_ptr<FsStore> store(new FsStore(std::move(directory)));
  // resolve_root() has already synced the root's own entry.
  store->synced_dirs_.insert(id);
  return store;
}

// Opens a directory on the way to an object and sees to it that its own entry is on disk.
IoResult<std::shared_ptr<const FsDir>> FsStore::enter(const FsDir& parent, const std::string& name,
                                                      Missing missing) {
  auto child = parent.open_dir(name);
  const bool is_new = !child && child.error().code == ENOENT && missing == Missing::Create;
  if (is_new) {
    const IoStatus created = parent.create_dir(name);
    // With EEXIST another writer was faster, and its directory serves as well.
    if (!created && created.error().code != EEXIST) return std::unexpected(created.error());
    child = parent.open_dir(name);
  }
  if (!child) return child;

  KORVEL_TRY(id, (*child)->id());
  // A new directory may have the id of one that was removed.
  if (!is_new) {
    // The mutex covers just the set and not the sync. Two threads may therefore sync the same
    // parent, which costs time but does no harm.
    const std::lock_guard lock(synced_dirs_mutex_);
    if (synced_dirs_.contains(id)) return child;
  }
  KORVEL_TRY_VOID(parent.sync());
  const std::lock_guard lock(synced_dirs_mutex_);
  // Recorded only after the sync succeeded; after a failure the next visitor tries again. The set
  // starts with the root alone, so directories left by an earlier process are synced on the first
  // visit too.
  synced_dirs_.insert(id);
  return child;
}

// For "a/b/c" this enters "a" and "b" and returns the open "b" with the leaf "c". With
// Missing::Stop an absent directory means that the object is absent, hence NotFound.
Result<FsStore::Place> FsStore::find_place(std::string_view key, Missing missing) {
  KORVEL_TRY(names, split_key(key));
  std::shared_ptr<const FsDir> dir = root_;
  for (size_t i = 0; i + 1 < names.size(); ++i) {
    auto child = enter(*dir, names[i], missing);
    if (!child && child.error().code == ENOENT && missing == Missing::Stop) return not_found(key);
    if (!child) return std::unexpected(child.error());
    dir = std::move(*child);
  }
  return Place{std::move(dir), std::move(names.back())};
}

Result<std::string> FsStore::put(std::string_view key, std::string_view bytes,
                                 const PutCondition& condition) {
  if (const std::string* version = condition.version_to_match()) {
    KORVEL_TRY_VOID(swap(key, bytes, *version));
  } else if (condition.is_if_not_exists()) {
    KORVEL_TRY_VOID(create(key, bytes));
  } else {
    KORVEL_TRY_VOID(replace(key, bytes));
  }
  // Computed from the caller's bytes and not read back, since another writer may have replaced the
  // object by now.
  return version_of(bytes);
}

// The last writer wins.
Status FsStore::replace(std::string_view key, std::string_view bytes) {
  KORVEL_TRY(place, find_place(key, Missing::Create));
  KORVEL_TRY(temporary, TempObject::write(place.dir, place.leaf, bytes));
  {
    // Without the lock this rename could land between the check and the rename of a swap(), which
    // would then overwrite bytes it never compared. The slow write is done before, and the sync
    // comes after the lock is released.
    KORVEL_TRY(guard, SwapGuard::lock(*this));
    KORVEL_TRY_VOID(temporary.replace_object());
  }
  KORVEL_TRY_VOID(place.dir->sync());
  return {};
}

Status FsStore::create(std::string_view key, std::string_view bytes) {
  KORVEL_TRY(place, find_place(key, Missing::Create));
  const FsDir& dir = *place.dir;
  const auto refuse = [&]() -> Status {
    // Whoever reads the object next relies on it: its creator may not have synced it yet.
    KORVEL_TRY_VOID(dir.sync());
    return precondition_failed(key);
  };
  // Saves writing the bytes when the answer is already known. It decides nothing in a race; that
  // is left to the link in create_object(), which is why no lock is needed here.
  if (dir.contains(place.leaf)) return refuse();

  KORVEL_TRY(temporary, TempObject::write(place.dir, place.leaf, bytes));
  const IoStatus created = temporary.create_object();
  // Comes before the sync below, so that one sync covers both the new name and the removal of the
  // temporary one.
  temporary.discard();
  if (!created && created.error().code == EEXIST) return refuse();
  KORVEL_TRY_VOID(created);
  KORVEL_TRY_VOID(dir.sync());
  return {};
}

Status FsStore::swap(std::string_view key, std::string_view bytes, const std::string& version) {
  // Missing::Stop, because a version can only match an object that exists; no directories are
  // created for it.
  KORVEL_TRY(place, find_place(key, Missing::Stop));
  const FsDir& dir = *place.dir;
  // Looked at twice, so that nobody waits for the lock while bytes are written and synced.
  KORVEL_TRY_VOID(check_version(dir, place.leaf, key, version));
  KORVEL_TRY(temporary, TempObject::write(place.dir, place.leaf, bytes));
  {
    KORVEL_TRY(guard, SwapGuard::lock(*this));
    // This check decides. If two processes both pass the first one, the second to get the lock
    // finds the other's new bytes here, and unless their hash is the same it gets
    // PreconditionFailed.
    KORVEL_TRY_VOID(check_version(dir, place.leaf, key, version));
    KORVEL_TRY_VOID(temporary.replace_object());
  }
  KORVEL_TRY_VOID(dir.sync());
  return {};
}

Result<FsDir::OpenObject> FsStore::open_object(std::string_view key) {
  KORVEL_TRY(place, find_place(key, Missing::Stop));
  auto object = place.dir->open_object(place.leaf);
  if (!object && object.error().code == ENOENT) return not_found(key);
  if (!object) return std::unexpected(object.error());
  return std::move(*object);
}

Result<std::string> FsStore::get(std::string_view key) {
  KORVEL_TRY(object, open_object(key));
  return read_bytes(object.file, 0, object.size);
}

Result<VersionedObject> FsStore::get_with_version(std::string_view key) {
  KORVEL_TRY(bytes, get(key));
  // Hashing the bytes just read keeps the pair consistent, whatever is put under the key in the
  // meantime.
  std::string version = version_of(bytes);
  return VersionedObject{std::move(bytes), std::move(version)};
}

Result<std::string> FsStore::get_range(std::string_view key, uint64_t offset, uint64_t len) {
  KORVEL_TRY(object, open_object(key));
  // Subtracts instead of adding, because offset + len could overflow. With size 10 and offset 8, a
  // len of 3 exceeds the remaining 2 and is refused; offset 10 with len 0 is valid and reads
  // nothing.
  if (offset > object.size || len > object.size - offset) {
    return std::unexpected(
        ObjectStoreError::RangeOutOfBounds{std::string(key), offset, len, object.size});
  }
  return read_bytes(object.file, offset, len);
}

Status FsStore::remove(std::string_view key) {
  const auto place = find_place(key, Missing::Stop);
  // Removing what doesn't exist is a success, so a removal can be repeated.
  if (!place && place.error().is<ObjectStoreError::NotFound>()) return {};
  if (!place) return std::unexpected(place.error());
  // What isn't an object of this store, a link for example, isn't its to remove.
  const auto object = place->dir->open_object(place->leaf);
  if (!object && object.error().code != ENOENT) return std::unexpected(object.error());
  if (object) {
    KORVEL_TRY(guard, SwapGuard::lock(*this));
    const IoStatus removed = place->dir->remove_object(place->leaf);
    // ENOENT means that somebody else removed it after it was opened above.
    if (!removed && removed.error().code != ENOENT) return std::unexpected(removed.error());
  }
  // Done even if the object was already gone, since the removal that took it may not be on disk
  // yet.
  KORVEL_TRY_VOID(place->dir->sync());
  return {};
}

Result<std::vector<ListedObject>> FsStore::list(std::string_view prefix) {
  return list_objects(*root_, prefix);
}

std::string FsStore::describe() const { return "filesystem store file://" + root_->path(); }

// The root's path is absolute and canonical, so the spec doesn't depend on the working directory
// of whoever opens it.
std::optional<std::string> FsStore::reopen_spec() const { return "file://" + root_->path(); }

}  // namespace korvel::objstore
