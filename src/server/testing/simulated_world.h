// What the nodes of one simulation share: the dice, the time, the bucket and the clients' record.
//
// Threads: the scheduler's actors.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "server/state/engine.h"
#include "server/testing/client_record.h"
#include "server/testing/faulty_store.h"

namespace korvel::server {

// As the record names them.
std::string schema_item(const schema::Schema& schema);
std::string retention_item(uint64_t ttl_ms);

struct World {
  // A namespace is branched to later ones only.
  static constexpr std::array NAMESPACES{"main", "fork", "twig"};

  explicit World(uint64_t seed);

  // Exports the namespace and has the record check it, unless that fails. The node must have learnt
  // of all that was done before `begun`.
  Status read(Engine& engine, const std::string& name, Moment begun);

  Dice dice;
  Scheduler scheduler;
  ClientRecord record;
  const std::shared_ptr<objstore::ObjectStore> bucket;
  const FaultRates rates;
  size_t busiest = 0;  // most calls go to this namespace, so that the nodes contend for it
  uint64_t items_made = 0;
};

}  // namespace korvel::server
