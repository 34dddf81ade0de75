/*
 * Reads a query by recursive descent with one cursor, which goes back just when a supposed keyword
 * turns out to be part of a longer word. A list of clauses becomes a Bool node; a clause holds a
 * term, phrase, range or group, and a group is again a list. Nodes travel upwards together with
 * their measures, while outside_nodes_ tells the inner methods how large the query is already, so
 * an oversized list is measured but not built. The first error ends the parse.
 */
#include "dsl/lucene_parser.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/result.h"
#include "base/unicode.h"
#include "dsl/parsed_node.h"
#include "dsl/phrase.h"
#include "dsl/text_cursor.h"

namespace korvel::dsl::lucene {

namespace {

// Groups are read by recursion, so this bounds the use of the stack as well.
constexpr uint64_t MAX_GROUP_DEPTH = 64;
constexpr std::string_view DEFAULT_FIELD = "word";
constexpr std::string_view REGEX_HINT = R"(use the CQP grammar, e.g. [word="fo.*"])";

template <typename T>
using Parsed = std::expected<T, ParseError>;

// Slash, backslash and the wildcards are not among these characters; read_term() deals with them
// itself.
bool ends_term(char32_t c) {
  // The test against 0x80 comes before the cast to char, which would turn U+0122 into 0x22, a
  // quotation mark.
  return base::is_white_space(c) || (c < 0x80 && std::string_view("\"():[]^{}~").contains(char(c)));
}
// Plus and minus are prefixes in front of a term but ordinary characters inside it, so pre-war is
// one term.
bool starts_term(char32_t c) { return !ends_term(c) && c != '+' && c != '-'; }

struct Clause {
  ParsedNode node;
  Occur occur = Occur::Should;
  bool is_explicit = false;  // a prefix chose the occur
};

class LuceneParser : TextCursor {
 public:
  explicit LuceneParser(std::string_view text) : TextCursor(text) {}

  Parsed<QueryNode> parse();

 private:
  Parsed<ParsedNode> parse_clauses();
  Parsed<bool> parse_connective();
  Parsed<Clause> parse_clause();
  Parsed<ParsedNode> parse_primary();
  Parsed<ParsedNode> parse_group();
  Parsed<ParsedNode> parse_phrase(std::string_view field);
  Parsed<ParsedNode> parse_field_value(std::string_view field, size_t field_start);
  Parsed<ParsedNode> parse_range(std::string_view field);
  Parsed<std::string> read_bound(size_t opening);
  Parsed<std::string> read_term();
  Parsed<std::string_view> read_phrase_text();
  Parsed<void> check_suffix() const;
  ParsedNode token(std::string_view field, std::string text) const;

  // Comparing one byte is enough for ASCII: in UTF-8 such a byte does not occur inside a longer
  // character.
  bool at(char c) const { return !at_end() && text_[position_] == c; }
  bool take_if(std::string_view characters) {
    if (!text_.substr(position_).starts_with(characters)) return false;
    position_ += characters.size();
    return true;
  }
  bool take_keyword(std::string_view keyword);
  void skip_blanks() { skip_while(base::is_white_space); }

  Span here() const { return {position_, position_}; }
  Span to_end(size_t start) const { return {start, text_.size()}; }

  uint64_t depth_ = 0;          // groups open
  uint64_t outside_nodes_ = 0;  // in the clauses before, at every level around the current place
};

Parsed<QueryNode> LuceneParser::parse() {
  skip_blanks();
  if (at_end()) return std::unexpected(ParseError::empty());
  KORVEL_TRY(root, parse_clauses());
  skip_blanks();
  // parse_clauses() also stops at a parenthesis that no group has opened, as in `a) b`, and the
  // rest is refused here.
  if (!at_end()) return std::unexpected(ParseError::trailing_input(to_end(position_)));
  return finish_query(std::move(root), text_.size());
}

// Up to the end of the text or a closing parenthesis.
Parsed<ParsedNode> LuceneParser::parse_clauses() {
  // Inner lists change outside_nodes_ and put it back when they succeed, so this level can go on
  // counting from its own start.
  const uint64_t outside = outside_nodes_;
  ParsedNode list;
  std::vector<Clause> clauses;  // none once there are too many
  while (true) {
    skip_blanks();
    if (at_end() || at(')')) break;
    bool joined_by_and = false;
    // No connective is looked for before the first clause, so a leading AND is read as a term.
    if (list.args > 0) {
      KORVEL_TRY_ASSIGN(joined_by_and, parse_connective());
    }
    KORVEL_TRY(clause, parse_clause());

    list.measure_child(clause.node);
    outside_nodes_ = outside + list.nodes - 1;
    // From here on clauses are parsed just for their errors and measures. The `continue` also
    // keeps the AND handling below away from the emptied vector.
    if (list.args > OP_ARGS_MAX) {
      clauses = {};
      continue;
    }
    // `a AND b OR c` makes a and b required and leaves c optional; in `a AND -b` the minus stands.
    // back() is valid because a connective is read only after a first clause.
    if (joined_by_and) {
      if (!clauses.back().is_explicit) clauses.back().occur = Occur::Must;
      if (!clause.is_explicit) clause.occur = Occur::Must;
    }
    clauses.push_back(std::move(clause));
  }
  outside_nodes_ = outside;

  if (list.args == 0) return std::unexpected(ParseError::unexpected_eof("a clause", here()));
  // A lone `a` needs no Bool around it, while `+a` and `-a` keep theirs because their occur would
  // be lost otherwise.
  if (list.args == 1 && clauses.front().occur == Occur::Should) {
    return std::move(clauses.front().node);
  }
  Bool boolean;
  // Over the limits the Bool stays empty, and the measures in `list` tell the caller why.
  if (list.fits(outside)) {
    boolean.clauses.reserve(clauses.size());
    for (Clause& clause : clauses) {
      boolean.clauses.push_back({clause.occur, std::move(clause.node.node)});
    }
  }
  list.node = {std::move(boolean)};
  return list;
}

// Whether the next clause is joined to the last one by AND.
Parsed<bool> LuceneParser::parse_connective() {
  const size_t start = position_;
  const bool is_and = take_keyword("AND") || take_if("&&");
  // OR is consumed but gives the same answer as no connective, since clauses without a prefix are
  // optional anyway.
  if (!is_and && !take_keyword("OR") && !take_if("||")) return false;
  skip_blanks();
  // Refuses `a AND` and `(a OR)` with a span that starts at the operator.
  if (at_end() || at(')')) {
    return std::unexpected(
        ParseError::unexpected_eof("a clause after the boolean operator", {start, position_}));
  }
  return is_and;
}

Parsed<Clause> LuceneParser::parse_clause() {
  Clause clause;
  if (take_if("+")) {
    clause = {.node = {}, .occur = Occur::Must, .is_explicit = true};
  } else if (take_if("-") || take_keyword("NOT")) {
    clause = {.node = {}, .occur = Occur::MustNot, .is_explicit = true};
  }
  // One prefix is read and blanks may follow it: `+ a` is accepted, while `+-a` fails on the minus
  // in parse_primary().
  skip_blanks();
  KORVEL_TRY_ASSIGN(clause.node, parse_primary());
  return clause;
}

Parsed<ParsedNode> LuceneParser::parse_primary() {
  const auto first = peek();
  if (!first) {
    return std::unexpected(ParseError::unexpected_eof("a term, a phrase, or '('", here()));
  }
  if (*first == '"') return parse_phrase(DEFAULT_FIELD);
  if (*first == '(') return parse_group();
  const size_t start = position_;
  if (!starts_term(*first)) {
    // The step makes the span cover the whole character, however many bytes it has.
    step();
    return std::unexpected(ParseError::unexpected_char(*first, {start, position_}));
  }
  KORVEL_TRY(term, read_term());
  // The text read so far was a field name. `term` outlives the call, which gets a view of it, and
  // `start` lets an error span include the name.
  if (take_if(":")) return parse_field_value(term, start);
  KORVEL_TRY_VOID(check_suffix());
  return token(DEFAULT_FIELD, std::move(term));
}

Parsed<ParsedNode> LuceneParser::parse_group() {
  const size_t opening = position_;
  // Checked before the parenthesis is taken: 64 groups may be open, and the 65th is refused.
  if (depth_ == MAX_GROUP_DEPTH) {
    return std::unexpected(ParseError::too_deep(MAX_GROUP_DEPTH, here()));
  }
  step();
  ++depth_;
  KORVEL_TRY(node, parse_clauses());
  // An error above returns early and leaves depth_ raised, which does no harm because the whole
  // parse ends with it.
  --depth_;
  // parse_clauses() stops at a closing parenthesis or at the end of the text, so a failure here
  // means that the text ran out.
  if (!take_if(")")) return std::unexpected(ParseError::unclosed("group", to_end(opening)));
  KORVEL_TRY_VOID(check_suffix());
  return node;
}

Parsed<ParsedNode> LuceneParser::parse_phrase(std::string_view field) {
  KORVEL_TRY(rest, read_phrase_text());
  KORVEL_TRY_VOID(check_suffix());
  PhraseBuilder words(field);
  // take_word() shortens `rest` from the front until an empty word ends the loop. The words go in
  // as Literal, so a dot in a phrase is not a pattern.
  for (auto word = take_word(rest); !word.empty(); word = take_word(rest)) {
    words.add_word(Literal{std::string(word)});
  }
  return std::move(words).build(outside_nodes_);
}

// The cursor is behind the colon.
Parsed<ParsedNode> LuceneParser::parse_field_value(std::string_view field, size_t field_start) {
  const auto first = peek();
  if (!first) return std::unexpected(ParseError::unexpected_eof("a value after ':'", here()));
  if (*first == '[' || *first == '{') return parse_range(field);
  if (*first == '"') return parse_phrase(field);
  if (*first == '(') {
    return std::unexpected(ParseError::unsupported("field-scoped groups 'field:(a b)'",
                                                   "repeat the field, e.g. field:a field:b",
                                                   {field_start, position_ + 1}));
  }
  // A blank behind the colon is refused here too, as in `pos: N`.
  if (!starts_term(*first)) return std::unexpected(ParseError::unexpected_char(*first, here()));
  KORVEL_TRY(term, read_term());
  KORVEL_TRY_VOID(check_suffix());
  return token(field, std::move(term));
}

Parsed<ParsedNode> LuceneParser::parse_range(std::string_view field) {
  const size_t opening = position_;
  const bool lower_inclusive = at('[');
  step();
  skip_blanks();
  KORVEL_TRY(lower, read_bound(opening));
  skip_blanks();
  // An unquoted bound runs up to a blank or a closing bracket, so `[1TO5]` is read as one bound
  // and fails here.
  if (!take_keyword("TO")) {
    return std::unexpected(
        ParseError::expected("'TO' between the range bounds", describe_found(peek()), here()));
  }
  skip_blanks();
  KORVEL_TRY(upper, read_bound(opening));
  skip_blanks();
  // Noted before take_if() consumes the bracket. The two ends are independent: `[1 TO 5}` includes
  // 1 and excludes 5.
  const bool upper_inclusive = at(']');
  if (!take_if("]") && !take_if("}")) {
    return std::unexpected(ParseError::unclosed("range", to_end(opening)));
  }
  KORVEL_TRY_VOID(check_suffix());

  const auto bound = [](std::string value, bool inclusive) -> RangeBound {
    // An open end has no inclusive or exclusive form, so its bracket makes no difference.
    if (value == "*") return Unbounded{};
    if (inclusive) return Inclusive{std::move(value)};
    return Exclusive{std::move(value)};
  };
  return ParsedNode{
      .node = {RangeFilter{std::string(field), bound(std::move(lower), lower_inclusive),
                           bound(std::move(upper), upper_inclusive)}}};
}

Parsed<std::string> LuceneParser::read_bound(size_t opening) {
  if (take_if("*")) return "*";
  if (at('"')) {
    KORVEL_TRY(rest, read_phrase_text());
    // read_phrase_text() guarantees a first word. Further words are joined by single blanks,
    // whatever stood between them in the query.
    std::string value(take_word(rest));
    for (auto word = take_word(rest); !word.empty(); word = take_word(rest)) {
      value += ' ';
      value += word;
    }
    return value;
  }
  const size_t start = position_;
  // Colons and parentheses belong to the bound, unlike in a term, so `10:30` needs no quotes.
  skip_while([](char32_t c) { return !base::is_white_space(c) && c != ']' && c != '}'; });
  if (position_ == start) {
    return std::unexpected(ParseError::expected("a range bound (a value or '*')",
                                                describe_found(peek()),
                                                {opening, std::max(position_, opening + 1)}));
  }
  return std::string(text_.substr(start, position_ - start));
}

// The cursor is on a character that starts a term.
Parsed<std::string> LuceneParser::read_term() {
  // Concerns a slash in first place; `a/b` is an ordinary term.
  if (at('/')) {
    return std::unexpected(
        ParseError::unsupported("regex terms '/…/'", REGEX_HINT, {position_, position_ + 1}));
  }
  std::string term;
  for (auto c = peek(); c && !ends_term(*c); c = peek()) {
    // An escaped wildcard does not get here, because the branch below steps over the backslash and
    // the character behind it is taken without this test.
    if (*c == '*' || *c == '?') {
      return std::unexpected(
          ParseError::unsupported("wildcards '*' and '?'", REGEX_HINT, {position_, position_ + 1}));
    }
    if (*c == '\\') {
      step();
      // A backslash at the very end of the query has nothing to stand for and is dropped.
      if (at_end()) break;
    }
    const size_t start = position_;
    step();
    // A backslash stands for the character behind it, yet never for another backslash.
    if (text_[start] != '\\') term += text_.substr(start, position_ - start);
  }
  return term;
}

// What stands between the quotes; there is at least one word in it.
Parsed<std::string_view> LuceneParser::read_phrase_text() {
  // Backslashes have no special meaning between quotes: the next quotation mark closes the phrase.
  // The result is a view into the query text, not a copy.
  const size_t opening = position_;
  const size_t closing = text_.find('"', opening + 1);
  if (closing == std::string_view::npos) {
    return std::unexpected(ParseError::unclosed("phrase", to_end(opening)));
  }
  // Moved ahead of the test for words, so that the span of its error covers both quotes.
  position_ = closing + 1;
  const std::string_view content = text_.substr(opening + 1, closing - opening - 1);
  if (base::trim_white_space(content).empty()) {
    return std::unexpected(ParseError::expected("at least one word in the phrase",
                                                "an empty string", {opening, position_}));
  }
  return content;
}

// Looks at the next character without consuming it, right behind a term, phrase, group or range.
// With a blank in between, as in `a ~2`, parse_primary() refuses the character instead.
Parsed<void> LuceneParser::check_suffix() const {
  const Span span{position_, position_ + 1};
  if (at('^')) {
    return std::unexpected(ParseError::unsupported(
        "the boost operator '^'", "scoring weights belong to the evaluation scheme", span));
  }
  if (at('~')) {
    return std::unexpected(ParseError::unsupported(
        "fuzzy and proximity operators '~'",
        R"(for proximity use the CQP grammar, e.g. [word="a"] []{0,4} [word="b"])", span));
  }
  return {};
}

// A term is built as a phrase of one word, so terms and phrases share one builder and its size
// accounting.
ParsedNode LuceneParser::token(std::string_view field, std::string text) const {
  PhraseBuilder word(field);
  word.add_word(Literal{std::move(text)});
  return std::move(word).build(outside_nodes_);
}

// Keywords are whole words: letters that go on, as in ANDROID, are a term.
bool LuceneParser::take_keyword(std::string_view keyword) {
  const size_t start = position_;
  if (!take_if(keyword)) return false;
  const auto next = peek();
  if (!next || base::is_white_space(*next) || *next == '(' || *next == ')') return true;
  // Put back, so that the letters can be read again as a term.
  position_ = start;
  return false;
}

}  // namespace

std::expected<QueryNode, ParseError> parse(std::string_view query) {
  return LuceneParser(query).parse();
}

}  // namespace korvel::dsl::lucene
