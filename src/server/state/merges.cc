/*
 * Puts one segment in the place of several sealed ones. plan_merge picks the inputs from the
 * view's records and from known_loads_; execute_merge opens them, adds up what they really hold,
 * merges them in memory or as a stream, and then takes the write gate to exchange them for the
 * result. Since the view can change meanwhile, it looks for the inputs twice. Inputs that prove
 * too much leave their loads in known_loads_, for the next plan to go by. borrow_lease and
 * return_lease enclose such work on a namespace that the node doesn't write.
 */
#include "server/state/merges.h"

#include <algorithm>
#include <cstdio>
#include <numeric>
#include <utility>
#include <variant>

#include <fmt/core.h>

#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/view/units.h"
#include "storage/channel/vector_generation.h"
#include "storage/format/try_in_parallel.h"
#include "storage/format/vector_values.h"
#include "storage/merge/memory_merge.h"
#include "storage/merge/streaming_merge.h"

namespace korvel::server {
namespace {

using storage::MergePlan;

// Who forgets a load learns it again, by an attempt that ends before anything is merged.
constexpr size_t KNOWN_LOADS_MAX = 65'536;

const storage::SegmentRef& ref_of(const SealedSegment& segment) { return segment.record.segment; }

// In the plan's order; none if the view does not list them all.
std::optional<std::vector<SealedSegment>> inputs_in(const NamespaceView& view,
                                                    const MergePlan& plan) {
  std::vector<SealedSegment> inputs;
  const std::span<const SealedSegment> sealed = view.sealed();
  for (const storage::SegmentRef& input : plan.inputs) {
    const auto found = std::ranges::find(sealed, input, ref_of);
    if (found == sealed.end()) return std::nullopt;
    inputs.push_back(*found);
  }
  return inputs;
}

// What an input really holds, as against the estimate in plan_merge: lengths, terms and field
// bytes come from the open reader, the vectors' share from their stored summary.
storage::Result<storage::SegmentLoad> load_of_input(const storage::StorageDb& storage,
                                                    const storage::SegmentRecord& record,
                                                    const storage::SegmentReader& reader) {
  KORVEL_TRY(field_bytes, reader.field_bytes());
  storage::SegmentLoad load =
      storage::load_of(reader.lengths().whole, reader.base().summary.term_count, field_bytes);
  if (record.vector) {
    KORVEL_TRY(vectors,
               storage::channels::load_vector_summary(storage, record.segment, *record.vector));
    load.leaf_bytes = vectors.record_count * storage::leaf_entry_bytes(vectors.dimension);
  }
  return load;
}

}  // namespace

Merges::Merges(const EngineOptions& options, const base::Clock& clock, storage::StorageDb& storage,
               ServerMetrics& metrics, CasState* cas, Units& units, ViewTable& views,
               Publisher& publisher, Reconciler& reconciler, LeaseRenewer* renewer,
               SegmentWriter& segments)
    : options_(options),
      clock_(clock),
      storage_(storage),
      metrics_(metrics),
      cas_(cas),
      units_(units),
      views_(views),
      publisher_(publisher),
      reconciler_(reconciler),
      renewer_(renewer),
      segments_(segments) {}

Result<std::optional<MergePlan>> Merges::plan_merge(const NamespaceView& view) const {
  storage::merge_policy::NamespaceSegments listed{.name = view.name, .candidates = {}};
  {
    const std::lock_guard lock(loads_mutex_);
    for (const auto& [record, bundle] : view.sealed()) {
      const auto known = known_loads_.find(record.segment);
      // A segment that isn't known and has no vectors goes in with an empty load, so a plan can be
      // too big. load_together finds that out and notes the loads, and the next plan has the real
      // figures to hold against load_max.
      storage::SegmentLoad load;
      if (known != known_loads_.end()) {
        load = known->second;
      } else if (record.vector && view.vector_dim) {
        // A look into a segment can mean to fetch it, only to find that it is full.
        load.leaf_bytes = record.vector->count * storage::leaf_entry_bytes(*view.vector_dim);
      }
      listed.candidates.push_back({.segment = record.segment,
                                   .doc_count = record.doc_count,
                                   .analyzer_version = record.analyzer_version,
                                   .load = load});
    }
  }
  KORVEL_TRY_ASSIGN(listed.hot_cluster_keys, views_.hot_buckets(view, options_.merge_quiet_window));
  return storage::merge_policy::plan({&listed, 1},
                                     {.target_docs = options_.merge_target_docs,
                                      .max_segments = options_.merge_max_segments,
                                      .bp_min_docs = options_.merge_bp_min_docs,
                                      .bp_ceiling_docs = options_.merge_bp_ceiling_docs,
                                      .load_max = options_.segment_capacity.load});
}

Status Merges::execute_merge(const MergePlan& plan) {
  KORVEL_TRY(view, reconciler_.view(plan.namespace_name));
  const std::optional<std::vector<SealedSegment>> inputs = inputs_in(*view, plan);
  if (!inputs) return {};
  KORVEL_TRY(merged, merge(*view, plan, *inputs));
  return merged ? install_merged(plan, merged->sealed) : Status();
}

Result<std::optional<NewSegment>> Merges::merge(const NamespaceView& view, const MergePlan& plan,
                                                std::span<const SealedSegment> inputs) {
  const std::shared_ptr<storage::TextSource> texts = units_.bucket_text_source(view);
  std::vector<std::unique_ptr<storage::SegmentReader>> readers;
  for (const SealedSegment& input : inputs) {
    KORVEL_TRY(reader, units_.open_segment(input, texts));
    readers.push_back(std::move(reader));
  }
  // Comes before the vectors are read and anything is merged, so that a set too big for one
  // segment costs little more than opening it.
  KORVEL_TRY(load, load_together(inputs, readers));
  if (!load) return std::nullopt;
  KORVEL_TRY(vectors, vectors_of(inputs));
  // Streaming needs the identity order; a plan with another order is merged in memory whatever its
  // size. If merge_stream_min_docs were 1,000,000, a plan of 1,000 documents in identity order
  // would still stream when its load is over load_in_memory.
  const bool streams = std::holds_alternative<storage::IdentityOrder>(plan.order) &&
                       (plan.doc_count >= options_.merge_stream_min_docs ||
                        !load->fits_in(options_.segment_capacity.load_in_memory));
  KORVEL_TRY(merged, streams ? merge_streaming(plan, readers, std::move(vectors))
                             : merge_in_memory(plan, readers, std::move(vectors)));
  return merged;
}

Result<std::optional<storage::SegmentLoad>> Merges::load_together(
    std::span<const SealedSegment> inputs, Readers readers) {
  // Has its full size from the start, so that the parallel tasks can write to their own elements
  // without a lock.
  std::vector<storage::SegmentLoad> loads(inputs.size());
  KORVEL_TRY_VOID(storage::try_in_parallel(inputs.size(), [&](size_t i) -> storage::Status {
    KORVEL_TRY_ASSIGN(loads[i], load_of_input(storage_, inputs[i].record, *readers[i]));
    return {};
  }));
  const storage::SegmentLoad total =
      std::accumulate(loads.begin(), loads.end(), storage::SegmentLoad());
  if (total.fits_in(options_.segment_capacity.load)) return total;
  const std::lock_guard lock(loads_mutex_);
  // Forgets all when the new ones might not fit: with 65,530 known and 8 inputs, 65,538 is over
  // the limit, and 8 are left afterwards. An input that is known already counts twice here, which
  // can only empty the map early.
  if (known_loads_.size() + inputs.size() > KNOWN_LOADS_MAX) known_loads_.clear();
  for (size_t i = 0; i < inputs.size(); ++i) known_loads_[ref_of(inputs[i])] = loads[i];
  return std::nullopt;
}

Result<vector::VectorSet> Merges::vectors_of(std::span<const SealedSegment> inputs) const {
  vector::VectorSet all(0);
  for (const auto& [record, bundle] : inputs) {
    if (!record.vector) continue;
    KORVEL_TRY(index, storage::channels::load_generation_vectors(storage_, record.segment,
                                                                 *record.vector));
    const vector::VectorSet& own = index.records();
    // The set is replaced as long as it is empty, so the dimension is that of the first input with
    // vectors in it: of 0, 3 and 2 vectors, the first two replace it and the third adds to the 3.
    // Without any vector records the result is empty and has dimension 0.
    if (all.size() == 0) all = vector::VectorSet(own.dimension());
    for (size_t i = 0; i < own.size(); ++i) {
      if (const auto appended = all.append(own.key(i), own.values(i)); !appended)
        return vector_channel_failure(appended.error());
    }
  }
  return all;
}

Result<NewSegment> Merges::merge_in_memory(const MergePlan& plan, Readers readers,
                                           vector::VectorSet vectors) {
  KORVEL_TRY(merged, storage::merge::merge_segments(readers, plan.order));
  // Counted once the documents are merged, so work whose segment is then not installed is counted
  // too.
  count_merge(merged.docs.size());
  return segments_.materialize_segment(plan.namespace_name, plan.cluster_key, merged,
                                       std::move(vectors));
}

Result<NewSegment> Merges::merge_streaming(const MergePlan& plan, Readers readers,
                                           vector::VectorSet vectors) {
  SlotHold hold;
  // The hold lives outside the callback because it must outlast the merge: on_slot sets it on the
  // way, and finish_segment takes it over. An early return drops it.
  const auto on_slot = [&](const storage::SegmentRef& slot) { hold = segments_.hold_slot(slot); };
  KORVEL_TRY(merged, storage::merge_stream::merge_segments_streaming(
                         storage_, plan.namespace_name, plan.cluster_key, readers,
                         options_.merge_stream_chunk_docs, on_slot));
  count_merge(merged.doc_count);
  fmt::print(stderr, "materialize: {} bucket {} docs={} streamed (peak {} MiB)\n",
             plan.namespace_name, plan.cluster_key, merged.doc_count, merged.peak_bytes >> 20);
  return segments_.finish_segment(std::move(merged.record), std::move(hold), std::move(vectors));
}

void Merges::count_merge(uint64_t doc_count) {
  metrics_.merges_total.add();
  metrics_.merge_documents_rewritten_total.add(doc_count);
}

Status Merges::install_merged(const MergePlan& plan, const SealedSegment& merged) {
  KORVEL_TRY(gate, views_.write_gate(plan.namespace_name));
  KORVEL_TRY(view, reconciler_.writable_view(gate));
  // No gate was held during the merge, so another merge or a change of retention may have taken an
  // input away. Installing the result then would bring its documents back, or list them twice.
  if (!inputs_in(*view, plan)) return {};
  // Built from the fresh view, so that segments sealed meanwhile stay. Of A, B, C and D with B and
  // D merged into M, the list becomes A, C, M.
  std::vector<SealedSegment> sealed;
  for (const SealedSegment& segment : view->sealed())
    if (std::ranges::find(plan.inputs, ref_of(segment)) == plan.inputs.end())
      sealed.push_back(segment);
  sealed.push_back(merged);
  NamespaceView next = *view;
  next.set_sealed(std::move(sealed));
  return publisher_.publish(gate, std::move(next));
}

Result<SharedView> Merges::borrow_lease(const std::string& name) {
  KORVEL_TRY(gate, views_.write_gate(name));
  Result<SharedView> view = reconciler_.writable_view(gate);
  // The failure can come after the lease was taken, so it is given back here; the caller gets the
  // first failure, not that of the release.
  if (!view) (void)release_unless_written(gate);  // if that fails, the lease expires
  return view;
}

Status Merges::return_lease(const std::string& name) {
  KORVEL_TRY(gate, views_.write_gate(name));
  return release_unless_written(gate);
}

// Only a write buffers anything, and it makes the renewer keep the lease first, under the gate: a
// lease that is released here has nothing left to flush.
Status Merges::release_unless_written(const WriteGate& gate) {
  // The gate keeps a write from starting between the question and the release. Both pointers are
  // used unchecked, so this needs a bucket.
  return renewer_->keeps(gate.name()) ? Status() : cas_->release_writer(gate.name());
}

void Merges::record_merge_failure(const std::string& claim_key, std::chrono::nanoseconds back_off) {
  const std::lock_guard lock(failures_mutex_);
  backed_off_until_[claim_key] = clock_.monotonic() + back_off;
}

bool Merges::merge_backed_off(const std::string& claim_key) {
  const std::lock_guard lock(failures_mutex_);
  const std::chrono::nanoseconds now = clock_.monotonic();
  // Clears out all that has run out, not just the key asked for, so that keys nobody asks for
  // again don't pile up. A failure at 100 s with a back-off of 30 s still counts at 129 s and is
  // gone at 130 s.
  std::erase_if(backed_off_until_, [&](const auto& failure) { return failure.second <= now; });
  return backed_off_until_.contains(claim_key);
}

}  // namespace korvel::server
