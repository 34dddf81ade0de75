// A range filter on a field, compiled once a query and tested against the stored text of every
// document that is left.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "schema/field_kind.h"
#include "schema/schema.h"
#include "schema/schema_error.h"
#include "schema/typed_value.h"

namespace korvel::schema {

struct TypedBound {
  enum class Type : uint8_t { Unbounded = 0, Inclusive = 1, Exclusive = 2 };

  Type type = Type::Unbounded;
  TypedValue value{};  // of the range's kind, unless unbounded

  friend bool operator==(const TypedBound&, const TypedBound&) = default;
};

// Made by value::parse_range.
struct TypedRange {
  TypedBound lower;
  TypedBound upper;
  std::string field;
  bool repeated = false;
  FieldKind kind = FieldKind::Text;

  // A text that doesn't parse under the kind lies in no range.
  bool admits(std::string_view text) const;

  friend bool operator==(const TypedRange&, const TypedRange&) = default;
};

// A bound as the caller wrote it.
struct RawBound {
  std::string_view text;
  bool inclusive = false;
};

namespace value {

// A missing bound and the text "*" leave that side open.
[[nodiscard]] std::expected<TypedRange, SchemaError> parse_range(
    const SchemaField& field, const std::optional<RawBound>& lower,
    const std::optional<RawBound>& upper);

}  // namespace value
}  // namespace korvel::schema
