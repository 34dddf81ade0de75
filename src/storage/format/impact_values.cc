#include "storage/format/impact_values.h"

#include "base/bytes.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"

namespace korvel::storage {

constexpr std::string_view LANE = "t_imp";
constexpr size_t IDENTITY_BYTES = 16;
constexpr size_t IMPACT_BYTES = 5;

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
  base::put_be32(out, static_cast<uint32_t>(postings.size()));
  char* at = extend(out, postings.size() * IMPACT_BYTES);
  for (const index::ImpactPosting& posting : postings) {
    base::store_be32(at, posting.docno);
    at[4] = static_cast<char>(posting.impact);
    at += IMPACT_BYTES;
  }
}

Result<std::vector<index::ImpactPosting>> decode_impact_postings(std::string_view value,
                                                                 const DecodeLimits& limits) {
  ValueReader reader(value, LANE);
  KORVEL_TRY(count, reader.read_count("impact postings", limits.max_elements, IMPACT_BYTES));
  std::vector<index::ImpactPosting> postings(count);
  for (index::ImpactPosting& posting : postings) {
    if (!reader.read_be32(posting.docno) || !reader.read_u8(posting.impact))
      return reader.truncated();
  }
  KORVEL_TRY_VOID(reader.finish());
  return postings;
}

}  // namespace korvel::storage
