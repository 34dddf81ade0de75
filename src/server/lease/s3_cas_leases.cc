/*
 * Keeps the lease of a namespace as one small binary object in the bucket and lets conditional
 * puts decide who holds it. An acquisition reads the object with its version, has next_lease work
 * out the new record and writes that only over the version it read. A release writes over the
 * version that its caller holds. No lock is taken, so of several callers that read the same
 * version the store lets one write, and the others get NotWriter.
 */
#include "server/lease/s3_cas_leases.h"

#include <fmt/core.h>

#include "base/bytes.h"
#include "base/result.h"
#include "base/utf8.h"
#include "server/common/bucket_errors.h"

namespace korvel::server {
namespace {

using objstore::ObjectStoreError;
using objstore::PutCondition;

constexpr std::string_view MAGIC = "QXLEASE1";

}  // namespace

// Little-endian, 45 bytes plus the holder: 8 of MAGIC, 4 for the holder's length, four numbers of
// 8 and one byte of commit mode.
std::string encode_lease_object(const LeaseRecord& record) {
  std::string out(MAGIC);
  base::put_le32(out, static_cast<uint32_t>(record.holder.size()));
  out += record.holder;
  base::put_le64(out, record.epoch);
  base::put_le64(out, record.expires_at_ms);
  base::put_le64(out, record.prior_fence.epoch);
  base::put_le64(out, record.prior_fence.seq);
  base::put_u8(out, record.commit_mode);
  return out;
}

Result<LeaseRecord> decode_lease_object(std::string_view bytes) {
  base::ByteReader reader(bytes);
  LeaseRecord record;
  uint32_t holder_bytes = 0;
  std::string_view holder;
  // The reads must follow the order of encode_lease_object, and the first one that runs out of
  // bytes stops the chain. at_end refuses anything left over behind the commit mode.
  const bool whole = bytes.starts_with(MAGIC) && reader.skip(MAGIC.size()) &&
                     reader.read_le32(holder_bytes) && reader.read_bytes(holder_bytes, holder) &&
                     reader.read_le64(record.epoch) && reader.read_le64(record.expires_at_ms) &&
                     reader.read_le64(record.prior_fence.epoch) &&
                     reader.read_le64(record.prior_fence.seq) &&
                     reader.read_u8(record.commit_mode) && reader.at_end();
  if (!whole || holder.size() > LeaseRecord::HOLDER_BYTES_MAX || !base::is_valid_utf8(holder))
    return internal_failure("corrupt lease object");
  record.holder = holder;
  return record;
}

std::string S3CasLeases::describe() const {
  return fmt::format("s3-cas leases on unidentified object store under {}/{}", root_.cluster,
                     root_.instance);
}

Result<LeaseGrant> S3CasLeases::acquire(const AcquireRequest& request) {
  KORVEL_TRY(stored, read_versioned(request.namespace_name));
  KORVEL_TRY(next, next_lease(request, stored.record, clock_.wall_ms()));
  // The decision rests on stored.version, so if anybody wrote while next_lease ran, this fails as
  // a lost race instead of overwriting them.
  KORVEL_TRY(version, claim(request.namespace_name, next, stored.version));
  return LeaseGrant{std::move(version), next.epoch, next.prior_fence};
}

Result<std::optional<LeaseRecord>> S3CasLeases::read(const std::string& namespace_name) {
  KORVEL_TRY(stored, read_versioned(namespace_name));
  return std::move(stored.record);
}

Status S3CasLeases::release(const std::string& namespace_name, const LeaseVersion& version) {
  KORVEL_TRY(record, read(namespace_name));
  if (!record) return {};
  // Epoch and fence have to survive a release, as the next lease counts on from them; so the
  // object is rewritten, not deleted.
  record->expires_at_ms = 0;
  // Takes the caller's version, not that of the record just read: the record may already be a
  // successor's, and then the put must fail.
  const auto released = claim(namespace_name, *record, version);
  if (released || released.error().is<ServerError::NotWriter>()) return {};
  return std::unexpected(released.error());
}

Result<S3CasLeases::Stored> S3CasLeases::read_versioned(const std::string& namespace_name) {
  KORVEL_TRY(key, from_tree(manifest::object_keys::lease_key(root_, namespace_name)));
  const auto object = store_->get_with_version(key);
  if (!object && object.error().is<ObjectStoreError::NotFound>()) return Stored{};
  if (!object) return store_error("reading lease", object.error());
  KORVEL_TRY(record, from_object(key, decode_lease_object(object->bytes)));
  return Stored{std::move(record),
                LeaseVersion{LeaseVersion::Kind::ObjectVersion, object->version}};
}

Result<LeaseVersion> S3CasLeases::claim(const std::string& namespace_name,
                                        const LeaseRecord& record,
                                        const std::optional<LeaseVersion>& version) {
  if (version && version->kind != LeaseVersion::Kind::ObjectVersion) {
    return internal_failure(
        fmt::format("s3-cas lease backend received a k8s resourceVersion token ({}) for {} — "
                    "backends were crossed",
                    version->token, namespace_name));
  }
  KORVEL_TRY(key, from_tree(manifest::object_keys::lease_key(root_, namespace_name)));
  // No version means that no lease was found, so the put may only create an object; otherwise it
  // may only replace that very version.
  PutCondition condition = PutCondition::IfNotExists{};
  if (version) condition = PutCondition::IfMatch{version->token};
  const auto put = store_->put(key, encode_lease_object(record), condition);
  if (put) return LeaseVersion{LeaseVersion::Kind::ObjectVersion, *put};
  // An object that has vanished since the read counts as a lost race too, not as a failure of the
  // store.
  if (!put.error().is_lost_race() && !put.error().is<ObjectStoreError::NotFound>())
    return store_error("claiming lease", put.error());
  return lost_race(namespace_name);
}

}  // namespace korvel::server
