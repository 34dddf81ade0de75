// Opened units by their digests. They must outlive it.
#pragma once

#include <map>

#include "server/view/query_unit.h"

namespace korvel::server {

class UnitIndex {
 public:
  explicit UnitIndex(const OpenUnits& opened) {
    for (const QueryUnit& unit : opened.units) units_.emplace(unit.digest(), &unit);
  }

  // nullptr for a unit that is not open.
  const QueryUnit* find(const coordinator::UnitDigest& digest) const {
    const auto unit = units_.find(digest);
    return unit == units_.end() ? nullptr : unit->second;
  }

 private:
  std::map<coordinator::UnitDigest, const QueryUnit*> units_;
};

}  // namespace korvel::server
