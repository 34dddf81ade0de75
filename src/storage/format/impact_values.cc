/*
 * Writes and reads two kinds of value of one shape: a big-endian 32-bit count, then that many
 * records of fixed size, 16 bytes for an identity and 5 for a posting. The writers append to the
 * caller's string, and both posting writers share one helper, so given and derived impacts have
 * the same layout. The decoders check the count against the limit before they size a vector by it,
 * then read record by record and let the reader refuse what is left over.
 */
#include "storage/format/impact_values.h"

#include <array>

#include "base/bytes.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"

namespace korvel::storage {
namespace {

constexpr std::string_view LANE = "t_imp";
constexpr size_t IDENTITY_BYTES = 16;
constexpr size_t IMPACT_BYTES = 5;

// Asks posting_at for each index once, in ascending order, and fills the space that was added in
// one step. The postings {1, 255} and {9, 0} take 4 + 2 * 5 = 14 bytes, ending in 00 00 00 09 00.
void put_postings(std::string& out, size_t count, const auto& posting_at) {
  base::put_be32(out, static_cast<uint32_t>(count));
  char* at = extend(out, count * IMPACT_BYTES);
  for (size_t i = 0; i < count; ++i, at += IMPACT_BYTES) {
    const index::ImpactPosting posting = posting_at(i);
    base::store_be32(at, posting.docno);
    at[4] = static_cast<char>(posting.impact);
  }
}

// Nearly all frequencies are small, and working out a code takes a division and a rounding.
const std::array<uint8_t, 64>& small_frequency_codes() {
  // Filled on the first call; threads that arrive meanwhile wait for it.
  static const auto codes = [] {
    std::array<uint8_t, 64> table;
    for (uint32_t i = 0; i < table.size(); ++i) table[i] = index::impact::code_of_frequency(i);
    return table;
  }();
  return codes;
}

}  // namespace

void put_identity_map(std::string& out, std::span<const index::DocVersionId> identities) {
  base::put_be32(out, static_cast<uint32_t>(identities.size()));
  char* at = extend(out, identities.size() * IDENTITY_BYTES);
  for (const index::DocVersionId& identity : identities) {
    base::store_be64(at, identity.region_id);
    base::store_be64(at + 8, identity.log_position);
    at += IDENTITY_BYTES;
  }
}

Result<std::vector<index::DocVersionId>> decode_identity_map(std::string_view value,
                                                             const DecodeLimits& limits) {
  ValueReader reader(value, LANE);
  KORVEL_TRY(count, reader.read_count("identity map entries", limits.max_elements, IDENTITY_BYTES));
  std::vector<index::DocVersionId> identities(count);
  for (index::DocVersionId& identity : identities) {
    if (!reader.read_be64(identity.region_id) || !reader.read_be64(identity.log_position))
      return reader.truncated();
  }
  KORVEL_TRY_VOID(reader.finish());
  return identities;
}

void put_impact_postings(std::string& out, std::span<const index::ImpactPosting> postings) {
  put_postings(out, postings.size(), [&](size_t i) { return postings[i]; });
}

void put_derived_impacts(std::string& out, const algebra::PostingList& postings) {
  const auto& codes = small_frequency_codes();
  // Frequencies 0 to 63 are looked up and 64 upwards worked out by the function that filled the
  // table, so the bytes do not depend on the way taken.
  put_postings(out, postings.size(), [&](size_t i) {
    const uint32_t frequency = postings.freq(i);
    return index::ImpactPosting{
        postings.docnos[i],
        frequency < codes.size() ? codes[frequency] : index::impact::code_of_frequency(frequency)};
  });
}

Result<std::vector<index::ImpactPosting>> decode_impact_postings(std::string_view value,
                                                                 const DecodeLimits& limits) {
  std::vector<index::ImpactPosting> postings;
  KORVEL_TRY_VOID(decode_impact_postings_into(value, postings, limits));
  return postings;
}

Status decode_impact_postings_into(std::string_view value, std::vector<index::ImpactPosting>& out,
                                   const DecodeLimits& limits) {
  ValueReader reader(value, LANE);
  KORVEL_TRY(count, reader.read_count("impact postings", limits.max_elements, IMPACT_BYTES));
  // Keeps the memory of an earlier, longer decode. The contents count only on success: a refused
  // count leaves the old postings, a truncated value a mixture.
  out.resize(count);
  for (index::ImpactPosting& posting : out) {
    if (!reader.read_be32(posting.docno) || !reader.read_u8(posting.impact))
      return reader.truncated();
  }
  return reader.finish();
}

}  // namespace korvel::storage
