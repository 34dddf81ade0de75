// The operators of the position algebra, by the names that query digests, plans on the wire and
// messages share.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace korvel::dsl {

enum class OpKind : uint8_t {
  Intersect = 0,
  Union = 1,
  Diff = 2,
  Contains = 3,
  Succ = 4,
  Pred = 5,
  Between = 6,
  InRange = 7,
  Within = 8,
  Chain = 9,
  Sequence = 10,
  SequenceImm = 11,
  InRangeStruct = 12,
  WithinStruct = 13,
  ChainStruct = 14,
  SequenceStruct = 15,
};

inline constexpr uint8_t OP_KIND_COUNT = 16;

// The most arguments any operator takes.
inline constexpr uint64_t OP_ARGS_MAX = 256;

// The canonical name: "intersect", "sequence_imm", ...
std::string_view op_kind_name(OpKind kind);

// The kind with exactly this canonical name.
std::optional<OpKind> parse_op_kind(std::string_view name);

// The _struct kinds take a structure reference as argument 0 and match only between its boundaries.
constexpr bool is_struct_kind(OpKind kind) { return static_cast<uint8_t>(kind) >= 12; }

}  // namespace korvel::dsl
