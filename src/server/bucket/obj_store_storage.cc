/*
 * Maps the engine's file operations onto requests to an object store. key_of() puts the prefix
 * before a path. open() finds the object by a listing and gives a reader that fetches a range per
 * read; create() makes no request and gives a writer that gathers bytes until sync() puts them as
 * one object. Errors of the store become the engine's I/O errors, with the store named.
 */
#include "server/bucket/obj_store_storage.h"

#include <algorithm>

#include <fmt/core.h>

#include "base/assert.h"
#include "base/text.h"

namespace korvel::server {
namespace {

using objstore::ObjectStore;
using peladb::DbError;

std::unexpected<DbError> store_failure(const ObjectStore& store,
                                       const objstore::ObjectStoreError& error) {
  return std::unexpected(
      DbError::io(fmt::format("object store ({}): {}", store.describe(), error.message())));
}

std::string_view without_leading_slashes(std::string_view path) {
  // For an empty path or one of slashes alone the search gives npos, on which substr() would
  // throw; clamped to the size, it gives an empty result.
  return path.substr(std::min(path.find_first_not_of('/'), path.size()));
}

class ObjStoreReader final : public peladb::TierReader {
 public:
  ObjStoreReader(std::shared_ptr<ObjectStore> store, objstore::ListedObject object)
      : store_(std::move(store)), object_(std::move(object)) {}

  peladb::Status read_exact_at(std::span<char> buffer, uint64_t offset) const override {
    if (buffer.empty()) return {};
    const auto bytes = store_->get_range(object_.key, offset, buffer.size());
    if (!bytes) return store_failure(*store_, bytes.error());
    // The buffer is filled whole or the read fails: 5 bytes wanted at offset 7 of an 11-byte
    // object leave at most 4.
    if (bytes->size() != buffer.size()) {
      return std::unexpected(
          DbError::io(fmt::format("short read at {}: wanted {} got {} ({})", offset, buffer.size(),
                                  bytes->size(), object_.key)));
    }
    std::ranges::copy(*bytes, buffer.begin());
    return {};
  }

  // The size in the listing that open() made, so it costs no request.
  peladb::Result<uint64_t> len() const override { return object_.size; }
  std::optional<int> local_file() const override { return std::nullopt; }

 private:
  const std::shared_ptr<ObjectStore> store_;
  const objstore::ListedObject object_;
};

class ObjStoreWriter final : public peladb::TierWriter {
 public:
  ObjStoreWriter(std::shared_ptr<ObjectStore> store, std::string key)
      : store_(std::move(store)), key_(std::move(key)) {}

  void expect(uint64_t bytes) override { buffer_.reserve(bytes); }

  peladb::Status write_all(std::string_view bytes) override {
    buffer_ += bytes;
    return {};
  }
  peladb::Status flush() override { return {}; }

  peladb::Status sync() override {
    // The bytes leave the buffer whether or not the put succeeds, so a writer is good for one
    // sync.
    const std::string bytes = std::move(buffer_);
    // There is no condition, so an object already at the key is replaced.
    const auto put = store_->put(key_, bytes, objstore::PutCondition::None{});
    if (!put) return store_failure(*store_, put.error());
    return {};
  }

 private:
  const std::shared_ptr<ObjectStore> store_;
  const std::string key_;
  std::string buffer_;
};

}  // namespace

ObjStoreStorage::ObjStoreStorage(std::shared_ptr<ObjectStore> store, std::string prefix)
    : store_(std::move(store)), prefix_(std::move(prefix)) {
  // key_of() joins by plain concatenation: with a prefix p that lacks the slash, the path a/b
  // would become pa/b.
  KORVEL_ASSERT(prefix_.ends_with('/'),
                fmt::format("ObjStoreStorage prefix must end with '/' (got {})", prefix_).c_str());
}

std::string ObjStoreStorage::debug_string() const {
  return fmt::format("ObjStoreStorage {{ prefix: {} }}", base::quoted(prefix_));
}

peladb::Result<std::shared_ptr<peladb::TierReader>> ObjStoreStorage::open(const std::string& path) {
  const std::string key = key_of(path);
  const auto listing = store_->list(key);
  if (!listing) return store_failure(*store_, listing.error());
  // The listing is by prefix: asked for p/a it also returns p/a/b, so only an equal key counts.
  const auto found = std::ranges::find(*listing, key, &objstore::ListedObject::key);
  if (found == listing->end()) return std::unexpected(DbError::not_found());
  return std::make_shared<ObjStoreReader>(store_, *found);
}

peladb::Result<std::unique_ptr<peladb::TierWriter>> ObjStoreStorage::create(
    const std::string& path) {
  return std::make_unique<ObjStoreWriter>(store_, key_of(path));
}

peladb::Status ObjStoreStorage::remove(const std::string& path) {
  const auto removed = store_->remove(key_of(path));
  if (!removed) return store_failure(*store_, removed.error());
  return {};
}

peladb::Status ObjStoreStorage::rename(const std::string& from, const std::string& to) {
  return std::unexpected(DbError::io(
      fmt::format("ObjStoreStorage refuses rename ({} -> {}): nothing on the bundle path renames, "
                  "and an object-store rename is a copy+delete in disguise",
                  from, to)));
}

peladb::Result<std::vector<std::string>> ObjStoreStorage::list(const std::string& directory) {
  const std::string prefix = key_of(directory);
  const auto listing = store_->list(prefix);
  if (!listing) return store_failure(*store_, listing.error());
  std::vector<std::string> names;
  // For the directory a under the prefix p/, the key p/a/b loses p/a and then its slash, and b is
  // left.
  for (const objstore::ListedObject& object : *listing)
    names.emplace_back(without_leading_slashes(std::string_view(object.key).substr(prefix.size())));
  return names;
}

// A leading slash makes no difference: /a/b and a/b are the same object.
std::string ObjStoreStorage::key_of(std::string_view path) const {
  return prefix_ + std::string(without_leading_slashes(path));
}

}  // namespace korvel::server
