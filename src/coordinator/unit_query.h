// The plan of a query: what every unit runs, whether a client asked this node or a peer sent it.
//
// Threads: constant once made; all units of a run read the same one.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/request_budget.h"
#include "dsl/query_node.h"
#include "dsl/term_regex.h"
#include "index/impact.h"
#include "index/score.h"
#include "schema/schema.h"
#include "schema/typed_range.h"

namespace korvel::coordinator {

// How the terms of a query without text must stand in a document.
enum class SelectionKind : uint8_t { Any = 0, Phrase = 1, SameSection = 2, SameSentence = 3 };

// How many positions the terms of SameSection and SameSentence may spread over.
inline constexpr uint32_t SELECTION_RANGE = 512;

struct Selection {
  SelectionKind kind = SelectionKind::Any;
  std::vector<std::string> terms{};  // none for Any
  uint32_t range = SELECTION_RANGE;
};

enum class ScoreMode : uint8_t { Bm25 = 0, Bm25Pff = 1 };

// A stored field must have this value.
struct FieldFilter {
  std::string field;
  std::string value;

  friend bool operator==(const FieldFilter&, const FieldFilter&) = default;
};

struct UnitQuery {
  std::vector<std::string> terms{};       // analyzed; scored in this order
  std::optional<Selection> selection{};   // of a query without text
  std::optional<dsl::QueryNode> query{};  // of a query with text
  // Those of `query`, compiled; nullptr in a plan from a peer.
  std::shared_ptr<dsl::QueryPatterns> patterns{};
  ScoreMode score_mode = ScoreMode::Bm25Pff;
  index::PffParams pff{};
  uint64_t k = 0;  // an outside number: never reserve by it

  std::vector<FieldFilter> filters{};
  std::vector<schema::TypedRange> ranges{};
  std::shared_ptr<const schema::Schema> schema{};  // nullptr: the namespace has none

  std::vector<float> vector{};  // empty: no vector leg
  uint64_t nprobe = 0;

  bool sparse = false;  // the sparse leg runs, in place of the text leg
  // nullptr: `terms`, each with the weight 1.
  std::shared_ptr<const std::vector<index::SparseTerm>> sparse_terms{};

  // Of the request that the plan runs for. A unit that finds it over may fail with any error.
  base::RequestBudget* budget = &base::RequestBudget::unlimited();

  bool has_text_leg() const { return !sparse && (query || !terms.empty()); }
  bool has_channel_leg() const { return sparse || !vector.empty(); }
};

}  // namespace korvel::coordinator
