/*
 * Builds, stores and reads back the filter that answers whether a term may be in a segment. A term
 * becomes a pair of 64-bit numbers through term_hash(); build() and later queries must use the
 * same function, or terms that are present would be missed. The stored value is a ten-byte header
 * (version, probe count, term count, length of the bits) with the bits behind it, and the decoder
 * accepts it only if the bits end where the value does.
 */
#include "storage/format/term_filter.h"

#include <algorithm>
#include <limits>

#include "base/bytes.h"
#include "storage/format/value_reader.h"

namespace korvel::storage {
namespace {

constexpr std::string_view HASH_DOMAIN = "korvel.s_pass.term-presence.v1";

constexpr uint8_t VALUE_VERSION = 1;

}  // namespace

// Takes the first 16 bytes of the digest as two big-endian numbers and leaves the rest unused.
FilterHash term_hash(std::string_view term) {
  const base::ContentDigest digest = filter_digest(HASH_DOMAIN, term);
  return {.first = base::load_be64(digest.view().data()),
          .step = base::load_be64(digest.view().data() + 8)};
}

TermFilter TermFilter::build(std::vector<FilterHash> hashes) {
  // unique() removes only neighbours that are equal, hence the sort. The filter is then sized for
  // distinct hashes: 7, 3, 7 counts as two.
  std::sort(hashes.begin(), hashes.end());
  hashes.erase(std::unique(hashes.begin(), hashes.end()), hashes.end());
  constexpr uint64_t COUNT_MAX = std::numeric_limits<uint32_t>::max();
  // The count saturates at 4294967295 instead of wrapping; the filter itself is sized by the full
  // number.
  TermFilter built{.filter = HashFilter(hashes.size()),
                   .term_count = static_cast<uint32_t>(std::min(hashes.size(), COUNT_MAX))};
  for (const FilterHash& hash : hashes) built.filter.insert(hash);
  return built;
}

void put_term_filter(std::string& out, const TermFilter& filter) {
  const std::string& bits = filter.filter.bits();
  base::put_u8(out, VALUE_VERSION);
  base::put_u8(out, filter.filter.probe_count());
  base::put_be32(out, filter.term_count);
  base::put_be32(out, static_cast<uint32_t>(bits.size()));
  out.append(bits);
}

Result<TermFilter> decode_term_filter(std::string_view value, const DecodeLimits& limits) {
  ValueReader reader(value, "s_pass");
  uint8_t version = 0;
  if (!reader.read_u8(version)) return reader.truncated();
  // Checked before the next field is read, since another version may lay out what follows
  // differently.
  if (version != VALUE_VERSION) return reader.malformed("unsupported term-presence filter version");

  uint8_t probe_count = 0;
  uint32_t term_count = 0;
  if (!reader.read_u8(probe_count) || !reader.read_be32(term_count)) return reader.truncated();
  // With entries of one byte, the room check covers the whole length of the bits.
  KORVEL_TRY(bit_bytes,
             reader.read_count("term-presence filter bytes", limits.max_filter_bytes, 1));
  std::string_view bits;
  if (!reader.read_bytes(bit_bytes, bits)) return reader.truncated();
  KORVEL_TRY_VOID(reader.finish());
  // Has to come before the constructor below, which takes both parts as they were stored.
  if (bits.empty() || probe_count == 0 || probe_count > HashFilter::PROBES_MAX)
    return reader.malformed("term-presence filter has no bits or an unusable probe count");
  return TermFilter{.filter = HashFilter(std::string(bits), probe_count), .term_count = term_count};
}

}  // namespace korvel::storage
