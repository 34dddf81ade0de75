// What a write is refused for whatever its namespace holds. Beside malformed documents that is all
// which the journal could not read back or a seal could not store: once accepted, one such document
// would stop the node or the namespace for good.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "server/common/server_error.h"
#include "server/common/tail_record.h"
#include "server/state/write_request.h"

namespace korvel::server {

struct CheckedBatch {
  std::vector<TailDoc> docs;           // without identities and clock stamps
  std::optional<uint32_t> vector_dim;  // of all that have a vector
};

// The first check of check_batch(), for who would have to unpack the documents for it.
Status check_document_count(uint64_t count);
Result<CheckedBatch> check_batch(std::vector<NewDocument> documents);

}  // namespace korvel::server
