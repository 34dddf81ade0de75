// The write path: admits and checks a batch, numbers and stamps its documents, makes them durable
// as the namespace's commit mode asks, shows them in the tail, and sees to a seal when one is due.
//
// Threads: any. The writes of one namespace take turns at its gate; all that comes before it, and
// flushing and sealing after it, run side by side.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "index/hybrid_clock.h"
#include "server/state/lease_renewer.h"
#include "server/state/tail_ceiling.h"
#include "server/state/write_checks.h"
#include "server/state/write_request.h"

namespace korvel::server {

class Writer {
 public:
  // `cas` and `renewer` are nullptr without a bucket.
  Writer(const EngineOptions& options, const base::Clock& clock, ServerMetrics& metrics,
         CasState* cas, TailJournal& journal, ViewTable& views, DedupTable& dedup,
         Reconciler& reconciler, LeaseRenewer* renewer, Seals& seals);

  // NotWriter says that nothing was written. After any other failure the write may be stored, also
  // if only its flush or a seal on this thread has failed: repeated with its mutation id, on the
  // same node, it is there once.
  Result<WriteAck> write(WriteRequest request);

 private:
  struct Accepted {
    WriteAck ack;
    std::optional<uint64_t> epoch;  // of this node's tenure; none for a former writer's answer
  };

  Result<Accepted> accept(const WriteRequest& request, CheckedBatch batch);
  Result<Accepted> answer_as_former_writer(const WriteGate& gate, const WriteRequest& request,
                                           const ServerError& refusal);
  // What the request's mutation id was answered; none if that write is not stored.
  Result<std::optional<WriteAck>> first_answer(const WriteGate& gate, const NamespaceView& view,
                                               const WriteRequest& request);
  Status check_dimension(const NamespaceView& view, std::optional<uint32_t> batch_dim);
  Result<WriteAck> append(const WriteGate& gate, const NamespaceView& view, CheckedBatch batch,
                          const std::string& mutation_id);
  Status make_durable(const NamespaceView& view, std::span<const TailDoc> docs);
  Status flush_and_seal(const WriteRequest& request, const Accepted& accepted);
  // Until no document up to `last` is left in the tail.
  Status seal_through(const std::string& name, const index::DocVersionId& last);

  const EngineOptions& options_;
  const base::Clock& clock_;
  ServerMetrics& metrics_;
  CasState* const cas_;
  TailJournal& journal_;
  ViewTable& views_;
  DedupTable& dedup_;
  Reconciler& reconciler_;
  LeaseRenewer* const renewer_;
  Seals& seals_;

  TailCeiling ceiling_;
  index::Hlc hlc_;
};

}  // namespace korvel::server
