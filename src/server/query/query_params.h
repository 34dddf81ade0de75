// A client's query as the node sees it, before anything is parsed or looked up.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/request_budget.h"
#include "coordinator/unit_query.h"
#include "index/impact.h"

namespace korvel::server {

// How many hits a query gets that names no number.
inline constexpr uint64_t DEFAULT_K = 10;

constexpr uint64_t effective_k(uint64_t k) { return k == 0 ? DEFAULT_K : k; }

// As the client wrote it. An empty bound leaves that side open.
struct RangeFilter {
  std::string field;
  std::string lower{};
  std::string upper{};
  bool lower_inclusive = false;
  bool upper_inclusive = false;
};

// The order of an ids-only stream.
enum class IdOrder : uint8_t { Unspecified = 0, DocnoAscending = 1, ScoreDescending = 2 };

struct QueryParams {
  std::string namespace_name{};
  std::vector<std::string> terms{};  // not analyzed yet; used only without `query`
  std::string query{};
  bool lucene = false;  // the dialect of `query`, else CQP
  uint64_t k = 0;       // 0: none was given
  bool pff = true;      // scores with proximity, else by plain BM25
  coordinator::SelectionKind selection = coordinator::SelectionKind::Any;
  std::vector<coordinator::FieldFilter> filters{};
  std::vector<RangeFilter> ranges{};
  std::vector<float> vector{};  // empty: no vector leg
  uint64_t nprobe = 0;          // 0: the node's setting
  int32_t fusion = 0;           // as on the wire; see fusion_mode_of()
  bool sparse = false;
  std::shared_ptr<const std::vector<index::SparseTerm>> sparse_terms{};  // from the sparse model
  uint64_t rerank_depth = 0;
  bool omit_fields = false;
  IdOrder id_order = IdOrder::Unspecified;
  bool explain = false;
  // Of the client's request; plans made from this one have it too.
  base::RequestBudget* budget = &base::RequestBudget::unlimited();
};

}  // namespace korvel::server
