// Why a schema was refused, or why a value or a filter does not fit one. The messages reach clients
// unchanged.
#pragma once

#include <cstddef>
#include <string>
#include <variant>

#include "schema/field_kind.h"

namespace korvel::schema {

struct SchemaError {
  struct Compile {
    std::string text;
  };
  struct MessageCount {
    size_t found;
  };
  struct UnsupportedField {
    std::string field;
    std::string what;
  };
  struct TextOnNonString {
    std::string field;
    FieldKind kind;
  };
  struct ValueMismatch {
    std::string doc_id;
    std::string field;
    FieldKind expected;
    std::string value;
  };
  struct UnknownField {
    std::string field;
  };
  struct BadBound {
    std::string field;
    std::string bound;
    FieldKind expected;
  };

  using Cause = std::variant<Compile, MessageCount, UnsupportedField, TextOnNonString,
                             ValueMismatch, UnknownField, BadBound>;

  std::string message() const;

  Cause cause;
};

}  // namespace korvel::schema
