// Turns ranked hits, which are an identity, a score and token positions, into what a client gets:
// the document's id and fields, and its passages with their text, headings and highlights.
//
// A hit can be any number of times larger than its document, because each passage has its own copy
// of the headings above it. So every part is charged to the request's budget before it is copied,
// and what is refused is not.
//
// Threads: functions without shared state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/request_budget.h"
#include "index/analyzer.h"
#include "index/score.h"
#include "server/common/server_error.h"
#include "server/query/query_outcome.h"
#include "server/view/query_unit.h"

namespace korvel::server::run {

// Cuts passages out of texts, and marks the query's terms in them.
//
// Threads: one at a time. Lifetime: the terms and the budget must outlive it.
class PassageRenderer {
 public:
  PassageRenderer(std::span<const std::string> terms, base::RequestBudget& budget);
  ~PassageRenderer() { budget_.refund(tokens_charged_); }
  PassageRenderer(const PassageRenderer&) = delete;
  PassageRenderer& operator=(const PassageRenderer&) = delete;

  // A passage for each section; one that holds no token of `text` gets no text. Fails only when the
  // budget is over.
  Result<std::vector<Passage>> render(std::string_view text, uint32_t analyzer_version,
                                      std::vector<index::ScoredSection> sections);

  base::RequestBudget& budget() const { return budget_; }

 private:
  Status tokenize(std::string_view text, uint32_t analyzer_version);
  Status cut(std::string_view text, Passage& passage) const;

  std::vector<std::string_view> terms_;  // ascending
  base::RequestBudget& budget_;
  index::TokenList tokens_;  // of the text at hand
  uint64_t tokens_charged_ = 0;
};

// Gives the sections that have none their headings. They stay without when the document's
// structures can't be read. Fails only when the budget is over.
Status fill_heading_paths(const QueryUnit& unit, uint32_t docno,
                          std::span<index::ScoredSection> sections, base::RequestBudget& budget);

// The hit is looked for first where it says it is, and then in all units. `texts` serves
// text-elided segments; nullptr on a node without a bucket.
Result<MaterializedHit> materialize_hit(std::span<const QueryUnit> units, index::ScoredHit hit,
                                        bool omit_fields, storage::TextSource* texts,
                                        PassageRenderer& renderer);

// All hits in their order, or an error.
Result<std::vector<MaterializedHit>> materialize_hits(std::span<const QueryUnit> units,
                                                      std::span<const std::string> terms,
                                                      std::vector<index::ScoredHit> hits,
                                                      bool omit_fields, storage::TextSource* texts,
                                                      base::RequestBudget& budget);

}  // namespace korvel::server::run
