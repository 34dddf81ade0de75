/*
 * Parses a CQP query by recursive descent and builds its tree on the way. parse() lexes the text,
 * then parse_query() reads prefixes, elements and "within" suffixes; an element that is a group
 * calls parse_query() again. Elements go to a SequenceBuilder, which applies their quantifiers.
 * Node counts travel along with the tree, so that a query too large can be dropped early instead
 * of being held in memory. The first error ends the parse, and a parser is not used again after
 * it.
 */
#include "dsl/cqp_parser.h"

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "base/result.h"
#include "base/unicode.h"
#include "base/utf8.h"
#include "dsl/cqp_lexer.h"
#include "dsl/cqp_sequence.h"
#include "dsl/parsed_node.h"
#include "dsl/phrase.h"
#include "dsl/term_regex.h"

namespace korvel::dsl::cqp {

namespace {

using enum CqpTokenKind;

constexpr uint64_t MAX_GROUP_DEPTH = 64;
constexpr std::string_view ELEMENT = "a token constraint, a quoted phrase, or '('";

template <typename T>
using Parsed = std::expected<T, ParseError>;

// Whether the text stands for itself in a pattern.
bool is_literal(std::string_view text) {
  const char* at = text.data();
  const char* const end = at + text.size();
  while (at != end) {
    const char32_t c = base::next_code_point(at, end);
    if (!base::is_alphanumeric(c) && c != '_' && c != '-') return false;
  }
  // Empty text is no literal and takes the path of a regex.
  return !text.empty();
}

// The kind that matches only between the boundaries of a structure, for the operators that have
// one.
std::optional<OpKind> struct_kind(OpKind kind) {
  switch (kind) {
    case OpKind::InRange:
      return OpKind::InRangeStruct;
    case OpKind::Within:
      return OpKind::WithinStruct;
    case OpKind::Chain:
      return OpKind::ChainStruct;
    case OpKind::Sequence:
      return OpKind::SequenceStruct;
    // Kinds that are already structural end here too, so a second "within" wraps the node.
    default:
      return std::nullopt;
  }
}

class CqpParser {
 public:
  CqpParser(const TokenCursor& tokens, QueryPatterns& patterns)
      : tokens_(tokens), patterns_(patterns) {}

  Parsed<ParsedNode> parse_query();

  const TokenCursor& tokens() const { return tokens_; }

 private:
  Parsed<ParsedElement> parse_element();
  Parsed<ParsedNode> parse_group();
  Parsed<ParsedNode> parse_phrase();
  Parsed<ParsedNode> parse_constraint();
  Parsed<AttrPredicate> parse_predicate();
  Parsed<bool> parse_flags();
  Parsed<Quantifier> parse_quantifier();
  Parsed<Pattern> compile_pattern(std::string value, bool case_insensitive, Span span);
  Parsed<std::string> parse_structure_name();
  std::optional<std::string_view> parse_containing_prefix();
  ParsedNode restrict_within(ParsedNode node, std::string structure);

  bool at_element() const;
  CqpToken take();
  bool take_if(CqpTokenKind kind);
  Parsed<CqpToken> expect_token(CqpTokenKind kind, std::string_view description);
  Parsed<uint32_t> expect_count(Span opening_brace);
  // The refusal of the current token, or of the end of the query, where `description` should stand.
  std::unexpected<ParseError> expected_here(std::string_view description) const;

  TokenCursor tokens_;
  // Belongs to the caller and has to outlive the parser.
  QueryPatterns& patterns_;
  // Gives errors at the end of the input a place, and closes the spans of elements and
  // quantifiers.
  uint64_t last_end_ = 0;       // of the last token taken
  uint64_t depth_ = 0;          // groups open
  // Lets a nested builder judge its size as part of the whole query. With 10 nodes around a group
  // and 5 in the elements before it, the group starts from 15.
  uint64_t outside_nodes_ = 0;  // in the elements before, at every level around the current place
};

Parsed<ParsedNode> CqpParser::parse_query() {
  // A prefix applies to all that follows it. More prefixes than levels allowed refuse the query
  // just the same, so the others can be forgotten.
  std::vector<std::string> containing;
  while (const auto structure = parse_containing_prefix()) {
    // Keeps one name more than the allowed depth, which is enough to exceed it.
    if (containing.size() <= base::MAX_AST_DEPTH) containing.emplace_back(*structure);
  }

  if (tokens_.at_end()) {
    return std::unexpected(ParseError::unexpected_eof(ELEMENT, {last_end_, last_end_}));
  }
  if (!at_element()) return expected_here(ELEMENT);

  const uint64_t outside = outside_nodes_;
  SequenceBuilder sequence(patterns_.budget());
  // Runs at least once because of the check above, so the sequence is never empty. A word such as
  // "within" is no element and ends the loop.
  while (at_element()) {
    KORVEL_TRY(element, parse_element());
    sequence.add(std::move(element));
    outside_nodes_ = outside + sequence.nodes();
  }
  // Back to the value for this level: the elements counted so far are in the sequence now and
  // would otherwise be counted twice in what follows.
  outside_nodes_ = outside;
  KORVEL_TRY(node, std::move(sequence).build_sequence(outside));

  // Suffixes bind tighter than prefixes and apply from left to right, so in X within a within b
  // the scope of b is the outer one.
  while (tokens_.at_word("within")) {
    take();
    KORVEL_TRY(structure, parse_structure_name());
    node = restrict_within(std::move(node), std::move(structure));
  }
  // The last prefix is the innermost, hence the walk from the back: <a> containing <b> containing
  // X puts b around X and a around both.
  while (!containing.empty()) {
    std::string& structure = containing.back();
    node = wrap(std::move(node), node_weight(structure.size()), outside, [&](QueryNode child) {
      return QueryNode{Scope{ScopeKind::Containing, {std::move(structure)}, std::move(child)}};
    });
    containing.pop_back();
  }
  return node;
}

// "<" name ">" "containing", or nothing taken.
std::optional<std::string_view> CqpParser::parse_containing_prefix() {
  if (!tokens_.at(Lt)) return std::nullopt;
  // Looks ahead on a copy, so that a failed match leaves the parser where it was.
  TokenCursor ahead = tokens_;
  ahead.advance();
  if (!ahead.at(Ident)) return std::nullopt;
  const std::string_view structure = ahead.token().text;
  ahead.advance();
  if (!ahead.at(Gt)) return std::nullopt;
  ahead.advance();
  if (!ahead.at_word("containing")) return std::nullopt;
  // The copy stands on "containing"; taking that word through take() also brings last_end_ up to
  // date.
  tokens_ = ahead;
  take();
  return structure;
}

Parsed<std::string> CqpParser::parse_structure_name() {
  // Accepts both within s and within <s>; once '<' is taken, the '>' is required.
  const bool bracketed = take_if(Lt);
  if (!tokens_.at(Ident)) {
    return expected_here(bracketed ? "a structure name after '<'"
                                   : "a structure name after 'within'");
  }
  std::string name(take().text);
  if (bracketed) KORVEL_TRY_VOID(expect_token(Gt, "'>' closing the structure name"));
  return name;
}

// An operator with a structural kind changes to it and gets the structure as a Cut in front of its
// arguments. Everything else, a single constraint for example, is wrapped in a Within scope.
ParsedNode CqpParser::restrict_within(ParsedNode node, std::string structure) {
  auto* op = std::get_if<Op>(&node.node.value);
  const auto kind = op != nullptr ? struct_kind(op->kind) : std::nullopt;
  if (!kind) {
    const uint64_t weight = node_weight(structure.size());
    return wrap(std::move(node), weight, outside_nodes_, [&](QueryNode child) {
      return QueryNode{Scope{ScopeKind::Within, {std::move(structure)}, std::move(child)}};
    });
  }
  op->kind = *kind;
  ParsedNode cut{.node = {Cut{{std::move(structure)}}}};
  // The name has moved into the cut by now, so its size is read from there.
  cut.nodes = node_weight(std::get<Cut>(cut.node.value).structure.name.size());
  // The cut is counted before it is inserted. If the total does not fit, the arguments are
  // released instead of growing further.
  node.measure_child(cut);
  if (node.fits(outside_nodes_)) {
    op->args.insert(op->args.begin(), std::move(cut.node));
  } else {
    op->args.clear();
  }
  return node;
}

// A constraint, a phrase, a group, or one of them behind its label.
bool CqpParser::at_element() const {
  if (tokens_.at(LBracket) || tokens_.at(LParen) || tokens_.at(Str)) return true;
  if (!tokens_.at(Ident)) return false;
  // A name counts as an element only with a colon behind it. This is what separates the label in
  // within:[] from the keyword in [] within s.
  TokenCursor ahead = tokens_;
  ahead.advance();
  return ahead.at(Colon);
}

// Needs at_element() to hold. The quantifier is returned beside the node and not applied here.
Parsed<ParsedElement> CqpParser::parse_element() {
  const uint64_t start = tokens_.token().span.start;
  std::optional<std::string> label;
  if (tokens_.at(Ident)) {
    label = take().text;
    // The colon, which at_element() has seen.
    take();
  }

  // The last case is reached only after a label, when no body follows it; a second label is
  // refused here as well.
  Parsed<ParsedNode> body = tokens_.at(LParen)     ? parse_group()
                            : tokens_.at(Str)      ? parse_phrase()
                            : tokens_.at(LBracket) ? parse_constraint()
                                                   : expected_here(ELEMENT);
  KORVEL_TRY(node, std::move(body));
  KORVEL_TRY(quantifier, parse_quantifier());
  // The label goes around the body and inside the repetition: v:[]{2} repeats the labelled node.
  if (label) {
    const uint64_t weight = node_weight(label->size());
    node = wrap(std::move(node), weight, outside_nodes_, [&](QueryNode child) {
      return QueryNode{Var{std::move(*label), std::move(child)}};
    });
  }
  return ParsedElement{std::move(node), {start, last_end_}, quantifier};
}

Parsed<ParsedNode> CqpParser::parse_group() {
  const CqpToken opening = take();
  // Checked before counting, so 64 open groups are accepted and the next is refused. This also
  // bounds the recursion.
  if (depth_ == MAX_GROUP_DEPTH) {
    return std::unexpected(ParseError::too_deep(MAX_GROUP_DEPTH, opening.span));
  }
  ++depth_;
  KORVEL_TRY(node, parse_query());
  --depth_;
  KORVEL_TRY_VOID(expect_token(RParen, "')' closing the group"));
  return node;
}

Parsed<ParsedNode> CqpParser::parse_phrase() {
  const CqpToken phrase = take();
  const std::string text = phrase.string_value();
  // A view into the local text, which has to live until the last word is taken.
  std::string_view rest = text;
  PhraseBuilder words("word");
  for (auto word = take_word(rest); !word.empty(); word = take_word(rest)) {
    // Words become patterns one by one and always match case. An invalid one is reported with the
    // span of the whole phrase.
    KORVEL_TRY(pattern, compile_pattern(std::string(word), false, phrase.span));
    words.add_word(std::move(pattern));
  }
  if (words.empty()) {
    return std::unexpected(
        ParseError::expected("at least one word in the phrase", "an empty string", phrase.span));
  }
  return std::move(words).build(outside_nodes_);
}

Parsed<ParsedNode> CqpParser::parse_constraint() {
  const CqpToken opening = take();
  // Empty brackets match any token.
  if (take_if(RBracket)) return ParsedNode{.node = {Any{}}};

  TokenConstraint constraint;
  uint64_t bytes = 0;
  while (true) {
    KORVEL_TRY(predicate, parse_predicate());
    // Adds up the memory of the predicates, so that a constraint with very long values weighs as
    // many nodes and not as one.
    bytes += sizeof(AttrPredicate) + predicate.attr.size() +
             std::visit([](const auto& value) { return value.source.size(); }, predicate.value);
    constraint.attrs.push_back(std::move(predicate));
    // Only the predicates are dropped. The byte count stays, so the size limit still applies, and
    // the parse goes on to find syntax errors.
    if (node_weight(bytes) > QUERY_NODES_MAX) constraint.attrs = {};  // certain to be refused
    // Another predicate must follow, so '&' directly before ']' is refused.
    if (take_if(Amp)) continue;
    if (take_if(RBracket)) {
      return ParsedNode{.node = {std::move(constraint)}, .nodes = node_weight(bytes)};
    }
    // Reported at the opening bracket, which is more useful than the end of the text.
    if (tokens_.at_end()) {
      return std::unexpected(ParseError::unclosed("token constraint", opening.span));
    }
    if (tokens_.at(Pipe)) {
      return std::unexpected(ParseError::unsupported(
          "alternation '|' inside a token constraint",
          R"(write the alternatives as a regex, e.g. [word="a|b"])", tokens_.token().span));
    }
    return expected_here("'&' or ']'");
  }
}

Parsed<AttrPredicate> CqpParser::parse_predicate() {
  if (!tokens_.at(Ident)) return expected_here("an attribute name (e.g. word, lemma, pos)");
  std::string attr(take().text);
  if (!tokens_.at(Eq) && !tokens_.at(NotEq)) return expected_here("'=' or '!='");
  // The check above leaves only these two kinds.
  const AttrOp op = take().kind == Eq ? AttrOp::Equals : AttrOp::NotEquals;
  if (!tokens_.at(Str)) return expected_here("a quoted value");
  const CqpToken value = take();
  // The flags are written after the value but have to be known before it is compiled.
  KORVEL_TRY(case_insensitive, parse_flags());
  KORVEL_TRY(pattern, compile_pattern(value.string_value(), case_insensitive, value.span));
  return AttrPredicate{std::move(attr), op, std::move(pattern)};
}

// Whether %c follows.
Parsed<bool> CqpParser::parse_flags() {
  bool case_insensitive = false;
  while (tokens_.at(Flag)) {
    const CqpToken& flag = tokens_.token();
    if (flag.text == "d" || flag.text == "l") {
      return std::unexpected(ParseError::unsupported(
          "the %d / %l normalisation flags", "only %c (case-insensitive) is supported", flag.span));
    }
    // Letters written together form one flag, so %cd fails here although it begins with c.
    // Repeating %c is allowed and changes nothing.
    if (flag.text != "c") return expected_here("the flag '%c'");
    take();
    case_insensitive = true;
  }
  return case_insensitive;
}

Parsed<Quantifier> CqpParser::parse_quantifier() {
  if (!tokens_.at(LBrace)) return Quantifier{};
  const Span opening = take().span;
  KORVEL_TRY(min, expect_count(opening));
  // A single count stands for both ends: {3} is 3 to 3.
  uint32_t max = min;
  if (take_if(Comma)) {
    if (take_if(RBrace)) {
      return std::unexpected(ParseError::unsupported("an unbounded quantifier '{m,}'",
                                                     "give an explicit maximum, e.g. {1,5}",
                                                     {opening.start, last_end_}));
    }
    KORVEL_TRY_ASSIGN(max, expect_count(opening));
  }
  KORVEL_TRY_VOID(expect_token(RBrace, "'}' closing the quantifier"));
  // Tested after the closing brace, so the reported span covers the quantifier whole. {5,2} is
  // refused, while {0,0} passes.
  if (max < min) {
    return std::unexpected(ParseError::invalid_quantifier(
        fmt::format("maximum {} is below minimum {}", max, min), {opening.start, last_end_}));
  }
  return Quantifier{min, max};
}

// "cat" becomes a Literal, and "c.t" is compiled through patterns_ so that a bad regex is refused
// with its place. "cat"%c becomes a Regex without being added to patterns_, as plain letters
// cannot be invalid.
Parsed<Pattern> CqpParser::compile_pattern(std::string value, bool case_insensitive, Span span) {
  const bool literal = is_literal(value);
  if (!literal) {
    if (const auto regex = patterns_.add(value, case_insensitive); !regex) {
      return std::unexpected(ParseError::invalid_regex(regex.error(), span));
    }
  }
  if (literal && !case_insensitive) return Literal{std::move(value)};
  return Regex{std::move(value), case_insensitive};
}

CqpToken CqpParser::take() {
  // Copied because advance() overwrites the current token; its text stays valid, being a view into
  // the query. Must not be called at the end.
  const CqpToken token = tokens_.token();
  last_end_ = token.span.end;
  tokens_.advance();
  return token;
}

bool CqpParser::take_if(CqpTokenKind kind) {
  if (!tokens_.at(kind)) return false;
  take();
  return true;
}

Parsed<CqpToken> CqpParser::expect_token(CqpTokenKind kind, std::string_view description) {
  if (tokens_.at(kind)) return take();
  // A missing token at the end of the query gets an error of its own kind.
  if (!tokens_.at_end()) return expected_here(description);
  return std::unexpected(ParseError::unexpected_eof(description, {last_end_, last_end_}));
}

Parsed<uint32_t> CqpParser::expect_count(Span opening_brace) {
  // Points at the opening brace, since there is no token left to point at.
  if (tokens_.at_end()) return std::unexpected(ParseError::unclosed("quantifier", opening_brace));
  if (tokens_.at(Number)) return take().number;
  const CqpToken& token = tokens_.token();
  return std::unexpected(ParseError::invalid_quantifier(
      "expected a count, found " + describe_token(token), token.span));
}

std::unexpected<ParseError> CqpParser::expected_here(std::string_view description) const {
  if (tokens_.at_end()) {
    return std::unexpected(
        ParseError::expected(description, "end of input", {last_end_, last_end_}));
  }
  const CqpToken& token = tokens_.token();
  return std::unexpected(ParseError::expected(description, describe_token(token), token.span));
}

}  // namespace

std::expected<QueryNode, ParseError> parse(std::string_view query, QueryPatterns& patterns) {
  KORVEL_TRY(tokens, lex(query));
  // Also true of a query of nothing but white space.
  if (tokens.at_end()) return std::unexpected(ParseError::empty());
  CqpParser parser(tokens, patterns);
  KORVEL_TRY(root, parser.parse_query());
  // parse_query() stops at the first token it cannot use. Inside a group that is the ')', but at
  // the top level, as in [] ), it is an error.
  if (!parser.tokens().at_end()) {
    return std::unexpected(ParseError::trailing_input(parser.tokens().token().span));
  }
  return finish_query(std::move(root), query.size());
}

std::expected<QueryNode, ParseError> parse(std::string_view query) {
  // For callers that need only the tree: the compiled patterns are discarded on return.
  QueryPatterns patterns;
  return parse(query, patterns);
}

}  // namespace korvel::dsl::cqp
