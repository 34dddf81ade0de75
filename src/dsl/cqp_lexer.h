// The tokens of the CQP query language.
//
// A query may be tens of megabytes long, so its tokens are not stored: lex() checks the whole text
// and returns a cursor that reads them off the text again.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "dsl/parse_error.h"

namespace korvel::dsl::cqp {

enum class CqpTokenKind : uint8_t {
  LBracket,
  RBracket,
  LBrace,
  RBrace,
  LParen,
  RParen,
  Lt,
  Gt,
  Amp,
  Eq,
  NotEq,
  Colon,
  Comma,
  Pipe,
  Flag,
  Str,
  Ident,
  Number,
};

struct CqpToken {
  CqpTokenKind kind = CqpTokenKind::LBracket;
  uint32_t number = 0;    // the value of a Number
  std::string_view text;  // a Flag's letters, an Ident's name; a Str as written between its quotes
  Span span;

  // The text of a Str with its escapes resolved.
  std::string string_value() const;
};

// How "found ..." names a token.
std::string describe_token(const CqpToken& token);

// Walks the tokens of a text that lex() has accepted; the text must outlive it. Copies are cheap
// and move on their own, for looking ahead.
class TokenCursor {
 public:
  bool at_end() const { return at_end_; }
  const CqpToken& token() const { return token_; }  // not at the end
  bool at(CqpTokenKind kind) const { return !at_end_ && token_.kind == kind; }
  bool at_word(std::string_view name) const {
    return at(CqpTokenKind::Ident) && token_.text == name;
  }
  void advance();

 private:
  friend std::expected<TokenCursor, ParseError> lex(std::string_view query);
  explicit TokenCursor(std::string_view query) : query_(query) { advance(); }

  std::string_view query_;
  size_t position_ = 0;
  CqpToken token_;
  bool at_end_ = false;
};

// A cursor on the first token, or the first thing in the text that is none. `query` is valid UTF-8.
std::expected<TokenCursor, ParseError> lex(std::string_view query);

}  // namespace korvel::dsl::cqp
