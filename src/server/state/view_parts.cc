/*
 * Puts a NamespaceView together in steps. checkpointed_view starts from the manifest and the local
 * database, published_view from a resolved root. Neither sets the vector dimension, which
 * newest_with_vectors and vector_dimension_of find in the sealed segments. restore_tail comes
 * last: it relies on next_position, epoch and any dimension already in the view to choose the
 * documents of the tail.
 */
#include "server/state/view_parts.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "base/result.h"
#include "storage/bundle/bundle_mapping.h"
#include "storage/channel/vector_generation.h"
#include "storage/database/namespace_records.h"
#include "storage/database/region_manifest.h"

namespace korvel::server {
namespace {

namespace meta = storage::meta;

Status set_schema(NamespaceView& view, const std::optional<std::string>& descriptor) {
  if (!descriptor) return {};
  KORVEL_TRY(compiled, schema::Schema::from_stored_descriptor(*descriptor));
  view.schema = std::make_shared<const schema::Schema>(std::move(compiled));
  return {};
}

}  // namespace

Result<NamespaceView> checkpointed_view(const storage::StorageDb& db,
                                        const storage::ManifestNamespace& entry) {
  NamespaceView view{.name = entry.name, .next_position = entry.next_position};
  KORVEL_TRY(descriptor, meta::load_schema(db, view.name));
  KORVEL_TRY_VOID(set_schema(view, descriptor));
  KORVEL_TRY(analyzer_version, meta::load_analyzer_version(db, view.name));
  view.analyzer_version = analyzer_version.value_or(index::ANALYZER_VERSION_DEFAULT);
  KORVEL_TRY_ASSIGN(view.ttl_ms, meta::load_ttl_ms(db, view.name));

  std::vector<SealedSegment> sealed;
  for (const storage::SegmentRecord& record : entry.segments) {
    // A bundle mapping that can't be read counts as none, so it doesn't keep the namespace from
    // loading.
    sealed.push_back(
        {record, storage::cas::read_bundle_mapping(db, record.segment).value_or(std::nullopt)});
  }
  view.set_sealed(std::move(sealed));
  return view;
}

Result<NamespaceView> published_view(const storage::StorageDb& db, const std::string& name,
                                     ResolvedRoot root, bool was_deleted) {
  // Position and epoch are at least 1, even if the root has 0. A writer epoch of 0 with
  // incarnation 3 gives epoch 3.
  NamespaceView view{.name = name,
                     .next_position = std::max<uint64_t>(root.next_position, 1),
                     .epoch = std::max<uint64_t>({root.writer_epoch, root.incarnation, 1}),
                     .analyzer_version = root.analyzer_version,
                     .commit_mode = root.commit_mode,
                     .ttl_ms = root.ttl_ms,
                     .root = std::move(root.version),
                     .stats = root.stats};
  view.set_sealed(std::move(root.segments));
  view.set_buckets(std::move(root.buckets));
  if (!root.schema && (root.schema_missing || !was_deleted)) {
    KORVEL_TRY_ASSIGN(root.schema, meta::load_schema(db, name));
  }
  KORVEL_TRY_VOID(set_schema(view, root.schema));
  // The next publication must put the schema again.
  if (root.schema_missing) view.root->schema = {};
  return view;
}

const SealedSegment* newest_with_vectors(const NamespaceView& view) {
  for (const SealedSegment& segment : std::views::reverse(view.sealed()))
    if (segment.record.vector) return &segment;
  return nullptr;
}

Result<uint32_t> vector_dimension_of(const storage::StorageDb& db, const SealedSegment& segment) {
  // The segment must have vectors, as record.vector is dereferenced unchecked; newest_with_vectors
  // returns no other.
  const storage::SegmentRecord& record = segment.record;
  KORVEL_TRY(summary, storage::channels::load_vector_summary(db, record.segment, *record.vector));
  return summary.dimension;
}

bool is_in_tail(const NamespaceView& view, const index::DocVersionId& version) {
  // Needs a tail sorted by identity, the order that restore_tail establishes.
  return std::ranges::binary_search(view.tail.docs(), version, {},
                                    [](const Tail::Doc& doc) { return doc->identity; });
}

void restore_tail(NamespaceView& view, std::vector<TailDoc> docs) {
  // A journal record stays whole while part of it is unsealed, so sealed documents can come back
  // here. With next_position 5, those numbered 1 to 4 are dropped.
  std::erase_if(docs, [&](const TailDoc& doc) { return seq_of(doc) < view.next_position; });
  order_by_identity(docs);
  view.next_seq = view.next_position;
  // Newest first, so that the first vector met sets the dimension if the view has none.
  for (const TailDoc& doc : std::views::reverse(docs)) {
    view.next_seq = std::max(view.next_seq, seq_of(doc) + 1);
    view.epoch = std::max(view.epoch, epoch_of(doc));
    if (!view.vector_dim && !doc.vector.empty())
      view.vector_dim = static_cast<uint32_t>(doc.vector.size());
  }
  // Done after the loop, so that the documents left out still raise next_seq and epoch and their
  // numbers are not given out again. Documents without a vector stay whatever the dimension.
  std::erase_if(docs, [&](const TailDoc& doc) {
    return !doc.vector.empty() && doc.vector.size() != view.vector_dim;
  });
  view.tail = Tail().followed_by(std::move(docs));
}

}  // namespace korvel::server
