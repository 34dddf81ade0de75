/*
 * Puts refusals into words and shows them against the query. The factories format the message at
 * once and store it with a kind and a span, but not the query text. So render has to be given the
 * same text that was parsed, or its line and carets point at the wrong place.
 */
#include "dsl/parse_error.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"

namespace korvel::dsl {

// The span is 0-0 even if the text holds white space, so the caret lands on the first byte.
ParseError ParseError::empty() { return {Kind::Empty, "empty query", {}}; }

ParseError ParseError::unexpected_char(char32_t ch, Span span) {
  return {Kind::UnexpectedChar, "unexpected character " + base::quoted_char(ch), span};
}

ParseError ParseError::expected(std::string_view expected, std::string_view found, Span span) {
  return {Kind::Expected, fmt::format("expected {}, found {}", expected, found), span};
}

ParseError ParseError::unexpected_eof(std::string_view expected, Span span) {
  return {Kind::UnexpectedEof, fmt::format("unexpected end of input: expected {}", expected), span};
}

ParseError ParseError::unclosed(std::string_view what, Span span) {
  return {Kind::Unclosed, fmt::format("unclosed {} opened here", what), span};
}

ParseError ParseError::invalid_regex(std::string_view why, Span span) {
  return {Kind::InvalidRegex, fmt::format("invalid regular expression: {}", why), span};
}

ParseError ParseError::invalid_quantifier(std::string_view why, Span span) {
  return {Kind::InvalidQuantifier, fmt::format("invalid quantifier: {}", why), span};
}

ParseError ParseError::quantifier_not_expressible(std::string_view reason, uint32_t min,
                                                  uint32_t max, Span span) {
  // Doubled braces print as single ones, so 2 and 5 come out as {2,5}.
  return {Kind::QuantifierNotExpressible,
          fmt::format("quantifier {{{},{}}} is not expressible: {}", min, max, reason), span};
}

ParseError ParseError::unsupported(std::string_view what, std::string_view hint, Span span) {
  std::string text = fmt::format("{} is not supported", what);
  if (!hint.empty()) text += fmt::format(" ({})", hint);
  return {Kind::Unsupported, std::move(text), span};
}

ParseError ParseError::too_deep(uint64_t limit, Span span) {
  return {Kind::TooDeep, fmt::format("query nests deeper than the limit of {}", limit), span};
}

ParseError ParseError::arity(const ArityError& error, Span span) {
  return {Kind::Arity, error.message(), span};
}

ParseError ParseError::trailing_input(Span span) {
  return {Kind::TrailingInput, "unexpected trailing input", span};
}

// For a span starting at byte 9 of "[]\n[]\n[] ? []", two line breaks come before it, so the line
// number is 3. That line starts at byte 6, which puts three spaces before the caret. The span must
// start within the text or at its end, since substr throws beyond that.
std::string ParseError::render(std::string_view query) const {
  const std::string_view before = query.substr(0, span.start);
  const auto line_number = 1 + std::ranges::count(before, '\n');
  const size_t line_start = before.rfind('\n') + 1;  // 0 on the first line
  // On the last line find returns npos; the length is then still more than what is left, and
  // substr cuts it to the end of the text.
  const std::string_view line = query.substr(line_start, query.find('\n', line_start) - line_start);

  std::string out = fmt::format("error: {}\n  {}\n  ", text, line);
  out.append(span.start - line_start, ' ');
  // An empty span still gets one caret, so a point stays visible.
  out.append(std::max<uint64_t>(span.end - span.start, 1), '^');
  out += fmt::format(" at byte {} (line {})", span.start, line_number);
  return out;
}

std::string describe_found(std::optional<char32_t> character) {
  return character ? base::quoted_char(*character) : "end of input";
}

}  // namespace korvel::dsl
