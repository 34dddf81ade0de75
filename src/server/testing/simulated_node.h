// One node of a simulation, with its clients and its background jobs. It does one thing at a time,
// as the dice say; only while it uploads a segment, and so holds no gate, another may come between.
//
// Threads: the scheduler's actors, one for each node.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/testing/temp_dir.h"
#include "server/testing/engine_fixture.h"
#include "server/testing/simulated_world.h"

namespace korvel::server {

class SimulatedNode {
 public:
  SimulatedNode(World& world, std::string address);

  // Starts the node if it is down, else makes one call or runs one pass of a job.
  void step();
  // Once the leases of the others have lapsed, and without further faults: the node must be able to
  // start, to write and seal every namespace, and to collect all garbage.
  void recover();

 private:
  class SkewedClock final : public base::Clock {
   public:
    SkewedClock(const base::Clock& right, std::chrono::milliseconds skew)
        : right_(right), skew_(skew) {}
    uint64_t wall_ms() const override { return right_.wall_ms() + skew_.count(); }
    std::chrono::nanoseconds monotonic() const override { return right_.monotonic(); }

   private:
    const base::Clock& right_;
    const std::chrono::milliseconds skew_;
  };

  void connect();
  Status start();
  void stop();
  void wipe();
  void act();

  // A client's documents. Each attempt to write them has others, so that an export tells which it
  // holds.
  struct Batch {
    std::string name;
    size_t size;
    std::string mutation_id;
    uint64_t number;  // as the record's calls have it
    Moment begun = 0;
    bool answered = false;
  };

  Status write(const std::string& name);
  Status repeat_write();
  Status send(Batch batch);
  // The documents that an earlier attempt has written; none if they can't be told.
  DocIds written_before(const Batch& batch, const WriteAck& ack);
  Status create(const std::string& name);
  Status branch();
  Status remove(const std::string& name);
  Status set_schema(const std::string& name);
  Status set_retention(const std::string& name);

  // Records the outcome of a call; a dead node answers nobody.
  template <typename T>
  Status conclude(Call& call, const Result<T>& answer);
  // Into the trace; and a complaint if neither a fault nor another node explains a failure.
  void report(std::string_view what, const Status& outcome);

  World& world_;
  Dice& dice_;
  ClientRecord& record_;
  const std::string address_;
  const SkewedClock clock_;
  EngineOptions options_;

  uint64_t wipes_ = 0;
  std::unique_ptr<base::TempDir> directory_;
  std::shared_ptr<FaultyStore> store_;
  std::unique_ptr<Engine> engine_;
  bool uploading_ = false;
  std::optional<Batch> repeatable_;  // the last to be sent, until it was answered twice
};

}  // namespace korvel::server
