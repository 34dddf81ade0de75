/*
 * Carries a write from its checks to a stored batch in a new view. What needs no gate is checked
 * first; accept() then holds the gate from its look at the current view until append() has
 * installed the next one, so numbering, storing and showing a batch are one turn. A known mutation
 * id leaves that path with its first answer. Flushing and sealing follow once the gate is free,
 * and their failures are reworded like those of append().
 */
#include "server/state/writer.h"

#include <utility>

#include <fmt/core.h>

#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/state/writer_role.h"

namespace korvel::server {
namespace {

// Ends the tenure unless the write gets as far as its view, and remembers that it may be stored.
// Otherwise the log might hold documents that the view does not, and the next write would give
// their identities out again.
class UnfinishedWrite {
 public:
  // `cas` is nullptr without a bucket.
  UnfinishedWrite(CasState* cas, WriteDoubts& doubts, const WriteGate& gate, uint64_t epoch,
                  const OpenWrite& write)
      : cas_(cas), doubts_(doubts), gate_(gate), epoch_(epoch), write_(write) {}
  // A copy left unfinished would end the tenure of a write that has succeeded.
  UnfinishedWrite(const UnfinishedWrite&) = delete;
  UnfinishedWrite& operator=(const UnfinishedWrite&) = delete;
  ~UnfinishedWrite() {
    if (cas_ == nullptr) return;
    cas_->end_tenure(gate_.name(), epoch_);
    doubts_.note(gate_, write_);
  }

  void finish() { cas_ = nullptr; }

 private:
  CasState* cas_;
  WriteDoubts& doubts_;
  const WriteGate& gate_;
  const uint64_t epoch_;
  const OpenWrite& write_;
};

// The failure of a write that may be stored. NotWriter would say that it is not, and send the
// client to another node to write it again.
std::unexpected<ServerError> may_be_stored(ServerError error) {
  if (const auto* refusal = error.as<ServerError::NotWriter>())
    error = ServerError::RootRaced{refusal->namespace_name};
  return std::unexpected(std::move(error));
}

}  // namespace

Writer::Writer(const EngineOptions& options, const base::Clock& clock, ServerMetrics& metrics,
               CasState* cas, TailJournal& journal, ViewTable& views, DedupTable& dedup,
               Reconciler& reconciler, LeaseRenewer* renewer, Seals& seals)
    : options_(options),
      clock_(clock),
      metrics_(metrics),
      cas_(cas),
      journal_(journal),
      views_(views),
      dedup_(dedup),
      reconciler_(reconciler),
      renewer_(renewer),
      seals_(seals),
      ceiling_(options, metrics, views, seals) {}

Result<WriteAck> Writer::write(WriteRequest request) {
  const std::string& name = request.namespace_name;
  KORVEL_TRY_VOID(views_.check_seal_latch(name));
  // A full tail starts a seal, which takes the lease.
  if (is_writer_node(options_)) KORVEL_TRY_VOID(ceiling_.admit(name));
  KORVEL_TRY(batch, check_batch(std::move(request.documents)));
  KORVEL_TRY_VOID(check_writer_role(options_, cas_, name));
  KORVEL_TRY(accepted, accept(request, std::move(batch)));

  if (const Status done = flush_and_seal(request, accepted); !done)
    return may_be_stored(done.error());
  return std::move(accepted.ack);
}

Result<Writer::Accepted> Writer::accept(const WriteRequest& request, CheckedBatch batch) {
  // Held until return, so two requests with one mutation id can't both find it unknown and append.
  KORVEL_TRY(gate, views_.write_gate(request.namespace_name));
  // Keeps the view alive while the reference below is in use, also after append() has installed
  // its successor.
  const Result<SharedView> writable = reconciler_.writable_view(gate);
  if (!writable) return answer_as_former_writer(gate, request, writable.error());
  const NamespaceView& view = **writable;
  KORVEL_TRY_VOID(check_dimension(view, batch.vector_dim));
  if (cas_ != nullptr) {
    KORVEL_TRY_VOID(cas_->flush_tuning(view.name));
    renewer_->keep(view.name);
  }

  KORVEL_TRY(first, first_answer(gate, view, request));
  if (first) return Accepted{std::move(*first), view.epoch};
  Result<WriteAck> ack = append(gate, view, std::move(batch), request.mutation_id);
  if (!ack) return may_be_stored(ack.error());
  return Accepted{std::move(*ack), view.epoch};
}

// Another node's lease is a reason to refuse what is new, but a write that this node has stored
// must not be written again there.
Result<Writer::Accepted> Writer::answer_as_former_writer(const WriteGate& gate,
                                                         const WriteRequest& request,
                                                         const ServerError& refusal) {
  if (!refusal.is<ServerError::NotWriter>() || request.mutation_id.empty())
    return std::unexpected(refusal);
  KORVEL_TRY(known, dedup_.find(gate, request.mutation_id));
  // With the id neither recorded nor in doubt there is nothing to look up, and the refusal stands
  // without reconciling.
  if (!known && !reconciler_.doubts().concerns(gate, request.mutation_id))
    return std::unexpected(refusal);
  KORVEL_TRY(view, reconciler_.reconcile(gate, std::nullopt));
  if (!view) return namespace_not_found(gate.name());
  // The id is known or in doubt here, so a plain NotWriter could deny a write that is stored.
  if (!view->written_elsewhere) return std::unexpected(ServerError::RootRaced{view->name});
  KORVEL_TRY(first, first_answer(gate, *view, request));
  // Without an epoch flush_and_seal() skips the flush, and as a repeat it starts no seal either.
  if (first) return Accepted{std::move(*first), std::nullopt};
  return std::unexpected(refusal);
}

Result<std::optional<WriteAck>> Writer::first_answer(const WriteGate& gate,
                                                     const NamespaceView& view,
                                                     const WriteRequest& request) {
  if (request.mutation_id.empty()) return std::nullopt;
  KORVEL_TRY(first, reconciler_.doubts().stored_write(gate, view, request.mutation_id));
  if (!first) return std::nullopt;
  // A repeat raises writes_total but not documents_written_total. Versions, count and the seal
  // flag come from the record, the commit mode from the present view.
  metrics_.writes_total.add();
  return WriteAck{.versions = std::move(first->doc_versions),
                  .count = first->documents_written,
                  .deduplicated = true,
                  .seal_triggered = first->sealed_segment,
                  .commit_mode = view.commit_mode};
}

Status Writer::flush_and_seal(const WriteRequest& request, const Accepted& accepted) {
  const std::string& name = request.namespace_name;
  const WriteAck& ack = accepted.ack;
  if (request.flush && cas_ != nullptr && accepted.epoch) {
    // What an earlier tenure has left in the journal only, no flush uploads.
    if (ack.commit_mode == CommitMode::Memory && !ack.versions.empty() &&
        ack.versions.back().region_id != *accepted.epoch) {
      // Only a repeated id gets here, as append() numbers with the current epoch. An answer ending
      // in {3, 8}, given again in tenure 5, seals until the tail starts after {3, 8}.
      KORVEL_TRY_VOID(seal_through(name, ack.versions.back()));
    }
    KORVEL_TRY_VOID(cas_->flush_namespace(name, *accepted.epoch));
  }
  // A repeat still reports the first answer's seal but starts no other. A new seal is queued, or
  // done right here if the request asks for a flush or the queue doesn't take it.
  const bool seal_due = ack.seal_triggered && !ack.deduplicated;
  if (seal_due && (request.flush || !seals_.enqueue_seal(name))) return seals_.seal(name);
  return {};
}

// Works without the gate, so each round looks up the view again. Comparing the front of the tail
// suffices because documents are added in the order of their identities.
Status Writer::seal_through(const std::string& name, const index::DocVersionId& last) {
  while (true) {
    KORVEL_TRY(view, views_.find(name));
    if (!view || view->tail.empty() || view->tail.docs().front()->identity > last) return {};
    KORVEL_TRY_VOID(seals_.seal(name));
  }
}

// Without vectors in the batch or an established dimension there is nothing to compare; append()
// then records the batch's dimension, if it has one.
Status Writer::check_dimension(const NamespaceView& view, std::optional<uint32_t> batch_dim) {
  if (!batch_dim) return {};
  KORVEL_TRY(established, reconciler_.established_vector_dim(view));
  if (!established || established == batch_dim) return {};
  return invalid_request(
      fmt::format("vector dimension {} does not match the namespace's established {}", *batch_dim,
                  *established));
}

Result<WriteAck> Writer::append(const WriteGate& gate, const NamespaceView& view,
                                CheckedBatch batch, const std::string& mutation_id) {
  NamespaceView next = view;
  WriteAck ack{.versions = {},
               .count = static_cast<uint32_t>(batch.docs.size()),
               .commit_mode = view.commit_mode};
  ack.versions.reserve(ack.count);
  const uint64_t now_ms = clock_.wall_ms();
  for (TailDoc& doc : batch.docs) {
    doc.hlc = hlc_.tick(now_ms);
    // With epoch 1 and next_seq 1, two documents become {1, 1} and {1, 2}, and next_seq ends at 3.
    doc.identity = ack.versions.emplace_back(view.epoch, next.next_seq++);
  }

  // Filled before the documents are moved into the tail. The start is view.next_seq, as the copy
  // has already counted on; an empty batch has no last document to take a time from, hence the
  // zeros.
  OpenWrite open{.record = {.mutation_id = mutation_id,
                            .first_log_position = ack.count == 0 ? 0 : view.next_seq,
                            .documents_written = ack.count},
                 .wall_ms = ack.count == 0 ? 0 : batch.docs.back().hlc->wall_ms,
                 .older = view.segments};
  storage::DedupRecord& write = open.record;
  if (!mutation_id.empty()) write.doc_versions = ack.versions;
  // Declared after open, which its destructor still reads. From here on, with a bucket, each early
  // return leaves the write in doubt.
  UnfinishedWrite unfinished(cas_, reconciler_.doubts(), gate, view.epoch, open);
  KORVEL_TRY_VOID(make_durable(view, batch.docs));
  metrics_.writes_total.add();
  metrics_.documents_written_total.add(ack.count);
  next.tail = view.tail.followed_by(std::move(batch.docs));
  if (batch.vector_dim) next.vector_dim = batch.vector_dim;
  // Judged on the new tail and put into the record before that is stored, so a repeat can report
  // the same flag.
  ack.seal_triggered = write.sealed_segment = is_seal_due(next.tail, options_);
  if (!mutation_id.empty()) KORVEL_TRY_VOID(dedup_.record(gate, write));
  KORVEL_TRY_VOID(views_.install_view(gate, std::move(next)));
  unfinished.finish();
  return ack;
}

// Whichever of the two acknowledges the write comes first.
Status Writer::make_durable(const NamespaceView& view, std::span<const TailDoc> docs) {
  std::string record = encode_tail_record(view.name, docs);
  // With S3 the bucket's log goes first, and if it fails the journal is not touched. Otherwise the
  // journal goes first, and a failure there keeps the batch out of the log.
  if (cas_ != nullptr && view.commit_mode == CommitMode::S3) {
    KORVEL_TRY_VOID(cas_->append_wal(view.name, view.epoch, view.commit_mode, record));
    return journal_.append(view.name, docs, record);
  }
  KORVEL_TRY_VOID(journal_.append(view.name, docs, record));
  if (cas_ == nullptr) return {};
  return cas_->append_wal(view.name, view.epoch, view.commit_mode, std::move(record));
}

}  // namespace korvel::server
