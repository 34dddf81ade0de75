/*
 * Handles the parts of lowering that need no unit. Names become structure kinds or capture ids,
 * literals become terms, and a list of streams becomes a single one. What the query got wrong
 * comes back as a LowerError that quotes the text at fault.
 */
#include "planner/lower.h"

#include <algorithm>
#include <utility>

#include "algebra/operators.h"
#include "base/assert.h"
#include "base/result.h"
#include "base/unicode.h"
#include "index/analyzer.h"

namespace korvel::planner {

namespace {

using index::StructureKind;

struct StructureName {
  std::string_view name;
  StructureKind kind;
};

// In the order in which messages list them.
constexpr StructureName STRUCTURE_NAMES[] = {
    {"s", StructureKind::Section},       {"sec", StructureKind::Section},
    {"section", StructureKind::Section}, {"div", StructureKind::Section},
    {"sent", StructureKind::Sentence},   {"sentence", StructureKind::Sentence},
    {"pat", StructureKind::Pattern},     {"pattern", StructureKind::Pattern},
};

}  // namespace

uint16_t CaptureTable::intern(std::string_view name) {
  const auto at = std::find(names_.begin(), names_.end(), name);
  // For a new name the search ends at names_.end(), whose distance from the beginning is the index
  // the name is about to get. It is taken before emplace_back, which may invalidate the iterator.
  const auto id = static_cast<uint16_t>(at - names_.begin());
  if (at == names_.end()) names_.emplace_back(name);
  return id;
}

std::expected<StructureKind, LowerError> lower::structure_kind(std::string_view name) {
  const std::string lowered = base::to_ascii_lower_case(name);
  std::string known;
  // The list for the message grows during the search, so it is complete exactly when no name has
  // matched.
  for (const StructureName& structure : STRUCTURE_NAMES) {
    if (lowered == structure.name) return structure.kind;
    if (!known.empty()) known += ", ";
    known += structure.name;
  }
  return std::unexpected(LowerError::UnknownStructure{std::string(name), std::move(known)});
}

std::expected<std::vector<std::string>, LowerError> lower::analyze_literal(
    uint32_t analyzer_version, std::string_view literal) {
  const index::TokenList tokens = index::analyze::analyze(analyzer_version, literal);
  if (tokens.empty()) {
    return std::unexpected(LowerError::EmptyLiteral{std::string(literal), analyzer_version});
  }
  std::vector<std::string> terms;
  terms.reserve(tokens.size());
  for (size_t i = 0; i < tokens.size(); ++i) terms.emplace_back(tokens.text(i));
  return terms;
}

std::expected<std::vector<std::string>, LowerError> lower::literal_terms(uint32_t analyzer_version,
                                                                         std::string_view literal) {
  // Returned before analysis, so a literal with a colon cannot fail as empty.
  if (literal.contains(':')) return std::vector{std::string(literal)};
  return analyze_literal(analyzer_version, literal);
}

std::expected<std::unique_ptr<algebra::WindowStream>, LowerError> lower::build_streams(
    algebra::StreamList streams) {
  KORVEL_ASSERT(!streams.empty(), "at least one node");
  // Each round replaces every group of up to OP_ARGS_MAX streams by one, until one is left. With
  // groups of 256, 257 streams become a union and a single stream, and a second round joins the
  // two.
  while (streams.size() > 1) {
    algebra::StreamList level;
    for (size_t begin = 0; begin < streams.size(); begin += dsl::OP_ARGS_MAX) {
      const size_t end = std::min(begin + dsl::OP_ARGS_MAX, streams.size());
      const auto first = std::make_move_iterator(streams.begin());
      algebra::StreamList group(first + static_cast<ptrdiff_t>(begin),
                                first + static_cast<ptrdiff_t>(end));
      // A last stream without partners moves up as it is, without a union around it.
      if (group.size() == 1) {
        level.push_back(std::move(group.front()));
        continue;
      }
      KORVEL_TRY(joined, algebra::ops::union_of(std::move(group)));
      level.push_back(std::move(joined));
    }
    streams = std::move(level);
  }
  // The explicit move is needed: front() gives a reference to an element, and a unique_ptr cannot
  // be copied from it.
  return std::move(streams.front());
}

}  // namespace korvel::planner
