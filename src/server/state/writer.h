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

  // A failure of the flush or of a seal on this thread is the write's, although it is stored.
  Result<WriteAck> write(WriteRequest request);

 private:
  struct Accepted {
    WriteAck ack;
    // That of the documents, if this node's present tenure has them to flush.
    std::optional<uint64_t> flush_epoch;
  };

  Result<Accepted> accept(const WriteRequest& request, CheckedBatch batch);
  Status check_dimension(const NamespaceView& view, std::optional<uint32_t> batch_dim);
  Result<WriteAck> append(const WriteGate& gate, const NamespaceView& view, CheckedBatch batch,
                          const std::string& mutation_id);
  Status make_durable(const NamespaceView& view, std::span<const TailDoc> docs);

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
