/*
 * Maps hashes of primary keys to docnos through a filter and sorted buckets. PrimaryKeyMap::build
 * sorts the entries, fills the filter with the distinct hashes and records where each bucket
 * starts. A lookup hashes the key, asks the filter, picks the bucket with bucket_of and searches
 * it with docnos_of_key. The put and decode functions store the filter and the single buckets as
 * separate values, each led by a version byte.
 */
#include "storage/format/primary_key_map.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "base/bytes.h"
#include "base/fork_join.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"

namespace korvel::storage {
namespace {

constexpr std::string_view LANE = "s_pass";
// The two domains keep the hash of a key apart from the step derived from it. Changing either
// makes stored filters miss keys that they hold.
constexpr std::string_view HASH_DOMAIN = "korvel.s_pass.pk-map.v1";
constexpr std::string_view SECONDARY_DOMAIN = "korvel.s_pass.pk-map.v1.secondary";

constexpr uint8_t VALUE_VERSION = 1;
constexpr size_t ENTRY_BYTES = 12;

constexpr uint64_t KEYS_PER_BUCKET = 32;
constexpr uint32_t BUCKETS_MAX = 65'536;

constexpr size_t KEYS_PER_TASK = 1'024;

// The key hash serves as the first value unchanged, and the step is a second digest over its eight
// bytes. So the filter can be built and asked from the 64-bit hash alone, without the key.
FilterHash filter_hash(uint64_t key_hash) {
  char entry[sizeof(key_hash)];
  base::store_be64(entry, key_hash);
  const base::ContentDigest digest = filter_digest(SECONDARY_DOMAIN, {entry, sizeof(entry)});
  return {.first = key_hash, .step = base::load_be64(digest.view().data())};
}

}  // namespace

uint64_t primary_key_hash(std::string_view key) {
  return base::load_be64(filter_digest(HASH_DOMAIN, key).view().data());
}

bool PrimaryKeyFilter::may_contain(uint64_t key_hash) const {
  return filter.may_contain(filter_hash(key_hash));
}

PrimaryKeyMap PrimaryKeyMap::build(std::vector<PrimaryKeyEntry> entries) {
  // Sorting by hash and then docno puts exact repetitions side by side, which unique needs, and
  // the entries of one key together, which the loop below needs.
  std::sort(entries.begin(), entries.end());
  entries.erase(std::unique(entries.begin(), entries.end()), entries.end());

  std::vector<FilterHash> hashes;
  for (const PrimaryKeyEntry& entry : entries) {
    if (hashes.empty() || entry.key_hash != hashes.back().first)
      hashes.push_back({.first = entry.key_hash});
  }
  const uint64_t keys = hashes.size();
  // Each task rewrites only its own range of a vector that no longer grows, so the tasks need no
  // lock. The inserts follow on one thread, since they share the bits.
  base::ForkJoinPool::shared().parallel_ranges(keys, KEYS_PER_TASK, [&](size_t begin, size_t end) {
    for (size_t i = begin; i < end; ++i) hashes[i] = filter_hash(hashes[i].first);
  });

  PrimaryKeyMap map;
  map.filter_.filter = HashFilter(keys);
  for (const FilterHash& hash : hashes) map.filter_.filter.insert(hash);
  // Stops at the largest 32-bit number instead of wrapping round.
  map.filter_.key_count =
      static_cast<uint32_t>(std::min<uint64_t>(keys, std::numeric_limits<uint32_t>::max()));
  // Rounds up: 100 keys give (100 + 31) / 32 = 4 buckets. No keys still give one, so bucket_of has
  // a bucket to name, and beyond 2,097,152 keys the buckets grow fuller instead of more numerous.
  map.filter_.bucket_count = static_cast<uint32_t>(
      std::clamp<uint64_t>((keys + KEYS_PER_BUCKET - 1) / KEYS_PER_BUCKET, 1, BUCKETS_MAX));

  // Counts each bucket's entries one slot further on, so that the running sum turns counts into
  // starts. Buckets of 2, 0 and 3 entries give 0, 2, 0, 3 and then 0, 2, 2, 5. This relies on
  // bucket_of never falling as the hash rises, because the entries stay in hash order.
  map.starts_.resize(map.filter_.bucket_count + 1);
  for (const PrimaryKeyEntry& entry : entries)
    ++map.starts_[map.filter_.bucket_of(entry.key_hash) + 1];
  std::partial_sum(map.starts_.begin(), map.starts_.end(), map.starts_.begin());
  map.entries_ = std::move(entries);
  return map;
}

std::vector<uint32_t> docnos_of_key(std::span<const PrimaryKeyEntry> bucket, uint64_t key_hash) {
  std::vector<uint32_t> docnos;
  // The binary search needs the bucket in ascending order. A hash that is not listed gives an
  // empty range, and thus an empty list.
  for (const PrimaryKeyEntry& entry :
       std::ranges::equal_range(bucket, key_hash, {}, &PrimaryKeyEntry::key_hash)) {
    docnos.push_back(entry.docno);
  }
  return docnos;
}

void put_primary_key_filter(std::string& out, const PrimaryKeyFilter& filter) {
  const std::string& bits = filter.filter.bits();
  base::put_u8(out, VALUE_VERSION);
  base::put_u8(out, filter.filter.probe_count());
  base::put_be32(out, filter.key_count);
  base::put_be32(out, filter.bucket_count);
  base::put_be32(out, static_cast<uint32_t>(bits.size()));
  out.append(bits);
}

Result<PrimaryKeyFilter> decode_primary_key_filter(std::string_view value,
                                                   const DecodeLimits& limits) {
  ValueReader reader(value, LANE);
  uint8_t version = 0;
  if (!reader.read_u8(version)) return reader.truncated();
  if (version != VALUE_VERSION) return reader.malformed("unsupported primary-key filter version");

  uint8_t probe_count = 0;
  PrimaryKeyFilter filter;
  if (!reader.read_u8(probe_count) || !reader.read_be32(filter.key_count) ||
      !reader.read_be32(filter.bucket_count)) {
    return reader.truncated();
  }
  KORVEL_TRY(bit_bytes, reader.read_count("primary-key filter bytes", limits.max_filter_bytes, 1));
  std::string_view bits;
  if (!reader.read_bytes(bit_bytes, bits)) return reader.truncated();
  KORVEL_TRY_VOID(reader.finish());
  // A filter without buckets would leave bucket_of nothing to choose from. The upper limit is the
  // one that build keeps to.
  if (bits.empty() || probe_count == 0 || probe_count > HashFilter::PROBES_MAX ||
      filter.bucket_count == 0 || filter.bucket_count > BUCKETS_MAX) {
    return reader.malformed(
        "primary-key filter has no bits, an unusable probe count, or no buckets");
  }
  filter.filter = HashFilter(std::string(bits), probe_count);
  return filter;
}

void put_primary_key_bucket(std::string& out, std::span<const PrimaryKeyEntry> entries) {
  base::put_u8(out, VALUE_VERSION);
  base::put_be32(out, static_cast<uint32_t>(entries.size()));
  // Makes room for all entries at once and fills it in place: eight bytes of hash, then four of
  // docno. With the five bytes in front, two entries make a value of 29 bytes.
  char* at = extend(out, entries.size() * ENTRY_BYTES);
  for (const PrimaryKeyEntry& entry : entries) {
    base::store_be64(at, entry.key_hash);
    base::store_be32(at + 8, entry.docno);
    at += ENTRY_BYTES;
  }
}

Result<std::vector<PrimaryKeyEntry>> decode_primary_key_bucket(std::string_view value,
                                                               const DecodeLimits& limits) {
  ValueReader reader(value, LANE);
  uint8_t version = 0;
  if (!reader.read_u8(version)) return reader.truncated();
  if (version != VALUE_VERSION) return reader.malformed("unsupported primary-key bucket version");

  KORVEL_TRY(count,
             reader.read_count("primary-key bucket entries", limits.max_elements, ENTRY_BYTES));
  std::vector<PrimaryKeyEntry> entries(count);
  for (PrimaryKeyEntry& entry : entries) {
    if (!reader.read_be64(entry.key_hash) || !reader.read_be32(entry.docno))
      return reader.truncated();
  }
  KORVEL_TRY_VOID(reader.finish());
  // docnos_of_key searches by halves and would miss entries of an unsorted bucket.
  if (!std::ranges::is_sorted(entries))
    return reader.malformed("primary-key bucket entries are not ascending");
  return entries;
}

}  // namespace korvel::storage
