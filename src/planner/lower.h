// The steps of lowering a query that depend on no unit: names, literals and unions of any size.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "algebra/document_join.h"
#include "index/structure_index.h"
#include "planner/lower_error.h"

namespace korvel::planner {

// The distinct capture names of a query; a name's id is its index.
class CaptureTable {
 public:
  // Adds the name when it is new. Queries have few names, so this scans them.
  uint16_t intern(std::string_view name);

  const std::vector<std::string>& names() const { return names_; }

 private:
  std::vector<std::string> names_;
};

namespace lower {

// The structure that a query names; ASCII case does not matter.
std::expected<index::StructureKind, LowerError> structure_kind(std::string_view name);

// The literal's terms in order, at least one: analyzed as documents of that version were.
std::expected<std::vector<std::string>, LowerError> analyze_literal(uint32_t analyzer_version,
                                                                    std::string_view literal);

// The same, but a literal with a colon is one term as it stands: such terms are indexed unanalyzed.
std::expected<std::vector<std::string>, LowerError> literal_terms(uint32_t analyzer_version,
                                                                  std::string_view literal);

// One stream for all of them, which are at least one: unions of unions where they are more than an
// operator takes.
std::expected<std::unique_ptr<algebra::WindowStream>, LowerError> build_streams(
    algebra::StreamList streams);

}  // namespace lower

}  // namespace korvel::planner
