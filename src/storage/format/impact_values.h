// The values of an impact generation in t_imp: the identities of the segment's documents, and for
// every term its documents with their impacts.
//
// Functions without state; any thread may call them.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "algebra/posting_list.h"
#include "index/impact.h"
#include "index/stored_document.h"
#include "storage/format/decode_limits.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

void put_identity_map(std::string& out, std::span<const index::DocVersionId> identities);
Result<std::vector<index::DocVersionId>> decode_identity_map(std::string_view value,
                                                             const DecodeLimits& limits = {});

void put_impact_postings(std::string& out, std::span<const index::ImpactPosting> postings);
// The same value, with the impacts that follow from the term frequencies.
void put_derived_impacts(std::string& out, const algebra::PostingList& postings);
Result<std::vector<index::ImpactPosting>> decode_impact_postings(std::string_view value,
                                                                 const DecodeLimits& limits = {});
// The same into memory that the caller reuses.
Status decode_impact_postings_into(std::string_view value, std::vector<index::ImpactPosting>& out,
                                   const DecodeLimits& limits = {});

}  // namespace korvel::storage
