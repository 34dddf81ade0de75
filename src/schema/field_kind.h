// What the values of a schema's field are, and hence how they compare.
#pragma once

#include <cstdint>
#include <string_view>

namespace korvel::schema {

enum class FieldKind : uint8_t { Text = 0, Integer = 1, Float = 2, Bool = 3, Timestamp = 4 };

// The name users know the kind by: "string", "int64", "double", "bool" or "timestamp".
constexpr std::string_view display_name(FieldKind kind) {
  switch (kind) {
    case FieldKind::Text:
      return "string";
    case FieldKind::Integer:
      return "int64";
    case FieldKind::Float:
      return "double";
    case FieldKind::Bool:
      return "bool";
    case FieldKind::Timestamp:
      return "timestamp";
  }
  return {};
}

}  // namespace korvel::schema
