// Compares searches over a unit with a matcher that reads the documents' tokens one by one, for the
// tests of everything that stores or serves documents. Whatever a unit's data went through, it must
// find what stands in the texts.
#pragma once

#include <algorithm>
#include <compare>
#include <map>
#include <random>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "dsl/cqp_parser.h"
#include "dsl/lucene_parser.h"
#include "dsl/term_regex.h"
#include "index/analyzer.h"
#include "index/structure_index.h"
#include "index/unit_reader.h"
#include "planner/lower.h"
#include "planner/unit_lowering.h"

namespace korvel::planner {

// Matches a query by definition: every way to place it on the tokens of a text.
class NaiveMatcher {
 public:
  // This must be the version of the unit under test, because both the texts and the literals of
  // queries are analysed with it. Another version could split them into different tokens, and the
  // results would differ though the unit is sound.
  explicit NaiveMatcher(uint32_t analyzer_version) : analyzer_version_(analyzer_version) {}

  // Must come before `match`, which works on the text set last. Compiled expressions and analysed
  // literals are kept from text to text, as they depend only on the query and the version.
  void set_text(std::string_view text) {
    const index::TokenList tokens = index::analyze::analyze(analyzer_version_, text);
    tokens_.clear();
    // Copied into strings, because the token list ends with this call.
    for (size_t i = 0; i < tokens.size(); ++i) tokens_.emplace_back(tokens.text(i));
    spans_ = index::structure::build(text, tokens).spans();
  }

  // The positions at which matches start; for boolean queries only whether there are any.
  std::set<uint32_t> match(const dsl::QueryNode& query) {
    std::set<uint32_t> starts;
    // Matches of different lengths from one position count once: {4, 5} and {4, 7} both give 4.
    for (const Place& place : places(query)) starts.insert(place.first);
    return starts;
  }

 private:
  // The tokens that a match covers.
  struct Place {
    // Positions count from 1 and both ends belong to the place, so a single token at 7 is {7, 7}.
    uint32_t first;
    uint32_t last;

    // Orders by `first`, then `last`, for the sort in `places` and the set of longer places; it
    // also brings the equality that std::unique needs.
    auto operator<=>(const Place&) const = default;
  };
  using Places = std::vector<Place>;

  uint32_t length() const { return static_cast<uint32_t>(tokens_.size()); }
  // Needs a position from 1 to length(), which the callers see to.
  const std::string& token(uint32_t position) const { return tokens_[position - 1]; }

  Places places(const dsl::QueryNode& node) {
    // Picks the overload for the node's type. Arguments come back through here too, so each
    // operator works on sorted lists without duplicates, even where two alternatives of a union
    // match alike.
    Places found = std::visit([this](const auto& value) { return places_of(value); }, node.value);
    std::sort(found.begin(), found.end());
    found.erase(std::unique(found.begin(), found.end()), found.end());
    return found;
  }

  Places places_of(const dsl::Any&) {
    Places found;
    for (uint32_t position = 1; position <= length(); ++position) {
      found.push_back({position, position});
    }
    return found;
  }

  Places places_of(const dsl::TokenConstraint& constraint) {
    std::vector<Words> wanted;
    // Resolved before the loop, so that each condition is looked up once and not at every
    // position.
    for (const dsl::AttrPredicate& attr : constraint.attrs) wanted.push_back(words(attr.value));
    Places found;
    for (uint32_t position = 1; position <= length(); ++position) {
      uint32_t last = position;
      bool holds = true;
      for (size_t i = 0; holds && i < wanted.size(); ++i) {
        const uint32_t width = matched_width(wanted[i], position);
        // With `Equals` the words must match here, otherwise they must not. A token without
        // conditions holds at every position.
        holds = (width > 0) == (constraint.attrs[i].op == dsl::AttrOp::Equals);
        // A literal can analyse to several terms and then covers as many tokens: two terms at
        // position 5 give {5, 6}, and in an adjacent sequence the next element must start at 7.
        // With several conditions the place stays one token wide.
        if (wanted.size() == 1 && width > 0) last = position + width - 1;
      }
      if (holds) found.push_back({position, last});
    }
    return found;
  }

  // Either of them.
  struct Words {
    // One of the two pointers is set, the other null. They point to what `regexes_` and
    // `literals_` own, and stay good while later conditions add entries, because std::map doesn't
    // move its elements.
    const re2::RE2* regex;
    const std::vector<std::string>* literal;
  };

  Words words(const dsl::Pattern& pattern) {
    if (const auto* regex = std::get_if<dsl::Regex>(&pattern)) {
      // The case flag is part of the key, since one source can occur both with and without regard
      // to case.
      auto& compiled = regexes_[{regex->source, regex->case_insensitive}];
      if (!compiled) {
        compiled = dsl::compile_term_regex(regex->source, regex->case_insensitive).value();
      }
      return {compiled.get(), nullptr};
    }
    const std::string& source = std::get<dsl::Literal>(pattern).source;
    auto& terms = literals_[source];
    // Split by the same analyzer as the texts, so that terms and tokens can be compared as
    // strings.
    if (terms.empty()) terms = lower::analyze_literal(analyzer_version_, source).value();
    return {nullptr, &terms};
  }

  // How many tokens from `position` on the words cover, 0 when they do not match there.
  uint32_t matched_width(const Words& words, uint32_t position) const {
    // PartialMatch accepts a hit anywhere in the token, so whether an expression must cover the
    // whole token depends on what `compile_term_regex` built. An expression covers one token at
    // most.
    if (words.regex) return re2::RE2::PartialMatch(token(position), *words.regex) ? 1 : 0;
    const std::vector<std::string>& terms = *words.literal;
    for (uint32_t i = 0; i < terms.size(); ++i) {
      // The length is tested first, because `token` doesn't check its position. A phrase that runs
      // past the end of the text doesn't match.
      if (position + i > length() || token(position + i) != terms[i]) return 0;
    }
    // A literal without terms gives 0 and so matches nowhere.
    return static_cast<uint32_t>(terms.size());
  }

  Places places_of(const dsl::Op& op) {
    if (op.kind == dsl::OpKind::Union) {
      Places found;
      for (const dsl::QueryNode& arg : op.args) {
        const Places more = places(arg);
        found.insert(found.end(), more.begin(), more.end());
      }
      return found;
    }
    const bool adjacent = op.kind == dsl::OpKind::SequenceImm;
    const bool scoped = op.kind == dsl::OpKind::SequenceStruct;
    // This records a failure but doesn't stop: an unexpected operator is still evaluated, as a
    // plain sequence.
    EXPECT_TRUE(adjacent || scoped || op.kind == dsl::OpKind::Sequence) << "not a parser's tree";

    // Argument 0 of a scoped sequence is the cut that names the structure, so its elements begin
    // at 1.
    Places found = places(op.args[scoped ? 1 : 0]);
    if (!adjacent) {
      // From here on `last` is where the latest element starts, not where it ends. Order and
      // distance are measured between starts, however wide the arguments are.
      for (Place& place : found) place.last = place.first;
    }
    for (size_t i = scoped ? 2 : 1; i < op.args.size() && !found.empty(); ++i) {
      const Places next = places(op.args[i]);
      // A set, because different middle elements can lead to the same place.
      std::set<Place> longer;
      for (const Place& place : found) {
        for (const auto& [first, last] : next) {
          // {3, 4} followed by {5, 5} becomes {3, 5}, so the next element must start at 6.
          if (adjacent && first == place.last + 1) longer.insert({place.first, last});
          // The range bounds the distance from the start of the first element to that of the
          // current one, not the gap between neighbours. With range 5 and starts at 10, 13 and 16,
          // the third is refused, since 16 - 10 is 6.
          if (!adjacent && first > place.last &&
              first - place.first <= static_cast<uint32_t>(op.range)) {
            longer.insert({place.first, first});
          }
        }
      }
      found.assign(longer.begin(), longer.end());
    }
    // Checked once the match is complete, when `first` and `last` enclose the starts of all its
    // elements.
    if (scoped) drop_crossing(found, std::get<dsl::Cut>(op.args[0].value).structure);
    return found;
  }

  Places places_of(const dsl::Scope& scope) {
    Places found = places(*scope.child);
    drop_crossing(found, scope.structure);
    return found;
  }

  // Removes a place if a structure of this kind begins after its first token and no later than its
  // last. With a section that begins at 12, {10, 12} goes, while {8, 11} and {12, 15} stay.
  void drop_crossing(Places& found, const dsl::StructRef& structure) {
    const auto kind = lower::structure_kind(structure.name).value();
    std::erase_if(found, [&](const Place& place) {
      return std::any_of(spans_.begin(), spans_.end(), [&](const index::StructureSpan& span) {
        // A structure with a heading begins there and not at its body; one that has neither is
        // passed over.
        const auto& range = span.heading ? span.heading : span.body;
        return span.is(kind) && range && place.first < range->first && range->first <= place.last;
      });
    });
  }

  // A capture doesn't change where its child matches.
  Places places_of(const dsl::Var& var) { return places(*var.child); }

  Places places_of(const dsl::Bool& boolean) {
    bool all = true;
    bool any = false;
    bool has_must = false;
    for (const auto& [occur, query] : boolean.clauses) {
      const bool matches = !places(query).empty();
      has_must |= occur == dsl::Occur::Must;
      any |= occur == dsl::Occur::Should && matches;
      // A `Should` clause can't spoil the result; a `Must` clause has to match and a negative one
      // must not. For `+water -fire` on a text with both words, the second clause compares true
      // with false, and `all` becomes false.
      all &= occur == dsl::Occur::Should || matches == (occur == dsl::Occur::Must);
    }
    // Optional clauses count only when none is required, and negative ones alone select nothing.
    // {1, 1} is just a mark for "matches"; `expect_searches_agree` reduces the unit's results to
    // the same 1.
    return all && (has_must || any) ? Places{{1, 1}} : Places();
  }

  template <typename Other>
  Places places_of(const Other&) {
    // Taken by node types without an overload of their own, since std::visit has to compile for
    // each type. Such a query fails the test instead of passing for one without matches.
    ADD_FAILURE() << "not searched for here";
    return {};
  }

  uint32_t analyzer_version_;
  std::vector<std::string> tokens_;
  std::vector<index::StructureSpan> spans_;
  // The analysed terms by the source of the literal.
  std::map<std::string, std::vector<std::string>> literals_;
  std::map<std::pair<std::string, bool>, std::unique_ptr<re2::RE2>> regexes_;
};

// `lucene` chooses the parser. It is false by default, so a query given as text alone is read as
// CQP.
struct SearchQuery {
  std::string text;
  bool lucene = false;
};

// Queries over the words of `sample_documents`.
inline std::vector<SearchQuery> sample_queries() {
  // Several queries stand here with and without `within`, so that a scope that filters nothing
  // shows up as a difference. "zeppelin" is in none of the sample sentences and tests terms that
  // the dictionary lacks.
  std::vector<SearchQuery> queries;
  for (const std::string_view text : {
           R"([word="pump"])",
           R"([word="Pump"])",
           R"("steam engine")",
           R"("the fire engine of the works")",
           R"([word="steam"] [word="engine.*"])",
           R"([word="(ship|boat|train)s?"])",
           R"([word="ENGINE" %c] [word="that"])",
           R"([word=".*ing"] [word="the"])",
           R"([word="water"] []{0,4} [word="fire"])",
           R"([word="fire"] []{1,3} [word="engine"])",
           R"([word="pump"] []{2} [word="the"])",
           R"([word="night"] []{0,8} [word="night"])",
           R"([word="night"] []{0,8} [word="night"] within sentence)",
           R"([word="water"] []{1,6} [word="the"])",
           R"([word="water"] []{1,6} [word="the"] within sentence)",
           R"([word="water"] []{1,6} [word="the"] within section within sentence)",
           R"("water the" within sent)",
           R"([word="the"] []{1,3} [word="the"] []{0,2} [word="is|was"])",
           R"([word="the"] []{1,3} [word="the"] []{0,2} [word="is|was"] within sentence)",
           R"("the old" []{1,4} "the water")",
           R"([]{1,3} [word="the"] []{2,4} within sentence)",
           R"([word="quiet"] [] [word="the"])",
           R"([word="the"] [word!="engine" & word!="water"] [word="is"])",
           R"([word="pump.*" & word!="pumps"] [word="is|was"])",
           R"(found:("red and heavy") []{0,3} like:[word="like"])",
           R"(a:([word="salt"] []{1,2} [word="water"]) within sentence)",
           R"([word="don't"])",
           R"([word="straße"])",
           R"([word="İzmir"])",
           R"("Crème fraîche goes")",
           R"([word="zeppelin"])",
           R"([word="zep.*n"] []{0,2} [word="the"])",
           R"([])",
           R"([word!="the"])",
           R"([word="."] [] []{1,2} within section)",
       }) {
    queries.push_back({std::string(text), false});
  }
  for (const std::string_view text : {
           R"(pump)",
           R"(pump valve)",
           R"(pump AND valve)",
           R"(+water -fire)",
           R"("steam engine")",
           R"("fire engine" OR "night train")",
           R"(harbour AND (fog OR storm) NOT pilot)",
           R"(+"the old" +water salt)",
           R"((bread soup) -(garden harbour))",
           R"(word:letters AND word:"the archive")",
           R"(don't)",
           R"(north-east)",
           R"(22 OR 1907)",
           R"(zeppelin engine)",
           R"(zeppelin AND engine)",
       }) {
    queries.push_back({std::string(text), true});
  }
  return queries;
}

// Queries made of words that stand close to each other somewhere in the documents.
inline std::vector<SearchQuery> random_queries(std::span<const index::IndexDocument> documents,
                                               size_t count, std::mt19937& random) {
  std::vector<SearchQuery> queries;
  // Documents that are too short are drawn again, so the list must not be empty and, unless the
  // count is 0, at least one document needs 12 tokens; otherwise this never ends.
  while (queries.size() < count) {
    // These tokens only supply words for the queries. What a query should find is worked out later
    // with the unit's own analyzer version.
    const auto tokens = index::analyze::analyze(2, documents[random() % documents.size()].text);
    if (tokens.size() < 12) continue;
    // Leaves room for the offsets used below, which go up to 9. With 12 tokens `at` is 0 or 1, so
    // the last index read is 10.
    const size_t at = random() % (tokens.size() - 10);
    const auto word = [&](size_t offset) { return tokens.text(at + offset); };
    const size_t gap = random() % 5;
    // The empty scope stands twice, so about half of the queries that take a scope have none.
    const std::string_view scopes[] = {"", "", " within sentence", " within <s>"};
    const std::string_view scope = scopes[random() % std::size(scopes)];
    switch (random() % 8) {
      case 0:
        queries.push_back({fmt::format(R"("{} {} {}"{})", word(0), word(1), word(2), scope)});
        break;
      case 1:
        // Exactly `gap` tokens lie between the two words, the most that the query allows. So its
        // upper bound is tested at the place the words come from.
        queries.push_back({fmt::format(R"([word="{}"] []{{0,{}}} [word="{}"]{})", word(0), gap,
                                       word(gap + 1), scope)});
        break;
      case 2:
        // Here gap + 1 tokens lie between the words, again the upper bound; the open end may add
        // up to two more.
        queries.push_back({fmt::format(R"([word="{}"] []{{1,{}}} [word="{}"] []{{0,2}}{})", word(0),
                                       gap + 1, word(gap + 2), scope)});
        break;
      case 3:
        queries.push_back({fmt::format(R"([word="{}.*"] [word!="{}"] [word=".*{}"]{})",
                                       word(0).substr(0, 1), word(5), word(2), scope)});
        break;
      case 4:
        queries.push_back(
            {fmt::format(R"(a:[word="{}"] []{{2}} b:[word="{}" %c]{})", word(0), word(3), scope)});
        break;
      case 5:
        queries.push_back(
            {fmt::format(R"([]{{1,2}} "{} {}" []{{1,2}}{})", word(2), word(3), scope)});
        break;
      case 6:
        queries.push_back(
            {fmt::format(R"(+{} -{} "{} {}")", word(0), word(9), word(3), word(4)), true});
        break;
      default:
        queries.push_back(
            {fmt::format(R"("{} {}" AND ({} OR {}))", word(0), word(1), word(5), word(7)), true});
    }
  }
  return queries;
}

// Searches the unit, which holds exactly `documents`, for all of these queries.
inline void expect_searches_agree(const index::UnitReader& unit,
                                  std::span<const index::IndexDocument> documents,
                                  uint32_t seed = 1) {
  // The seed governs the random queries alone; the fixed ones are the same in every run.
  std::mt19937 random(seed);
  std::vector<SearchQuery> queries = sample_queries();
  for (SearchQuery& query : random_queries(documents, 200, random)) {
    queries.push_back(std::move(query));
  }
  std::vector<dsl::QueryNode> trees;
  for (const auto& [text, lucene] : queries) {
    auto parsed = lucene ? dsl::lucene::parse(text) : dsl::cqp::parse(text);
    // ASSERT leaves only this function, so a caller goes on after a failure here.
    ASSERT_TRUE(parsed) << text << ": " << parsed.error().message();
    trees.push_back(std::move(*parsed));
  }

  ASSERT_EQ(unit.doc_count(), documents.size());
  std::map<index::DocVersionId, std::string_view> texts;
  // Keyed by identity because the unit may number its documents in another order. The identities
  // must be distinct, or one text would replace another. The views need `documents` to stay alive.
  for (const auto& document : documents) texts[document.identity] = document.text;

  using Matches = std::map<uint32_t, std::set<uint32_t>>;  // a docno: starts of its windows
  std::vector<Matches> expected(queries.size());
  NaiveMatcher matcher(unit.analyzer_version());
  // Documents are the outer loop, so each text is analysed once for all queries.
  for (uint32_t docno = 0; docno < unit.doc_count(); ++docno) {
    matcher.set_text(texts.at(unit.identity(docno).value()));
    for (size_t i = 0; i < queries.size(); ++i) {
      auto starts = matcher.match(trees[i]);
      // Documents without matches get no entry, just as the stream below doesn't visit them, so
      // the maps can be compared whole.
      if (!starts.empty()) expected[i][docno] = std::move(starts);
    }
  }

  size_t queries_with_matches = 0;
  for (size_t i = 0; i < queries.size(); ++i) {
    // Names the query and the seed in each failure, which is enough to repeat it.
    SCOPED_TRACE(fmt::format("query {}, seed {}", queries[i].text, seed));
    const auto lowered = lower_unit_query(unit, trees[i]);
    ASSERT_TRUE(lowered) << lowered.error().message();
    const bool boolean = std::holds_alternative<dsl::Bool>(trees[i].value);
    Matches found;
    algebra::WindowStream& stream = *lowered->stream;
    for (uint32_t doc = stream.seek_doc(0); doc != algebra::NO_DOCUMENT;
         doc = stream.seek_doc(doc + 1)) {
      const auto starts = stream.windows().starts;
      // For boolean queries only the choice of documents is compared, as the matcher reports no
      // real positions for them.
      found[doc] = boolean ? std::set<uint32_t>{1} : std::set(starts.begin(), starts.end());
    }
    // Asked after the stream has run to its end and before the comparison, so that an error of the
    // unit isn't taken for missing matches.
    ASSERT_TRUE(unit.stream_status()) << unit.stream_status().error().message();
    EXPECT_EQ(found, expected[i]);
    queries_with_matches += !found.empty();
  }
  // Two sides that find nothing would agree as well. Of the 250 queries at least 126 must match
  // something.
  EXPECT_GT(queries_with_matches, queries.size() / 2);
}

}  // namespace korvel::planner
