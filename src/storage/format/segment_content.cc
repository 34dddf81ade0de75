/*
 * Computes a digest of a segment's analyzer version and documents by building one canonical value
 * from them and hashing that. Since stored segments are named by the result, the domain, the
 * version and the map keys used here must stay as they are.
 */
#include "storage/format/segment_content.h"

#include <bit>
#include <utility>

#include "canonical/canonical_value.h"

namespace korvel::storage {
namespace {

using canonical::CanonicalValue;

constexpr std::string_view DIGEST_DOMAIN = "korvel.segment.content";
constexpr uint32_t DIGEST_VERSION = 1;

CanonicalValue value_of(const index::StoredDocument& document) {
  CanonicalValue::Map fields;
  fields.reserve(document.fields.size());
  for (const auto& [name, value] : document.fields) fields.push_back({name, {value}});
  // The casts keep all 64 bits, so distinct numbers remain distinct even where the signed form is
  // negative.
  return {CanonicalValue::Map{
      {"region", {std::bit_cast<int64_t>(document.identity.region_id)}},
      {"position", {std::bit_cast<int64_t>(document.identity.log_position)}},
      {"text", {document.text}},
      {"fields", {std::move(fields)}},
  }};
}

}  // namespace

Result<base::ContentDigest> segment_content_digest(const index::IndexSegment& segment) {
  CanonicalValue::Array documents;
  documents.reserve(segment.docs.size());
  // An array keeps its order, so the same documents under other docnos give another digest.
  for (const index::StoredDocument& document : segment.docs)
    documents.push_back(value_of(document));
  return canonical::digest(DIGEST_DOMAIN, DIGEST_VERSION,
                           {CanonicalValue::Map{
                               {"analyzer", {int64_t{segment.analyzer_version}}},
                               {"docs", {std::move(documents)}},
                           }});
}

}  // namespace korvel::storage
