// A seal turns the oldest documents of a tail into segments, one for each time bucket or more where
// they would be too much for one, publishes them, and only then cuts these documents out of the
// journal and the bucket's log. It holds the write gate while it chooses them and while it
// publishes, but not while it builds.
//
// Threads: any.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "server/state/reconciler.h"
#include "server/state/seal_turns.h"
#include "server/state/sealer.h"
#include "server/state/segment_writer.h"

namespace korvel::server {

// Whether the tail has reached the length or the size at which it is sealed.
bool is_seal_due(const Tail& tail, const EngineOptions& options);

class Seals {
 public:
  Seals(const EngineOptions& options, const base::Clock& clock, storage::StorageDb& storage,
        CasState* cas, TailJournal& journal, ViewTable& views, Publisher& publisher,
        DedupTable& dedup, Reconciler& reconciler, SegmentWriter& segments);

  // Once, before any other call.
  Status start_sealer(uint64_t workers, uint64_t depth);

  // Also succeeds without sealing: when the tail is empty, when another seal of the namespace was
  // running and has ended in time, and when the tail was replaced under it.
  Status seal(const std::string& name);
  // Whether a worker will seal it. If that fails for good, the namespace is latched until a later
  // seal succeeds.
  bool enqueue_seal(const std::string& name) { return sealer_ && sealer_->enqueue_seal(name); }

  SealTurns& turns() { return turns_; }
  // Documents a second, a moving average; none before the first seal.
  std::optional<double> seal_rate() const;

 private:
  struct Failure {
    // Implicit, for KORVEL_TRY.
    Failure(ServerError error);  // NOLINT
    static std::unexpected<Failure> transient(ServerError error);

    ServerError error;
    bool lasting;  // a later seal would fail as well
  };
  template <typename T>
  using Outcome = std::expected<T, Failure>;

  // The documents being sealed.
  struct Span {
    std::vector<Tail::Doc> docs;
    uint32_t analyzer_version = 0;
  };
  struct Built {
    std::vector<NewSegment> segments;  // by ascending cluster key
    StatsSums sums;
  };
  // What the cleaning after a seal may remove.
  struct Watermark {
    uint64_t epoch;
    CommitMode commit_mode;
    uint64_t first_position;  // of what it has sealed
    uint64_t next_position;
  };

  // nullptr: another seal had the turn, and has ended.
  Result<SealTurns::Turn> take_turn(const std::string& name);
  void seal_in_background(const std::string& name);
  // `span` becomes what it seals.
  Outcome<void> seal_in_turn(const std::string& name, Span& span);
  Outcome<SharedView> writable_view(const WriteGate& gate);
  Outcome<Span> choose_span(const std::string& name);
  // How many documents to seal from the front of the tail: as many as wanted, or more that may not
  // stay behind them.
  size_t choose_count(const NamespaceView& view, size_t wanted) const;
  Outcome<Built> build_past_damage(const std::string& name, const Span& span);
  Result<Built> build(const std::string& name, const Span& span);
  // None when the span is no longer the front of the tail, or must not be cut off there any more.
  Outcome<std::optional<Watermark>> publish(const std::string& name, const Span& span,
                                            const Built& built);
  void drop_expired(std::vector<SealedSegment>& sealed, uint64_t ttl_ms) const;
  Status clean_up(const std::string& name, Watermark watermark);
  void record_seal_rate(size_t documents, std::chrono::duration<double> elapsed);

  const EngineOptions& options_;
  const base::Clock& clock_;
  storage::StorageDb& storage_;
  CasState* const cas_;
  TailJournal& journal_;
  ViewTable& views_;
  Publisher& publisher_;
  DedupTable& dedup_;
  Reconciler& reconciler_;
  SegmentWriter& segments_;

  SealTurns turns_;
  std::atomic<uint64_t> seals_completed_ = 0;
  mutable std::mutex rate_mutex_;
  std::optional<double> seal_rate_;
  std::unique_ptr<Sealer> sealer_;
};

}  // namespace korvel::server
