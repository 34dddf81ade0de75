/*
 * Compiles a caller's raw bounds into a typed range and tests stored texts against it. The bounds
 * are parsed once, when the range is made; each test then brings the text and the bounds into one
 * comparable form, string views for Text and integer order keys for the other kinds. Both forms go
 * through the same comparison, which relies on the bounds being of the range's own kind.
 */
#include "schema/typed_range.h"

#include <utility>

#include "base/result.h"
#include "base/total_order.h"

namespace korvel::schema {
namespace {

// The counterpart of parse_order_key.
int64_t order_key(const TypedValue& bound) {
  struct KeyOf {
    int64_t operator()(const TypedValue::Int& v) const { return v.value; }
    int64_t operator()(const TypedValue::Double& v) const { return base::total_order_key(v.value); }
    int64_t operator()(const TypedValue::Bool& v) const { return v.value; }
    int64_t operator()(const TypedValue::Timestamp& v) const { return v.nanoseconds; }
    // Never bounds of such a range.
    int64_t operator()(const TypedValue::Str&) const { return 0; }
    int64_t operator()(const TypedValue::Unparsable&) const { return 0; }
  };
  return std::visit(KeyOf{}, bound.value);
}

std::string_view text_of(const TypedValue& bound) {
  // std::get throws for any other alternative, so only bounds of a Text range may come here.
  return std::get<TypedValue::Str>(bound.value).text;
}

// `key_of` gives a bound's value in the form that `key` has.
template <typename Key, typename KeyOf>
bool lies_within(const TypedRange& range, const Key& key, KeyOf key_of) {
  using enum TypedBound::Type;
  const TypedBound& lower = range.lower;
  const TypedBound& upper = range.upper;
  // A bound is read only when its type says there is one, so the value of an open side never
  // matters. For (10, 20] the key 10 fails the second test, while 20 passes the third.
  if (lower.type == Inclusive && key < key_of(lower.value)) return false;
  if (lower.type == Exclusive && key <= key_of(lower.value)) return false;
  if (upper.type == Inclusive && key > key_of(upper.value)) return false;
  if (upper.type == Exclusive && key >= key_of(upper.value)) return false;
  return true;
}

std::expected<TypedBound, SchemaError> parse_bound(const SchemaField& field,
                                                   const std::optional<RawBound>& bound) {
  // This holds for Text too: "*" can't serve as a literal bound there.
  if (!bound || bound->text == "*") return TypedBound{};
  TypedValue value = parse_value(field.kind, bound->text);
  if (std::holds_alternative<TypedValue::Unparsable>(value.value)) {
    return std::unexpected(
        SchemaError{SchemaError::BadBound{field.name, std::string(bound->text), field.kind}});
  }
  return TypedBound{bound->inclusive ? TypedBound::Type::Inclusive : TypedBound::Type::Exclusive,
                    std::move(value)};
}

}  // namespace

bool TypedRange::admits(std::string_view text) const {
  if (kind == FieldKind::Text) return lies_within(*this, text, text_of);
  const std::optional<int64_t> key = parse_order_key(kind, text);
  // Without a key the text is refused even when both sides are open.
  return key && lies_within(*this, *key, order_key);
}

std::expected<TypedRange, SchemaError> value::parse_range(const SchemaField& field,
                                                          const std::optional<RawBound>& lower,
                                                          const std::optional<RawBound>& upper) {
  // The lower bound goes first, so when both are bad the error names the lower one.
  KORVEL_TRY(lower_bound, parse_bound(field, lower));
  KORVEL_TRY(upper_bound, parse_bound(field, upper));
  return TypedRange{.lower = std::move(lower_bound),
                    .upper = std::move(upper_bound),
                    .field = field.name,
                    .repeated = field.repeated,
                    .kind = field.kind};
}

}  // namespace korvel::schema
