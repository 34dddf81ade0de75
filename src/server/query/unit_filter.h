// Which documents of one unit pass a query's filters and ranges. One is made for each unit of a
// query, and all its legs obey it.
//
// Exact values are looked up in the segment's bitmaps. Typed values and ranges take reading a
// document, so nothing is looked at before somebody asks, and then only the documents asked about.
//
// Threads: one at a time. Lifetime: the unit and the plan must outlive it.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include <roaring/roaring.hh>

#include "coordinator/unit_query.h"
#include "server/common/server_error.h"
#include "server/view/query_unit.h"

namespace korvel::server {

// The docnos that pass.
class FilterSet {
 public:
  explicit FilterSet(Roaring docnos) : docnos_(std::move(docnos)) {}

  bool contains(uint32_t docno) const { return docnos_.contains(docno); }
  // The members from `first` to `last`, both included.
  uint64_t count_in(uint32_t first, uint32_t last) const;
  // The smallest member that is not below `docno`.
  std::optional<uint32_t> seek(uint32_t docno) const;
  uint64_t len() const { return docnos_.cardinality(); }
  bool empty() const { return docnos_.isEmpty(); }

  const Roaring& docnos() const { return docnos_; }

 private:
  Roaring docnos_;
};

class UnitFilter {
 public:
  UnitFilter(const QueryUnit& unit, const coordinator::UnitQuery& plan)
      : unit_(unit), plan_(plan) {}

  // False when the query has neither filters nor ranges.
  bool restricts() const { return !plan_.filters.empty() || !plan_.ranges.empty(); }

  // All documents that pass, computed once and kept; nullptr when nothing restricts them.
  Result<const FilterSet*> doc_ids();

  // Those of `docnos` that pass. Reads no other document: for the matches of a query text.
  Result<Roaring> admitted_of(Roaring docnos) const;

 private:
  const QueryUnit& unit_;
  const coordinator::UnitQuery& plan_;
  std::optional<FilterSet> whole_;
};

}  // namespace korvel::server
