/*
 * Splits a query into tokens without storing them. lex() scans the whole text once and drops what
 * it reads, so a malformed token anywhere is reported before any grammar error. The cursor it
 * returns scans again, one token per advance(), resuming where the last one ended. Token texts are
 * views into the query, and strings keep their escapes until string_value() is called.
 */
#include "dsl/cqp_lexer.h"

#include <charconv>
#include <optional>

#include <fmt/format.h>

#include "base/assert.h"
#include "base/result.h"
#include "base/text.h"
#include "base/unicode.h"
#include "dsl/text_cursor.h"

namespace korvel::dsl::cqp {

namespace {

using enum CqpTokenKind;

// In the order of the first 14 values of CqpTokenKind, because the index is converted to the kind
// and back: "<" is at 6, and Lt is 6. A new entry has to go into both at the same place.
constexpr std::string_view PUNCTUATION[] = {"[", "]", "{", "}",  "(", ")", "<",
                                            ">", "&", "=", "!=", ":", ",", "|"};

class Scanner : public TextCursor {
 public:
  using TextCursor::TextCursor;

  // The next token, or none at the end of the text.
  std::expected<std::optional<CqpToken>, ParseError> next() {
    skip_while(base::is_white_space);
    // Set after the white space, so that spans begin at the token itself.
    start_ = position_;
    const auto first = peek();
    if (!first) return std::nullopt;
    // The scan functions below rely on the first character being consumed already.
    step();
    switch (*first) {
      case '!':
        return scan_not_equal();
      case '"':
        return scan_string();
      case '%':
        return scan_flag();
      default:
        break;
    }
    for (size_t kind = 0; kind < std::size(PUNCTUATION); ++kind) {
      // Compares a single byte, so "!=" never matches here; scan_not_equal() makes that token. The
      // first byte of a longer UTF-8 character equals no ASCII sign.
      if (PUNCTUATION[kind] == text_.substr(start_, 1)) return token(CqpTokenKind(kind));
    }
    if (base::is_ascii_digit(*first)) return scan_number();
    // Digits, '-' and '.' can continue a name but not start it, and a character such as '²' is
    // accepted only after the first.
    if (base::is_alphabetic(*first) || *first == '_') {
      skip_while(
          [](char32_t c) { return base::is_alphanumeric(c) || c == '_' || c == '-' || c == '.'; });
      return token(Ident, token_text());
    }
    return std::unexpected(ParseError::unexpected_char(*first, span()));
  }

 private:
  using Result = std::expected<std::optional<CqpToken>, ParseError>;

  Result scan_not_equal() {
    if (peek() == U'=') {
      step();
      return token(NotEq);
    }
    return std::unexpected(ParseError::expected("'=' after '!'", describe_found(peek()), span()));
  }

  Result scan_string() {
    size_t at = position_;
    while (true) {
      // Searching by bytes is sound in UTF-8, where neither sign occurs inside a longer character.
      at = text_.find_first_of("\"\\", at);
      if (at == std::string_view::npos) break;
      if (text_[at] == '"') {
        const std::string_view content = text_.substr(position_, at - position_);
        position_ = at + 1;
        return token(Str, content);
      }
      // Steps over the backslash and the byte after it, so an escaped quote does not end the
      // string. This may pass the end of the text, and the next search then finds nothing.
      at += 2;
    }
    return std::unexpected(ParseError::unclosed("string", {start_, text_.size()}));
  }

  Result scan_flag() {
    const size_t letters = position_;
    skip_while(base::is_ascii_letter);
    if (position_ == letters) {
      return std::unexpected(ParseError::expected("a flag letter after '%' (e.g. %c)",
                                                  describe_found(peek()), span()));
    }
    // Takes all letters as one flag, so %cd is the flag "cd" and not two flags; which flags exist
    // is for the parser to decide.
    return token(Flag, token_text().substr(1));
  }

  Result scan_number() {
    skip_while(base::is_ascii_digit);
    CqpToken number = token(Number);
    const std::string_view digits = token_text();
    const auto [end, fault] =
        std::from_chars(digits.data(), digits.data() + digits.size(), number.number);
    // Overflow is the only possible fault, as the text is all digits: 4294967295 passes and
    // 4294967296 is refused.
    if (fault != std::errc()) {
      return std::unexpected(ParseError::invalid_quantifier(
          fmt::format("'{}' does not fit in a 32-bit count", digits), span()));
    }
    return number;
  }

  Span span() const { return {start_, position_}; }
  std::string_view token_text() const { return text_.substr(start_, position_ - start_); }
  CqpToken token(CqpTokenKind kind, std::string_view text = {}) const {
    return {kind, 0, text, span()};
  }

  size_t start_ = 0;  // of the current token
};

}  // namespace

std::string CqpToken::string_value() const {
  std::string value;
  value.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    // Every other escape belongs to the pattern that the text will be read as.
    const bool escape = text[i] == '\\' && i + 1 < text.size();
    // Skipping the backslash copies the escaped sign alone and keeps it from starting another
    // escape: a\"b\\c\.d becomes a"b\c\.d.
    if (escape && (text[i + 1] == '"' || text[i + 1] == '\\')) ++i;
    value += text[i];
  }
  return value;
}

std::string describe_token(const CqpToken& token) {
  switch (token.kind) {
    case Flag:
      return fmt::format("flag '%{}'", token.text);
    case Str:
      return "string " + base::quoted(token.string_value());
    case Ident:
      return fmt::format("identifier '{}'", token.text);
    case Number:
      return fmt::format("number {}", token.number);
    default:
      return fmt::format("'{}'", PUNCTUATION[static_cast<size_t>(token.kind)]);
  }
}

void TokenCursor::advance() {
  Scanner scanner(query_, position_);
  const auto next = scanner.next();
  // Holds because lex() has scanned the same text from the start through the same token
  // boundaries.
  KORVEL_ASSERT(next.has_value(), "the text was lexed before");
  position_ = scanner.position();
  at_end_ = !next->has_value();
  if (!at_end_) token_ = **next;
}

std::expected<TokenCursor, ParseError> lex(std::string_view query) {
  Scanner scanner(query, 0);
  while (true) {
    // An error returns here; otherwise the scan runs to the end before a cursor is made.
    KORVEL_TRY(token, scanner.next());
    if (!token) return TokenCursor(query);
  }
}

}  // namespace korvel::dsl::cqp
