/*
 * Builds the text of a refusal. message() takes the row of LIMIT_WORDS at the limit's enum value,
 * joins its name with the observed value and the bound, and ends with one of two hints, chosen by
 * is_setting.
 */
#include "base/limits.h"

namespace korvel::base {

namespace {

struct LimitWords {
  const char* name;
  // Printed as it stands, so it has to match the spelling of the setting or constant.
  const char* governed_by;
  bool is_setting;
};

// In the order of LimitKind.
constexpr LimitWords LIMIT_WORDS[] = {
    {"document size", "limits.max_document_bytes", true},
    {"query AST depth", "MAX_AST_DEPTH", false},
    {"regex/wildcard expansion", "limits.max_regex_expansion", true},
    {"operator cardinality", "limits.max_operator_cardinality", true},
    {"vector dimensions", "MAX_VECTOR_DIMENSIONS", false},
    {"query captures", "limits.max_query_captures", true},
    {"structure instances per document", "MAX_STRUCTURE_INSTANCES_PER_DOC", false},
    {"top-k", "limits.max_top_k", true},
    {"write batch documents", "limits.max_batch_documents", true},
    {"write batch bytes", "limits.max_batch_bytes", true},
    {"response size", "limits.max_response_bytes", true},
    {"per-tenant concurrency", "limits.max_tenant_concurrency", true},
};

}  // namespace

std::string LimitExceeded::message() const {
  // The enum value is the index: a new LimitKind needs its row at the same position, or messages
  // name the wrong limit.
  const LimitWords& words = LIMIT_WORDS[static_cast<size_t>(limit)];
  std::string out = words.name;
  out += " exceeded: " + std::to_string(observed) + " > " + std::to_string(bound) + " ";
  if (words.is_setting) return out + "(raise the setting `" + words.governed_by + "`)";
  return out + "(fixed by the format constant `" + words.governed_by +
         "`; raising it requires a feature epoch)";
}

}  // namespace korvel::base
