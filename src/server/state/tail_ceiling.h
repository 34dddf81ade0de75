// Keeps a tail from growing faster than seals drain it, and from filling the memory: above half of
// its ceiling writes are slowed down, and at the ceiling they wait for a seal and are shed if none
// makes room. A write that finds less is taken whatever its size.
//
// Threads: any; it sleeps and waits on the caller's, in real time whatever the node's clock says.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "server/common/server_metrics.h"
#include "server/state/seals.h"

namespace korvel::server {

// In documents; 0 for none.
uint64_t tail_ceiling(const EngineOptions& options, std::optional<double> seal_rate);
// Grows from nothing at half the ceiling to 200 ms just below it.
std::chrono::milliseconds throttle_delay(uint64_t tail_docs, uint64_t ceiling);

class TailCeiling {
 public:
  TailCeiling(const EngineOptions& options, ServerMetrics& metrics, ViewTable& views, Seals& seals)
      : options_(options), metrics_(metrics), views_(views), seals_(seals) {}

  // Overloaded when the write is shed. The caller holds no gate.
  Status admit(const std::string& name);

 private:
  struct Load {
    uint64_t tail_docs = 0;
    uint64_t ceiling;
  };
  // `docs_max` is the ceiling of documents so short that memory doesn't matter.
  Result<Load> load_of(const std::string& name, uint64_t docs_max) const;
  Status shed(const std::string& name, Load load);
  // Returns whether that is news.
  bool set_shedding(const std::string& name, bool shedding);

  const EngineOptions& options_;
  ServerMetrics& metrics_;
  ViewTable& views_;
  Seals& seals_;

  std::mutex mutex_;
  std::set<std::string> shedding_;  // so that an episode is reported once, not once a write
};

}  // namespace korvel::server
