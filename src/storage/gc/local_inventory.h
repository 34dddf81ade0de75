// What the store holds, for local garbage collection. Taking it costs one key for each slot and
// generation in each lane, however large they are.
//
// Functions without state; any thread may call them.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "storage/database/quarantine.h"
#include "storage/database/storage_db.h"
#include "storage/gc/live_set.h"

namespace korvel::storage::gc {

struct LocalInventory {
  // A key that names no slot.
  struct Undecodable {
    std::string_view label;  // the lane, or the kind of metadata record
    std::string key;
  };

  std::set<LocalQuarantineCandidate> stored;  // every slot with a key or record, every generation
  std::vector<Undecodable> undecodable;
};

Result<LocalInventory> take_inventory(const StorageDb& db);

// The slots that are not live, then the generations that are not live but lie in a live slot. Any
// other generation goes with its slot.
std::vector<LocalQuarantineCandidate> find_orphans(const LocalInventory& inventory,
                                                   const LiveSet& live);

}  // namespace korvel::storage::gc
