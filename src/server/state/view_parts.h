// The steps by which a view is put together from what the database and the bucket hold.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "server/common/server_error.h"
#include "server/view/namespace_view.h"

namespace korvel::storage {
struct ManifestNamespace;
class StorageDb;
}  // namespace korvel::storage

namespace korvel::server {

// The namespace as the last checkpoint left it, without tail and vector dimension.
Result<NamespaceView> checkpointed_view(const storage::StorageDb& db,
                                        const storage::ManifestNamespace& entry);

// The namespace as its root shows it, without tail and vector dimension. The schema that this node
// has stored stands in for one that the bucket has lost, and for one that the root does not name,
// unless the name `was_deleted` once: then it may be a former namespace's.
Result<NamespaceView> published_view(const storage::StorageDb& db, const std::string& name,
                                     ResolvedRoot root, bool was_deleted);

// The last segment that has vectors; nullptr if none has.
const SealedSegment* newest_with_vectors(const NamespaceView& view);
Result<uint32_t> vector_dimension_of(const storage::StorageDb& db, const SealedSegment& segment);

bool is_in_tail(const NamespaceView& view, const index::DocVersionId& version);

// Gives a view without tail those of `docs`, in any order, that are not sealed: each identity once.
// A view without a vector dimension takes that of the newest vector; documents of another are left
// out, as no seal could take them. Both can be, because a former writer's documents may surface
// after a successor has settled on another dimension.
void restore_tail(NamespaceView& view, std::vector<TailDoc> docs);

}  // namespace korvel::server
