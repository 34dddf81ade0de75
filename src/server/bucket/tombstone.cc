/*
 * Stores a namespace's deletion mark as a small binary object and reads it back. Writing is a read
 * followed by a conditional put: the stored mark's epoch decides whether the caller may go on, and
 * the put is tied to the version that was read, or to the key's absence. A mark that changes
 * between the two steps therefore can't be overwritten unseen.
 */
#include "server/bucket/tombstone.h"

#include "base/bytes.h"
#include "base/result.h"
#include "server/common/bucket_errors.h"

namespace korvel::server {
namespace {

using objstore::PutCondition;

// The explicit length keeps the closing NUL as the eighth byte; without it the view would end at
// seven.
constexpr std::string_view MAGIC{"QXTOMB1\0", 8};

}  // namespace

std::string Tombstone::encode() const {
  std::string out(MAGIC);
  base::put_le64(out, incarnation);
  base::put_le64(out, deleted_at_ms);
  return out;
}

std::optional<Tombstone> Tombstone::decode(std::string_view bytes) {
  if (!bytes.starts_with(MAGIC)) return std::nullopt;
  base::ByteReader reader(bytes.substr(MAGIC.size()));
  Tombstone tombstone;
  if (!reader.read_le64(tombstone.incarnation) || !reader.read_le64(tombstone.deleted_at_ms))
    return std::nullopt;
  return tombstone;
}

Result<std::optional<Tombstone>> read_tombstone(const Bucket& bucket, const std::string& name) {
  KORVEL_TRY(key, from_tree(manifest::object_keys::tombstone_key(bucket.root(), name)));
  KORVEL_TRY(bytes, bucket.get_if_present(key, "reading tombstone"));
  return bytes ? Tombstone::decode(*bytes) : std::nullopt;
}

Status write_tombstone(const Bucket& bucket, const std::string& name, const Tombstone& tombstone) {
  KORVEL_TRY(key, from_tree(manifest::object_keys::tombstone_key(bucket.root(), name)));
  PutCondition condition = PutCondition::IfNotExists{};
  if (const auto stored = bucket.store().get_with_version(key)) {
    const std::optional<Tombstone> present = Tombstone::decode(stored->bytes);
    // With 7 stored, a caller with 6 is refused, while 7 may repeat its own deletion and 8 may
    // replace it.
    if (present && present->incarnation > tombstone.incarnation) return not_writer(name, "");
    condition = PutCondition::IfMatch{stored->version};
  } else if (!stored.error().is<objstore::ObjectStoreError::NotFound>()) {
    return store_error("reading tombstone", stored.error());
  }
  const auto put = bucket.store().put(key, tombstone.encode(), condition);
  if (put) return {};
  if (put.error().is_lost_race()) return not_writer(name, "");
  return store_error("publishing tombstone", put.error());
}

}  // namespace korvel::server
