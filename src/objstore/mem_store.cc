/*
 * Keeps the objects in an ordered map under one mutex, each as a shared pointer to bytes that stay
 * as they were stored. The reads of one object go through find(), which holds the lock just long
 * enough to copy the pointer and the version; the bytes are copied afterwards. A put swaps in a
 * new string instead of writing into the old one, so a reader that already has the old bytes keeps
 * them whole, with the version that belongs to them.
 */
#include "objstore/mem_store.h"

#include "base/result.h"

namespace korvel::objstore {

Result<std::string> MemStore::put(std::string_view key, std::string_view bytes,
                                  const PutCondition& condition) {
  // Copied before the lock is taken, so that other callers don't wait for a large object.
  auto copy = std::make_shared<const std::string>(bytes);
  std::shared_ptr<const std::string> replaced;  // freed after the lock is released

  // Must stand after `replaced`: locals are destroyed in reverse order, so the mutex is released
  // first.
  const std::lock_guard lock(mutex_);
  const auto at = objects_.find(key);
  const bool exists = at != objects_.end();
  if (condition.is_if_not_exists() && exists)
    return std::unexpected(ObjectStoreError::PreconditionFailed{std::string(key)});
  if (const std::string* version = condition.version_to_match()) {
    if (!exists) return std::unexpected(ObjectStoreError::NotFound{std::string(key)});
    // Compared as text: "01" does not match version 1.
    if (std::to_string(at->second.version) != *version)
      return std::unexpected(ObjectStoreError::PreconditionFailed{std::string(key)});
  }
  // One counter serves all keys and remove() leaves it alone, so a key that is removed and put
  // again never gets an earlier version back.
  const uint64_t version = last_version_ + 1;
  if (exists) {
    replaced = std::exchange(at->second.bytes, std::move(copy));
    at->second.version = version;
  } else {
    objects_.emplace(key, Object{std::move(copy), version});
  }
  last_version_ = version;
  return std::to_string(version);
}

Result<MemStore::Object> MemStore::find(std::string_view key) {
  const std::lock_guard lock(mutex_);
  const auto at = objects_.find(key);
  if (at == objects_.end()) return std::unexpected(ObjectStoreError::NotFound{std::string(key)});
  return at->second;
}

Result<std::string> MemStore::get(std::string_view key) {
  KORVEL_TRY(object, find(key));
  return *object.bytes;
}

Result<VersionedObject> MemStore::get_with_version(std::string_view key) {
  KORVEL_TRY(object, find(key));
  return VersionedObject{*object.bytes, std::to_string(object.version)};
}

Result<std::string> MemStore::get_range(std::string_view key, uint64_t offset, uint64_t len) {
  KORVEL_TRY(object, find(key));
  const uint64_t size = object.bytes->size();
  // A subtraction, as offset + len could wrap. Of 10 bytes, offset 4 with len 6 passes and with
  // len 7 fails; offset 10 with len 0 gives an empty string.
  if (offset > size || len > size - offset)
    return std::unexpected(ObjectStoreError::RangeOutOfBounds{std::string(key), offset, len, size});
  return object.bytes->substr(offset, len);
}

Status MemStore::remove(std::string_view key) {
  std::shared_ptr<const std::string> removed;  // freed after the lock is released
  const std::lock_guard lock(mutex_);
  const auto at = objects_.find(key);
  if (at == objects_.end()) return {};
  removed = std::move(at->second.bytes);
  objects_.erase(at);
  return {};
}

Result<std::vector<ListedObject>> MemStore::list(std::string_view prefix) {
  std::vector<ListedObject> found;
  const std::lock_guard lock(mutex_);
  // Keys with one prefix stand together in the map, so the first without it ends the loop. An
  // empty prefix lists everything.
  for (auto at = objects_.lower_bound(prefix);
       at != objects_.end() && at->first.starts_with(prefix); ++at)
    found.push_back({at->first, at->second.bytes->size()});
  return found;
}

}  // namespace korvel::objstore
