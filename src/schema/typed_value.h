// Field values travel and are stored as text. Here the text gets its meaning: what it says under
// the kind that the schema declares, and whether two texts say the same.
//
// Stored documents are filtered by these rules on every node, so the rules are part of the data
// format: a text that parses must go on to parse to the same value.
#pragma once

#include <bit>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "schema/field_kind.h"

namespace korvel::schema {

struct TypedValue {
  struct Str {
    std::string text;
    friend bool operator==(const Str&, const Str&) = default;
  };
  struct Int {
    int64_t value;
    friend bool operator==(const Int&, const Int&) = default;
  };
  struct Double {
    double value;  // never NaN; -0 is not 0
    friend bool operator==(const Double& a, const Double& b) {
      return std::bit_cast<uint64_t>(a.value) == std::bit_cast<uint64_t>(b.value);
    }
  };
  struct Bool {
    bool value;
    friend bool operator==(const Bool&, const Bool&) = default;
  };
  struct Timestamp {
    int64_t nanoseconds;  // since 1970-01-01T00:00:00 UTC
    friend bool operator==(const Timestamp&, const Timestamp&) = default;
  };
  struct Unparsable {
    friend bool operator==(const Unparsable&, const Unparsable&) = default;
  };

  std::variant<Str, Int, Double, Bool, Timestamp, Unparsable> value;

  friend bool operator==(const TypedValue&, const TypedValue&) = default;
};

TypedValue parse_value(FieldKind kind, std::string_view text);

// Whether both texts say the same under `kind`. Texts that don't parse equal only themselves.
bool values_equal(FieldKind kind, std::string_view a, std::string_view b);

// For every kind but Text: the value as an integer, which orders and equals as the values do. None
// for a text that doesn't parse. Filters look at every document this way, without a TypedValue.
std::optional<int64_t> parse_order_key(FieldKind kind, std::string_view text);

}  // namespace korvel::schema
