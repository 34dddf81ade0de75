// Why a query text was refused, and where. Both query languages report every refusal this way;
// users see the rendered form.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "dsl/query_node.h"

namespace korvel::dsl {

// Byte offsets into the query text, on character boundaries. An empty span marks a point.
struct Span {
  uint64_t start = 0;
  uint64_t end = 0;

  bool operator==(const Span&) const = default;
};

struct ParseError {
  enum class Kind : uint8_t {
    Empty,
    UnexpectedChar,
    Expected,
    UnexpectedEof,
    Unclosed,
    InvalidRegex,
    InvalidQuantifier,
    QuantifierNotExpressible,
    Unsupported,
    TooDeep,
    Arity,
    TrailingInput,
  };

  Kind kind;
  std::string text;
  Span span;

  static ParseError empty();
  static ParseError unexpected_char(char32_t ch, Span span);
  static ParseError expected(std::string_view expected, std::string_view found, Span span);
  static ParseError unexpected_eof(std::string_view expected, Span span);
  static ParseError unclosed(std::string_view what, Span span);
  static ParseError invalid_regex(std::string_view why, Span span);
  static ParseError invalid_quantifier(std::string_view why, Span span);
  static ParseError quantifier_not_expressible(std::string_view reason, uint32_t min, uint32_t max,
                                               Span span);
  // An empty hint is left out.
  static ParseError unsupported(std::string_view what, std::string_view hint, Span span);
  static ParseError too_deep(uint64_t limit, Span span);
  static ParseError arity(const ArityError& error, Span span);
  static ParseError trailing_input(Span span);

  const std::string& message() const { return text; }

  // Three lines without a final line break: the message, the line of the query that the span starts
  // on, and carets under the span. `query` is the text that was parsed.
  std::string render(std::string_view query) const;
};

// A character, or the end of the text, as "found ..." shows it.
std::string describe_found(std::optional<char32_t> character);

}  // namespace korvel::dsl
