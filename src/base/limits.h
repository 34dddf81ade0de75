// The named limits on what a request or a document may ask for, and the refusal that names the
// limit, what was seen and how to raise it. Parsers, planner and query run refuse with the same
// text, which reaches clients unchanged.
#pragma once

#include <cstdint>
#include <string>

namespace korvel::base {

enum class LimitKind : uint8_t {
  DocumentSize = 0,
  AstDepth = 1,
  RegexExpansion = 2,
  OperatorCardinality = 3,
  VectorDimensions = 4,
  QueryCaptures = 5,
  StructureInstances = 6,
  TopK = 7,
  BatchDocuments = 8,
  BatchBytes = 9,
  ResponseBytes = 10,
  TenantConcurrency = 11,
};

// Limits that belong to a stored or wire format and cannot be raised by a setting.
inline constexpr uint64_t MAX_AST_DEPTH = 64;

// The bounds that a node was set up with. The first five come from settings; the rest are fixed.
// Only `max_top_k` is read. Where others hold, they are constants of the module that refuses.
struct Limits {
  uint64_t max_document_bytes = 4 * 1024 * 1024;
  uint64_t max_regex_expansion = 1024;
  uint64_t max_operator_cardinality = 256;
  uint64_t max_query_captures = 64;
  uint64_t max_top_k = 10'000;
  uint64_t max_batch_documents = 1000;
  uint64_t max_batch_bytes = 32 * 1024 * 1024;
  uint64_t max_response_bytes = 32 * 1024 * 1024;
  uint64_t max_tenant_concurrency = 256;
};

// Made only when `observed` is greater than `bound`: a value equal to its bound passes.
struct LimitExceeded {
  LimitKind limit;
  uint64_t observed;
  uint64_t bound;

  // "top-k exceeded: 20000 > 10000 (raise the setting `limits.max_top_k`)"
  std::string message() const;

  bool operator==(const LimitExceeded&) const = default;
};

}  // namespace korvel::base
