/*
 * Translates operator kinds to canonical names and back through one table.
 */
#include "dsl/op_kind.h"

#include <array>

namespace korvel::dsl {

namespace {

// Must keep the order of the enum, whose values are the indexes: SequenceImm is 11, and so is the
// index of "sequence_imm".
constexpr std::array<std::string_view, OP_KIND_COUNT> NAMES = {
    "intersect",      "union",         "diff",         "contains",
    "succ",           "pred",          "between",      "inrange",
    "within",         "chain",         "sequence",     "sequence_imm",
    "inrange_struct", "within_struct", "chain_struct", "sequence_struct",
};

}  // namespace

std::string_view op_kind_name(OpKind kind) { return NAMES[static_cast<uint8_t>(kind)]; }

// Compares exactly, case included; an unknown name gives nullopt.
std::optional<OpKind> parse_op_kind(std::string_view name) {
  for (uint8_t kind = 0; kind < OP_KIND_COUNT; ++kind) {
    if (NAMES[kind] == name) return static_cast<OpKind>(kind);
  }
  return std::nullopt;
}

}  // namespace korvel::dsl
