/*
 * Carries a seal from the choice of its documents to the cleaning after it. With the namespace's
 * turn taken, the write gate is held to pick a span from the front of the tail, and the segments
 * are then built under a permit but without the gate. Publishing takes the gate again and checks
 * the span anew, since the tail may have changed meanwhile. Only a published seal yields a
 * watermark, which bounds what is cut from the journal and the log. Each failure carries a flag
 * that decides whether a background seal may latch the namespace.
 */
#include "server/state/seals.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <utility>

#include <fmt/core.h>

#include "base/log.h"
#include "base/result.h"
#include "base/text.h"
#include "index/index_segment.h"
#include "server/bucket/cas_state.h"
#include "server/state/time_bucket.h"
#include "server/view/tail_vectors.h"
#include "storage/bundle/damaged_tables.h"
#include "storage/database/storage_db.h"
#include "storage/format/vector_values.h"

namespace korvel::server {
namespace {

constexpr uint64_t SEALS_PER_COMPACTION = 16;
// Each but the first follows a repair.
constexpr int BUILD_TRIES_MAX = 10;
constexpr double NEWEST_RATE_WEIGHT = 0.25;
constexpr uint64_t FIELD_BYTES_PER_TEXT_BYTE = 4;

// Compares identities, so a tail that was rebuilt with the same documents still matches. The
// length goes first, because a shorter tail has no such front to compare.
bool is_front_of(const Tail& tail, std::span<const Tail::Doc> docs) {
  const auto identity = [](const Tail::Doc& doc) { return doc->identity; };
  return docs.size() <= tail.size() &&
         std::ranges::equal(docs, tail.docs().first(docs.size()), {}, identity, identity);
}

// Fields have no tokens, so they take far less of a segment than the same bytes of text.
uint64_t sealed_bytes_of(const TailDoc& doc) {
  uint64_t field_bytes = 0;
  for (const auto& [name, value] : doc.fields) field_bytes += name.size() + value.size();
  // For example, 1000 bytes of text and 400 bytes of field names and values count as 1100.
  return doc.text.size() + field_bytes / FIELD_BYTES_PER_TEXT_BYTE;
}

// The number of documents from the front that go into one segment; at least one.
size_t count_for_segment(std::span<const TailDoc* const> docs,
                         const storage::SegmentCapacity& capacity) {
  size_t count = 0;
  uint64_t bytes = 0;
  uint64_t leaf_bytes = 0;
  for (const TailDoc* doc : docs) {
    bytes += sealed_bytes_of(*doc);
    if (!doc->vector.empty())
      leaf_bytes += storage::leaf_entry_bytes(static_cast<uint32_t>(doc->vector.size()));
    const bool fits = bytes <= capacity.sealed_bytes && leaf_bytes <= capacity.load.leaf_bytes;
    // The first document is taken whatever its size, or the loop in build() would never advance.
    // With a limit of 1000 and documents of 600, 300 and 200 bytes, the third would make 1100, so
    // two are taken.
    if (count > 0 && !fits) break;
    ++count;
  }
  return count;
}

// Whether another thread's repair of the store kept the seal out of its slot for a moment, or has
// dropped what it had just stored.
bool is_shut_out(const ServerError& error) {
  const auto* failed = error.as<ServerError::Storage>();
  return failed != nullptr && failed->cause.is<storage::StorageError::SegmentNotFound>();
}

}  // namespace

// Either limit is enough, and a seal_bytes of 0 turns off the one on size.
bool is_seal_due(const Tail& tail, const EngineOptions& options) {
  return tail.size() >= options.seal_threshold ||
         (options.seal_bytes != 0 && tail.text_bytes() >= options.seal_bytes);
}

// A lost writer role, a raced root and an overload say nothing about the documents themselves, so
// they must not latch the namespace. Every other error counts as lasting, unless it comes through
// transient().
Seals::Failure::Failure(ServerError cause)
    : error(std::move(cause)),
      lasting(!error.is<ServerError::NotWriter>() && !error.is<ServerError::RootRaced>() &&
              !error.is<ServerError::Overloaded>()) {}

std::unexpected<Seals::Failure> Seals::Failure::transient(ServerError error) {
  Failure failure(std::move(error));
  failure.lasting = false;
  return std::unexpected(std::move(failure));
}

// A concurrency of 0 counts as 1, since without a permit every seal would wait forever. `cas` may
// be null; the repairs, the whole-write rule and the work on the bucket's log are then skipped.
Seals::Seals(const EngineOptions& options, const base::Clock& clock, storage::StorageDb& storage,
             CasState* cas, TailJournal& journal, ViewTable& views, Publisher& publisher,
             DedupTable& dedup, Reconciler& reconciler, SegmentWriter& segments)
    : options_(options),
      clock_(clock),
      storage_(storage),
      cas_(cas),
      journal_(journal),
      views_(views),
      publisher_(publisher),
      dedup_(dedup),
      reconciler_(reconciler),
      segments_(segments),
      turns_(std::max<uint64_t>(options.seal_concurrency, 1)) {}

// The workers call back into this object. sealer_ is its last member and so is destroyed first,
// while the turns and the rate that a running seal uses still exist.
Status Seals::start_sealer(uint64_t workers, uint64_t depth) {
  const auto seal = [this](const std::string& name) { seal_in_background(name); };
  KORVEL_TRY_ASSIGN(sealer_, Sealer::start(workers, depth, seal));
  return {};
}

Status Seals::seal(const std::string& name) {
  KORVEL_TRY(turn, take_turn(name));
  if (!turn) return {};
  Span span;
  // The span is not looked at afterwards: a failure goes to the caller, and this path latches
  // nothing.
  const Outcome<void> sealed = seal_in_turn(name, span);
  if (!sealed) return std::unexpected(sealed.error().error);
  return {};
}

void Seals::seal_in_background(const std::string& name) {
  // The turn is kept until the latch is set: a deletion waits for it, and so can't be followed by
  // the latching of a new namespace.
  const Result<SealTurns::Turn> turn = take_turn(name);
  if (turn && !*turn) return;
  Span span;
  // Without a turn the error is an overload and the span stays empty, so the failure is logged but
  // can't latch.
  const Outcome<void> sealed = turn ? seal_in_turn(name, span) : std::unexpected(turn.error());
  if (sealed) return;
  const std::string cause = sealed.error().error.message();
  // Once the seal is published, the tail begins with other documents, and this latches nothing.
  if (sealed.error().lasting && !span.docs.empty())
    (void)views_.latch_seal_poison(name, span.docs.front()->identity, cause);
  // Asked anew, because an earlier failure may have latched the namespace even if this one did
  // not.
  const bool is_latched = !views_.check_seal_latch(name);
  base::log_event(base::LogLevel::Error, "server", "background seal failed",
                  {{"namespace", name}, {"error", cause}, {"poisoned", is_latched}});
  fmt::print(stderr, "korvel: background seal of {} failed: {}\n", name, cause);
}

Result<SealTurns::Turn> Seals::take_turn(const std::string& name) {
  bool other_ended = false;
  SealTurns::Turn turn = turns_.take_turn_or_await(name, options_.seal_wait, other_ended);
  // A caller that had to wait gets no turn even if the holder has ended; it gets nullptr, and both
  // callers then return without sealing.
  if (turn || other_ended) return turn;
  return std::unexpected(ServerError::Overloaded{
      .resource = "seal_backlog",
      .retry_after_ms = static_cast<uint64_t>(options_.seal_wait.count()),
      .settings = fmt::format(
          "a seal for this namespace has been running longer than {}; tune with "
          "write.seal_wait_ms, write.seal_threshold, write.seal_workers and write.seal_concurrency",
          base::duration_text(std::chrono::nanoseconds(options_.seal_wait).count()))});
}

Seals::Outcome<void> Seals::seal_in_turn(const std::string& name, Span& span) {
  const std::chrono::nanoseconds started_at = clock_.monotonic();
  // Stored in the caller's variable before anything is built, so that after a failed build the
  // background path knows which document to latch on. If the choice itself fails, the span stays
  // empty.
  KORVEL_TRY_ASSIGN(span, choose_span(name));
  if (span.docs.empty()) return {};

  // The gate of the choice has been released by now, so waiting for a permit holds up no writer.
  SealTurns::Permit permit = turns_.take_permit();
  KORVEL_TRY(built, build_past_damage(name, span));
  KORVEL_TRY(watermark, publish(name, span, built));
  // Cleaning builds no segments, so another namespace's seal may start building meanwhile.
  permit.reset();
  if (!watermark) return {};
  // The time includes the waits for the gate and the permit, but not the cleaning.
  record_seal_rate(span.docs.size(), clock_.monotonic() - started_at);
  KORVEL_TRY_VOID(clean_up(name, *watermark));
  return {};
}

// Neither a namespace that is gone nor trouble with the lease says that the tail can't be sealed.
Seals::Outcome<SharedView> Seals::writable_view(const WriteGate& gate) {
  Result<SharedView> view = reconciler_.writable_view(gate);
  if (!view) return Failure::transient(view.error());
  return std::move(*view);
}

Seals::Outcome<Seals::Span> Seals::choose_span(const std::string& name) {
  KORVEL_TRY(gate, views_.write_gate(name));
  KORVEL_TRY(view, writable_view(gate));
  const auto docs =
      view->tail.docs().first(choose_count(*view, std::max<uint64_t>(options_.seal_threshold, 1)));
  // The document handles are copied, because building goes on after the gate and this view have
  // been let go.
  return Span{{docs.begin(), docs.end()}, view->analyzer_version};
}

// A write that an earlier tenure has left goes whole, for the log may not have it: if this node
// were lost between two seals, the next writer would find a part of it.
size_t Seals::choose_count(const NamespaceView& view, size_t wanted) const {
  const Tail& tail = view.tail;
  wanted = std::min(wanted, tail.size());
  while (true) {
    const size_t count = tail.closed_prefix(wanted);
    if (cas_ == nullptr || count == 0) return count;
    const index::DocVersionId& last = tail.docs()[count - 1]->identity;
    // Documents of the current tenure need no lookup, and their write may be split: a threshold of
    // 4 can seal four documents of a write of six.
    const auto write =
        last.region_id < view.epoch ? journal_.write_of(view.name, last) : std::nullopt;
    if (!write || write->last == last) return count;
    // Suppose an earlier tenure wrote positions 1 to 6 and the count is 4. The write's last
    // position is 2 further on, so 6 are wanted in the next round, which then ends on the write's
    // last document.
    wanted = std::min(count + (write->last.log_position - last.log_position), tail.size());
    // Without growth, another round would only ask the same again.
    if (wanted == count) return count;
  }
}

Seals::Outcome<Seals::Built> Seals::build_past_damage(const std::string& name, const Span& span) {
  for (int tries = 1;; ++tries) {
    const uint64_t dropped_before = storage_.dropped_tables();
    Result<Built> built = build(name, span);
    // Without a bucket the first failure is final; with one, the tenth is returned as it stands.
    if (built || cas_ == nullptr || tries == BUILD_TRIES_MAX) return built;
    if (is_shut_out(built.error())) {
      // Taking the mutex waits for a running repair to finish. The guard is gone before the next
      // try starts.
      const std::lock_guard repair_is_over(storage_.repair_mutex());
      continue;
    }
    const auto repaired = storage::cas::drop_damaged_tables(storage_);
    // The counter decides, not the result of the repair: tables may have been dropped by another
    // thread, or before this repair failed, and either makes a new try worthwhile.
    if (storage_.dropped_tables() != dropped_before) continue;
    // Once the readers have left, the next seal can repair it.
    if (!repaired && storage::is_busy(repaired.error())) return Failure::transient(built.error());
    return built;
  }
}

Result<Seals::Built> Seals::build(const std::string& name, const Span& span) {
  // An ordered map, so that the segments come out by ascending cluster key.
  std::map<uint64_t, std::vector<const TailDoc*>> buckets;
  for (const Tail::Doc& doc : span.docs)
    buckets[cluster_key_of(*doc, options_.bucket_width_ms)].push_back(doc.get());

  // Each try starts from empty sums, so what a failed try has added is not counted twice.
  Built built;
  for (const auto& [cluster_key, docs] : buckets) {
    // A bucket too large for one segment gives several with the same cluster key. Each round takes
    // at least one document, so the loop ends.
    for (std::span<const TailDoc* const> rest = docs; !rest.empty();) {
      const auto next = rest.first(count_for_segment(rest, options_.segment_capacity));
      rest = rest.subspan(next.size());
      const index::IndexSegment segment = index::SegmentBuilder::build(next, span.analyzer_version);
      add_to_sums(built.sums, index::segment_stats(segment));
      KORVEL_TRY(stored,
                 segments_.materialize_segment(name, cluster_key, segment, vectors_of(next)));
      built.segments.push_back(std::move(stored));
    }
    KORVEL_TRY_VOID(views_.note_bucket_seals(name, {&cluster_key, 1}));
  }
  return built;
}

Seals::Outcome<std::optional<Seals::Watermark>> Seals::publish(const std::string& name,
                                                               const Span& span,
                                                               const Built& built) {
  KORVEL_TRY(gate, views_.write_gate(name));
  KORVEL_TRY(view, writable_view(gate));
  // The segments hold exactly the span's documents. If these no longer lead the tail, cutting off
  // the same number would remove others, so nothing is published.
  if (!is_front_of(view->tail, span.docs)) return std::nullopt;
  // Since they were chosen, their tenure may have ended, and others may have come that must go too.
  if (choose_count(*view, span.docs.size()) != span.docs.size()) return std::nullopt;

  std::vector<SealedSegment> sealed(view->sealed().begin(), view->sealed().end());
  for (const NewSegment& segment : built.segments) sealed.push_back(segment.sealed);
  // The new segments are checked too: a seal of documents past their time may add none, and still
  // takes them off the tail.
  drop_expired(sealed, view->ttl_ms);
  // Taken from the old view, whose tail still has the span. It reaches from the old next_position
  // to the span's end, where the new view's next_position then stands.
  const Watermark watermark{view->epoch, view->commit_mode, view->next_position,
                            view->tail.seq_end(span.docs.size())};
  NamespaceView next = *view;
  next.set_sealed(std::move(sealed));
  next.tail = view->tail.without_first(span.docs.size());
  next.next_position = watermark.next_position;

  // The flush precedes publishing, so if it fails, the old view and its whole tail stay in place.
  if (cas_ != nullptr) KORVEL_TRY_VOID(cas_->flush_namespace(name, view->epoch));
  KORVEL_TRY_VOID(publisher_.publish(gate, std::move(next), built.sums));
  return watermark;
}

void Seals::drop_expired(std::vector<SealedSegment>& sealed, uint64_t ttl_ms) const {
  const uint64_t now_ms = clock_.wall_ms();
  // A ttl_ms of 0 means that nothing expires. The second test keeps the unsigned subtraction below
  // from wrapping to a huge cutoff, by which any segment could seem to have ended.
  if (ttl_ms == 0 || ttl_ms > now_ms) return;
  std::erase_if(sealed, [&](const SealedSegment& segment) {
    // At 12000 ms with a TTL of 5000, the cutoff is 7000, and it is the end of a segment's bucket
    // that counts, not its start.
    return ends_by(segment, options_.bucket_width_ms, now_ms - ttl_ms);
  });
}

// The seal is already published here. An error skips the remaining steps and is reported as the
// seal's failure, but does not take the new view back.
Status Seals::clean_up(const std::string& name, Watermark watermark) {
  KORVEL_TRY_VOID(journal_.prune(name, {.seq_min = watermark.first_position,
                                        .seq_end = watermark.next_position,
                                        .epoch_max = watermark.epoch}));
  // The count runs over all namespaces, so the 16th, 32nd and 48th seals to get here try a
  // compaction. Its failure is only logged, and the steps below still run.
  if (++seals_completed_ % SEALS_PER_COMPACTION == 0) {
    if (const Status compacted = journal_.compact_if_mostly_dead(); !compacted) {
      base::log_event(base::LogLevel::Warn, "server",
                      "journal compaction failed; retried next cadence",
                      {{"error", compacted.error().message()}});
    }
  }
  if (cas_ != nullptr)
    KORVEL_TRY_VOID(cas_->truncate_wal(name, watermark.epoch, watermark.next_position));
  dedup_.trim_dedup(name);
  return reconciler_.doubts().prune_journal(name, watermark.commit_mode, watermark.next_position,
                                            watermark.epoch);
}

std::optional<double> Seals::seal_rate() const {
  const std::lock_guard lock(rate_mutex_);
  return seal_rate_;
}

void Seals::record_seal_rate(size_t documents, std::chrono::duration<double> elapsed) {
  // A clock that has not advanced would make the division meaningless.
  if (elapsed.count() <= 0) return;
  const double sample = static_cast<double>(documents) / elapsed.count();
  const std::lock_guard lock(rate_mutex_);
  // The first sample stands alone. After that, a rate of 100 and a sample of 200 give 0.25 * 200 +
  // 0.75 * 100 = 125.
  seal_rate_ =
      seal_rate_ ? NEWEST_RATE_WEIGHT * sample + (1 - NEWEST_RATE_WEIGHT) * *seal_rate_ : sample;
}

}  // namespace korvel::server
