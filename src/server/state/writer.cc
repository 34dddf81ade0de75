#include "server/state/writer.h"

#include <utility>

#include <fmt/core.h>

#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/state/writer_role.h"

namespace korvel::server {
namespace {

// Ends the tenure unless the write gets as far as its view. Otherwise the log might hold documents
// that the view does not, and the next write would give their identities out again.
class DoubtfulTenure {
 public:
  DoubtfulTenure(CasState* cas, const NamespaceView& view) : cas_(cas), view_(view) {}
  DoubtfulTenure(const DoubtfulTenure&) = delete;
  DoubtfulTenure& operator=(const DoubtfulTenure&) = delete;
  ~DoubtfulTenure() {
    if (cas_ != nullptr) cas_->end_tenure(view_.name, view_.epoch);
  }

  void settle() { cas_ = nullptr; }

 private:
  CasState* cas_;
  const NamespaceView& view_;
};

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

  if (request.flush && cas_ != nullptr && accepted.flush_epoch)
    KORVEL_TRY_VOID(cas_->flush_namespace(name, *accepted.flush_epoch));
  const bool seal_due = accepted.ack.seal_triggered && !accepted.ack.deduplicated;
  if (seal_due && (request.flush || !seals_.enqueue_seal(name))) KORVEL_TRY_VOID(seals_.seal(name));
  return std::move(accepted.ack);
}

Result<Writer::Accepted> Writer::accept(const WriteRequest& request, CheckedBatch batch) {
  KORVEL_TRY(gate, views_.write_gate(request.namespace_name));
  KORVEL_TRY(view, reconciler_.writable_view(gate));
  KORVEL_TRY_VOID(check_dimension(*view, batch.vector_dim));
  if (cas_ != nullptr) {
    KORVEL_TRY_VOID(cas_->flush_tuning(view->name));
    renewer_->keep(view->name);
  }

  std::optional<storage::DedupRecord> first;
  if (!request.mutation_id.empty()) {
    KORVEL_TRY_ASSIGN(first, dedup_.find(gate, request.mutation_id));
  }
  if (!first) {
    KORVEL_TRY(ack, append(gate, *view, std::move(batch), request.mutation_id));
    return Accepted{std::move(ack), view->epoch};
  }
  metrics_.writes_total.add();
  const bool of_this_tenure =
      !first->doc_versions.empty() && first->doc_versions.front().region_id == view->epoch;
  return Accepted{{.versions = std::move(first->doc_versions),
                   .count = first->documents_written,
                   .deduplicated = true,
                   .seal_triggered = first->sealed_segment,
                   .commit_mode = view->commit_mode},
                  of_this_tenure ? std::optional(view->epoch) : std::nullopt};
}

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
    doc.identity = ack.versions.emplace_back(view.epoch, next.next_seq++);
  }

  DoubtfulTenure tenure(cas_, view);
  KORVEL_TRY_VOID(make_durable(view, batch.docs));
  metrics_.writes_total.add();
  metrics_.documents_written_total.add(ack.count);
  next.tail = view.tail.followed_by(std::move(batch.docs));
  if (batch.vector_dim) next.vector_dim = batch.vector_dim;
  ack.seal_triggered = is_seal_due(next.tail, options_);
  if (!mutation_id.empty()) {
    KORVEL_TRY_VOID(dedup_.record(gate, {.mutation_id = mutation_id,
                                         .doc_versions = ack.versions,
                                         .first_log_position = ack.count == 0 ? 0 : view.next_seq,
                                         .documents_written = ack.count,
                                         .sealed_segment = ack.seal_triggered}));
  }
  KORVEL_TRY_VOID(views_.install_view(gate, std::move(next)));
  tenure.settle();
  return ack;
}

// Whichever of the two acknowledges the write comes first.
Status Writer::make_durable(const NamespaceView& view, std::span<const TailDoc> docs) {
  std::string record = encode_tail_record(view.name, docs);
  if (cas_ != nullptr && view.commit_mode == CommitMode::S3) {
    KORVEL_TRY_VOID(cas_->append_wal(view.name, view.epoch, view.commit_mode, record));
    return journal_.append(view.name, docs, record);
  }
  KORVEL_TRY_VOID(journal_.append(view.name, docs, record));
  if (cas_ == nullptr) return {};
  return cas_->append_wal(view.name, view.epoch, view.commit_mode, std::move(record));
}

}  // namespace korvel::server
