/*
 * Frames batches as immutable log objects, checks and unpacks them, and lists and removes them by
 * key. An object is a header, then batches that each follow their length, then a digest of
 * everything before it. Listing takes epoch and number from the key alone, so fencing and removal
 * need no download. Both removals narrow a listing to the keys that must go and hand it to
 * remove_wal().
 */
#include "server/bucket/wal_object.h"

#include <algorithm>

#include <fmt/core.h>

#include "base/assert.h"
#include "base/bytes.h"
#include "base/hash.h"
#include "base/number_text.h"
#include "base/result.h"
#include "base/saturating.h"
#include "server/common/bucket_errors.h"

namespace korvel::server {
namespace {

constexpr std::string_view MAGIC = "QXWAL1";
// Epoch, number and batch count follow the magic: 6 + 8 + 8 + 4 = 26 bytes.
constexpr size_t HEADER_BYTES = MAGIC.size() + 8 + 8 + 4;
constexpr size_t TRAILER_BYTES = base::ContentDigest::SIZE;

std::unexpected<ServerError> corrupt(std::string_view reason) {
  return internal_failure(fmt::format("corrupt WAL object: {}", reason));
}

Status remove_wal(const Bucket& bucket, std::span<const WalKey> keys) {
  return bucket.in_parallel(keys.size(), [&](size_t i) {
    return from_store("removing the deleted WAL", bucket.store().remove(keys[i].key));
  });
}

}  // namespace

std::string encode_wal_object(uint64_t epoch, uint64_t seq, std::span<const std::string> batches) {
  // The decoder refuses a higher count. The limit also keeps the cast to 32 bits below exact.
  KORVEL_ASSERT(batches.size() <= WalObject::BATCHES_MAX, "no node could decode this WAL object");
  size_t size = HEADER_BYTES + TRAILER_BYTES;
  for (const std::string& batch : batches) size += sizeof(uint64_t) + batch.size();
  std::string out;
  out.reserve(size);
  out += MAGIC;
  base::put_le64(out, epoch);
  base::put_le64(out, seq);
  base::put_le32(out, static_cast<uint32_t>(batches.size()));
  for (const std::string& batch : batches) {
    base::put_le64(out, batch.size());
    out += batch;
  }
  out += base::blake3(out).view();
  return out;
}

Result<WalObject> decode_wal_object(std::string_view bytes) {
  // Comes first because the subtraction and the reads at fixed offsets below rely on this minimum
  // length.
  if (bytes.size() < HEADER_BYTES + TRAILER_BYTES || !bytes.starts_with(MAGIC))
    return corrupt("header");
  const std::string_view body = bytes.substr(0, bytes.size() - TRAILER_BYTES);
  if (base::blake3(body).view() != bytes.substr(body.size())) return corrupt("digest trailer");

  const char* header = body.data() + MAGIC.size();
  WalObject object{base::load_le64(header), base::load_le64(header + 8), {}};
  const uint32_t batch_count = base::load_le32(header + 16);
  if (batch_count > WalObject::BATCHES_MAX) return corrupt("batch count over limit");
  base::ByteReader reader(body.substr(HEADER_BYTES));
  for (uint32_t i = 0; i < batch_count; ++i) {
    uint64_t length = 0;
    if (!reader.read_le64(length)) return corrupt("truncated batch length");
    if (!reader.read_bytes(length, object.batches.emplace_back()))
      return corrupt("batch overruns the object");
  }
  // A count of 2 in front of three batches ends here, even though the digest matches.
  if (!reader.at_end()) return corrupt("trailing bytes");
  return object;
}

Result<std::vector<WalKey>> list_wal(const Bucket& bucket, const std::string& name,
                                     std::string_view step) {
  KORVEL_TRY(prefix, from_tree(manifest::object_keys::wal_prefix(bucket.root(), name)));
  KORVEL_TRY(listing, from_store(step, bucket.store().list(prefix)));
  std::vector<WalKey> keys;
  for (objstore::ListedObject& object : listing) {
    const std::string_view numbers = std::string_view(object.key).substr(prefix.size());
    const size_t dot = numbers.find('.');
    // After the prefix, "3.17" gives epoch 3 and number 17, and a name without a dot is passed
    // over.
    if (dot == std::string_view::npos) continue;
    const std::optional<uint64_t> epoch = base::parse_u64(numbers.substr(0, dot));
    const std::optional<uint64_t> seq = base::parse_u64(numbers.substr(dot + 1));
    // `numbers` is a view into the key, so the key may be moved only after both parts are parsed.
    if (epoch && seq) keys.push_back({std::move(object.key), *epoch, *seq});
  }
  return keys;
}

Result<uint64_t> close_wal(const Bucket& bucket, const std::string& name,
                           const LeaseRecord& lease) {
  KORVEL_TRY(keys, list_wal(bucket, name, "listing WAL for fence"));
  uint64_t fence = 0;
  for (const WalKey& key : keys)
    if (key.epoch == lease.epoch) fence = std::max(fence, base::saturating_add(key.seq, 1));
  // What stays in `keys` is what gets removed. A prior fence of epoch 4 and number 3 selects 4.3
  // and 4.5 but not 4.2 or 5.0. If a removal fails, the caller gets the error and no fence.
  std::erase_if(keys, [&](const WalKey& key) { return !came_late(key, lease.prior_fence); });
  KORVEL_TRY_VOID(remove_wal(bucket, keys));
  return fence;
}

Status remove_wal_through(const Bucket& bucket, const std::string& name, uint64_t epoch) {
  KORVEL_TRY(keys, list_wal(bucket, name, "listing WAL"));
  std::erase_if(keys, [&](const WalKey& key) { return key.epoch > epoch; });
  return remove_wal(bucket, keys);
}

}  // namespace korvel::server
