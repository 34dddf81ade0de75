/*
 * Implements local directories as a storage tier and looks up tiers by name. Reads go through one
 * bounded cache of open files: a reader shares ownership of its cached handle, so dropping the
 * handle from the cache does not close it under that reader. Writes skip the cache. Creating a
 * file first makes its directory and syncs the entries leading to it, and the writer's final sync
 * then covers the file's contents and its own entry. Calls that take a path turn down NUL bytes
 * before the path reaches the system.
 */
#include "peladb/tier/local_tier.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <system_error>
#include <utility>

#include <dirent.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include "base/result.h"
#include "base/utf8.h"

namespace peladb {

namespace {

namespace base = korvel::base;

constexpr int FILE_MODE = 0666;  // before the process umask

// The system would silently use the part before a NUL byte, which names another file.
Status check_path(const std::string& path) {
  if (path.find('\0') != std::string::npos) {
    return std::unexpected(DbError::io("file name contained an unexpected NUL byte"));
  }
  return {};
}

class LocalReader final : public TierReader {
 public:
  explicit LocalReader(std::shared_ptr<const base::File> file) : file_(std::move(file)) {}

  // An empty buffer succeeds at any offset, even past the end of the file. A count below the
  // buffer's size is an error, never a partial success.
  Status read_exact_at(std::span<char> buffer, uint64_t offset) const override {
    if (buffer.empty()) return {};
    KORVEL_TRY(length, file_->read_at(offset, buffer.data(), buffer.size()));
    if (length < buffer.size()) {
      return std::unexpected(DbError::io("failed to fill whole buffer"));
    }
    return {};
  }

  Result<uint64_t> len() const override { return file_->size(); }

  std::optional<int> local_file() const override { return file_->fd(); }

 private:
  const std::shared_ptr<const base::File> file_;
};

class LocalWriter final : public TierWriter {
 public:
  LocalWriter(base::File file, std::string directory)
      : file_(std::move(file)), directory_(std::move(directory)) {}

  Status write_all(std::string_view bytes) override { return file_.write(bytes); }

  Status flush() override { return {}; }

  Status sync() override {
    // Moving the file into a local ends the writer on every path: the descriptor goes when this
    // call returns, even if a sync below fails.
    const base::File file = std::exchange(file_, base::File());
    KORVEL_TRY_VOID(file.sync());
    KORVEL_TRY_VOID(base::sync_directory(directory_));  // the file's entry, or a crash loses it
    return {};
  }

 private:
  base::File file_;
  const std::string directory_;
};

}  // namespace

Status create_directories_durably(const std::string& path) {
  namespace fs = std::filesystem;
  std::error_code error;
  std::vector<fs::path> missing;
  // Walks up from the path to the nearest directory that exists, deepest first. With only /r
  // present, /r/a/b collects /r/a/b and /r/a, so the loop below syncs /r/a and /r.
  for (fs::path at = fs::path(path).lexically_normal(); !at.empty() && !fs::exists(at, error);
       at = at.parent_path()) {
    missing.push_back(at);
    // The root is its own parent, so without this check a root that cannot be examined would loop
    // forever.
    if (at == at.parent_path()) break;
  }
  fs::create_directories(path, error);
  if (error) return std::unexpected(DbError::os(error.value()));
  for (const fs::path& created : missing) {
    // A path that ends in "/" puts both "a/b/" and "a/b" on the list. The first has no file name
    // and stands for the same directory, so it is skipped.
    if (!created.has_filename()) continue;
    KORVEL_TRY_VOID(base::sync_directory(base::parent_directory(created.string())));
  }
  return {};
}

OpenFileCache::OpenFileCache(uint64_t capacity) : capacity_(std::max<uint64_t>(capacity, 1)) {}

OpenFileCache::Handle OpenFileCache::find(const std::string& path) {
  const auto found = by_path_.find(path);
  if (found == by_path_.end()) return nullptr;
  // Splicing relinks the list node without copying it, so the iterators and string views in the
  // map stay valid.
  entries_.splice(entries_.begin(), entries_, found->second);
  return found->second->file;
}

Result<OpenFileCache::Handle> OpenFileCache::open(const std::string& path) {
  {
    const std::lock_guard guard(mutex_);
    if (Handle cached = find(path)) return cached;
  }
  // Checking after the lookup is enough, because a path that fails here never gets into the cache.
  KORVEL_TRY_VOID(check_path(path));
  KORVEL_TRY(opened, base::File::open(path, O_RDONLY));
  auto file = std::make_shared<const base::File>(std::move(opened));

  Handle dropped;  // closed after the mutex is released
  const std::lock_guard guard(mutex_);
  // The mutex was free during the open, so another thread may have cached the same path meanwhile.
  // Its handle wins and the one opened here is dropped, which keeps a single entry per path.
  if (Handle cached = find(path)) {
    dropped = std::exchange(file, nullptr);
    return cached;
  }
  if (entries_.size() >= capacity_) {
    dropped = std::move(entries_.back().file);
    // The map's key is a view of the entry's path, so it must be erased before the entry is
    // destroyed.
    by_path_.erase(entries_.back().path);
    entries_.pop_back();
  }
  entries_.push_front({path, file});
  // The key must view the string inside the list node, which stays in place, and not the caller's
  // path, which may be gone after the call.
  by_path_.emplace(entries_.front().path, entries_.begin());
  return file;
}

void OpenFileCache::evict(const std::string& path) {
  // Declared ahead of the guard so that it is destroyed after it: if this was the last owner, the
  // file closes with the mutex free.
  Handle dropped;
  const std::lock_guard guard(mutex_);
  const auto found = by_path_.find(path);
  if (found == by_path_.end()) return;
  // Copied out because erasing the map element invalidates `found`, while the list entry still has
  // to be erased afterwards.
  const auto entry = found->second;
  dropped = std::move(entry->file);
  by_path_.erase(found);
  entries_.erase(entry);
}

LocalStorage::LocalStorage(std::shared_ptr<OpenFileCache> files, bool mmap)
    : files_(std::move(files)), mmap_(mmap) {}

std::string LocalStorage::debug_string() const {
  return fmt::format("LocalStorage {{ mmap: {} }}", mmap_);
}

Result<std::shared_ptr<TierReader>> LocalStorage::open(const std::string& path) {
  KORVEL_TRY(file, files_->open(path));
  return std::make_shared<LocalReader>(std::move(file));
}

Result<std::unique_ptr<TierWriter>> LocalStorage::create(const std::string& path) {
  KORVEL_TRY_VOID(check_path(path));
  const std::string directory = base::parent_directory(path);
  KORVEL_TRY_VOID(create_dir_all(directory));
  // Needed even if the call above created nothing: it syncs only for directories that it found
  // missing.
  KORVEL_TRY_VOID(sync_entry_of(directory));
  KORVEL_TRY(file, base::File::open(path, O_WRONLY | O_CREAT | O_TRUNC, FILE_MODE));
  return std::make_unique<LocalWriter>(std::move(file), directory);
}

// The mutex is free during the sync, so two threads may sync the same directory, which costs time
// but does no harm. A directory joins the set only after success, so a failed sync is tried again
// by the next create.
Status LocalStorage::sync_entry_of(const std::string& directory) {
  {
    const std::lock_guard guard(mutex_);
    if (synced_directories_.contains(directory)) return {};
  }
  KORVEL_TRY_VOID(base::sync_directory(base::parent_directory(directory)));
  const std::lock_guard guard(mutex_);
  synced_directories_.insert(directory);
  return {};
}

Status LocalStorage::create_dir_all(const std::string& path) {
  KORVEL_TRY_VOID(check_path(path));
  return create_directories_durably(path);
}

Status LocalStorage::remove(const std::string& path) {
  KORVEL_TRY_VOID(check_path(path));
  // Only the name goes. A handle in the cache still reads the removed file until evict() drops it.
  if (::unlink(path.c_str()) != 0 && errno != ENOENT) return std::unexpected(DbError::os(errno));
  return {};
}

Status LocalStorage::rename(const std::string& from, const std::string& to) {
  KORVEL_TRY_VOID(check_path(from));
  KORVEL_TRY_VOID(check_path(to));
  if (::rename(from.c_str(), to.c_str()) != 0) return std::unexpected(DbError::os(errno));
  return {};
}

Result<std::vector<std::string>> LocalStorage::list(const std::string& directory) {
  KORVEL_TRY_VOID(check_path(directory));
  const std::unique_ptr<DIR, int (*)(DIR*)> stream(::opendir(directory.c_str()), ::closedir);
  if (stream == nullptr) return std::unexpected(DbError::os(errno));
  std::vector<std::string> names;
  while (true) {
    // readdir returns null both at the end and on failure, and leaves errno alone at the end.
    // Clearing it before each call lets the check after the loop tell the two apart.
    errno = 0;
    const dirent* const entry = ::readdir(stream.get());
    if (entry == nullptr) break;
    const std::string_view name = entry->d_name;
    // Bytes that are not UTF-8 are replaced, so such a name cannot be used to open the file again.
    if (name != "." && name != "..") names.push_back(base::to_valid_utf8(name));
  }
  if (errno != 0) return std::unexpected(DbError::os(errno));
  return names;
}

Result<TierRegistry> TierRegistry::create(std::string root, std::vector<Tier> tiers,
                                          std::shared_ptr<TierStorage> default_storage) {
  // Covers the declared tiers only; the root directory is not created here.
  for (const Tier& tier : tiers) KORVEL_TRY_VOID(tier.storage->create_dir_all(tier.prefix));
  return TierRegistry(Tier{"", std::move(root), std::move(default_storage)}, std::move(tiers));
}

const Tier* TierRegistry::find(std::string_view name) const {
  const auto found = std::ranges::find(tiers_, name, &Tier::name);
  return found == tiers_.end() ? nullptr : &*found;
}

const Tier& TierRegistry::resolve(const std::optional<std::string>& name) const {
  const Tier* const tier = name ? find(*name) : nullptr;
  return tier == nullptr ? default_tier_ : *tier;
}

}  // namespace peladb
