/*
 * Checks the search by comparing it with a plain model that scores every match of one index and
 * cuts to k at the end. The same documents are laid out as a tail, as one segment or as many, and
 * each layout must give the model's hits, score bits and passages. Random tests draw a new seed
 * each time and put it into the failure message, so that a failure can be repeated. The remaining
 * tests pin down single rules with small documents: counts for selections, the terms collected
 * from a query text, the limits, and positions too many to keep.
 */
#include "server/query/text_search.h"

#include <array>
#include <map>
#include <set>
#include <thread>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "planner/doc_set.h"
#include "planner/testing/search_oracle.h"
#include "server/query/prober_cache.h"
#include "server/query/unit_run.h"
#include "server/query/unit_statistics.h"
#include "server/query/word_terms.h"
#include "server/testing/ranking_corpus.h"
#include "server/testing/unit_fixture.h"
#include "storage/database/kept_postings.h"
#include "storage/testing/sample_segment.h"

namespace korvel::server::query {
namespace {

using coordinator::SelectionKind;
using index::IndexDocument;
using Terms = std::vector<std::string>;

// One version for building the model's index, for its matchers and for cutting texts into tokens:
// positions agree only if all three do.
constexpr uint32_t ANALYZER = index::ANALYZER_VERSION_DEFAULT;

// For texts that are known to parse; an error is not handled.
dsl::QueryNode parse(const std::string& text, bool lucene) {
  return (lucene ? dsl::lucene::parse(text) : dsl::cqp::parse(text)).value();
}

// Matches and scores every document of one index by the plain functions, and cuts afterwards.
class PlainModel {
 public:
  // `matches` is counted before the cut to k, so it may exceed the number of hits.
  struct Answer {
    std::vector<MaterializedHit> hits;
    uint64_t matches = 0;
  };

  // Groups the docnos by text, so that documents with equal texts are matched and scored once. The
  // keys are views into `segment_`, which is const and lives as long as the map.
  explicit PlainModel(const std::vector<IndexDocument>& documents)
      : segment_(index::SegmentBuilder::build(documents, ANALYZER)) {
    for (uint32_t docno = 0; docno < segment_.docs.size(); ++docno) {
      copies_[segment_.docs[docno].text].push_back(docno);
    }
  }

  // The terms must be the analyzed ones, not the words of the request: they are looked up in the
  // postings as they stand.
  Answer answer(const QueryParams& params, const Terms& terms) {
    const index::PinnedStats stats = statistics(terms);
    const auto query =
        params.query.empty() ? std::nullopt : std::optional(parse(params.query, params.lucene));
    Answer answer;
    for (const auto& [text, docnos] : copies_) {
      // The first copy answers for all documents of the same text. A selection has no query text
      // and is checked against its terms.
      if (!(query ? matches(*query, text) : holds(params.selection, terms, docnos.front())))
        continue;
      const double value = score(docnos.front(), terms, stats, params.pff).score;
      for (const uint32_t docno : docnos) {
        const index::StoredDocument& document = segment_.docs[docno];
        // Checked for each copy, since documents of equal text can differ in their fields.
        if (!passes(params, document.fields)) continue;
        answer.hits.push_back({.doc_id = *document.fields.find(index::DOC_ID_FIELD),
                               .identity = document.identity,
                               .score = value});
      }
    }
    answer.matches = answer.hits.size();
    // Best first, and equal scores by ascending identity. Scores 2, 3, 2 with identities 4, 9, 1
    // give the identities 9, 1, 4.
    std::ranges::sort(answer.hits, {}, [](const MaterializedHit& hit) {
      return std::pair(-hit.score, hit.identity);
    });
    answer.hits.resize(std::min(answer.matches, params.k));
    // Only the hits that are left after the cut need passages. The binary search relies on the
    // segment's documents being ordered by identity, and it finds each one because the identities
    // came from there.
    for (MaterializedHit& hit : answer.hits) {
      const auto document = std::ranges::lower_bound(segment_.docs, hit.identity, {},
                                                     &index::StoredDocument::identity);
      const auto docno = static_cast<uint32_t>(document - segment_.docs.begin());
      hit.passages = score(docno, terms, stats, params.pff).passages;
    }
    return answer;
  }

 private:
  // Taken over the whole index, however many units the search under test has to add up. Needs at
  // least one document and one section, as both averages divide by these counts.
  index::PinnedStats statistics(const Terms& terms) const {
    const index::IndexSegmentStats totals = index::segment_stats(segment_);
    index::PinnedStats stats;
    stats.doc_count = totals.doc_count;
    stats.avg_doc_len = double(totals.total_len) / double(totals.doc_count);
    stats.avg_passage_len = double(totals.sections.length_sum) / double(totals.sections.count);
    for (const std::string& term : terms) stats.dfs[term] = segment_.postings.doc_freq(term);
    return stats;
  }

  // A document without the field fails the filter; without filters every document passes.
  static bool passes(const QueryParams& params, const index::FieldMap& fields) {
    return std::ranges::all_of(params.filters, [&](const coordinator::FieldFilter& filter) {
      const std::string* value = fields.find(filter.field);
      return value != nullptr && *value == filter.value;
    });
  }

  bool matches(const dsl::QueryNode& query, std::string_view text) {
    // Keeps one matcher for each text over all requests, so the text is set only the first time.
    // The key is a view taken from `copies_` and stays valid with it.
    const auto [matcher, is_new] = matchers_.try_emplace(text, ANALYZER);
    if (is_new) matcher->second.set_text(text);
    return !matcher->second.match(query).empty();
  }

  // Decides a selection from the tokens of the text alone, without the postings.
  bool holds(SelectionKind kind, const Terms& terms, uint32_t docno) const {
    const index::TokenList list = index::analyze::analyze(ANALYZER, segment_.docs[docno].text);
    std::vector<std::string_view> tokens;
    for (size_t i = 0; i < list.size(); ++i) tokens.push_back(list.text(i));
    if (kind == SelectionKind::Any)
      return std::ranges::find_first_of(tokens, terms) != tokens.end();
    // The terms next to each other and in their order: "pump red" does not hold the phrase "red
    // pump".
    if (kind == SelectionKind::Phrase) return !std::ranges::search(tokens, terms).empty();

    const auto structure = kind == SelectionKind::SameSection ? index::StructureKind::Section
                                                              : index::StructureKind::Sentence;
    std::vector<uint32_t> starts;
    index::structure::starts_of(segment_.structure.spans_of(docno), uint16_t(structure), starts);
    // Multisets, so that a term given twice must also occur twice in the region.
    const std::multiset<std::string_view> wanted(terms.begin(), terms.end());
    std::multiset<std::string_view> region;
    // Positions count from 1. A region grows token by token and is emptied where the next one
    // starts: with starts 1 and 4 and the tokens "red", "a", "b", "pump", the region holds only
    // "pump" at position 4, so "red" and "pump" do not share one. The starts must be ascending for
    // the binary search.
    for (uint32_t position = 1; position <= tokens.size(); ++position) {
      if (std::ranges::binary_search(starts, position)) region.clear();
      region.insert(tokens[position - 1]);
      // The region can become complete only at a wanted token, so the costlier comparison is made
      // only there.
      if (wanted.contains(tokens[position - 1]) && std::ranges::includes(region, wanted))
        return true;
    }
    return false;
  }

  MaterializedHit score(uint32_t docno, const Terms& terms, const index::PinnedStats& stats,
                        bool pff) const {
    // Plain BM25 scores the document as a whole and gives no passages.
    if (!pff) return {.score = index::score::bm25(reader_, docno, terms, stats, {}).value()};
    const std::string& text = segment_.docs[docno].text;
    const index::TokenList tokens = index::analyze::analyze(ANALYZER, text);
    const auto sections = index::score::bm25pff(reader_, docno, terms, stats, {}).value();
    // The sections come best first, so the first one gives the document its score; a document
    // without any gets 0.
    MaterializedHit hit{.score = sections.empty() ? 0 : sections.front().score};
    for (const index::ScoredSection& section : sections) {
      // `first` and `last` are positions from 1, both included, while tokens are indexed from 0. A
      // section from 5 to 8 covers the tokens 4 to 7, and its text runs from the start of token 4
      // to the end of token 7.
      const uint32_t begin = tokens.start(section.first - 1);
      const auto headings =
          index::structure::heading_path(segment_.structure.sections_of(docno), section.section);
      Passage passage{.heading_path = {headings.begin(), headings.end()},
                      .text = text.substr(begin, tokens.end(section.last - 1) - begin),
                      .score = section.score,
                      .ordinal = section.section,
                      .span_start = section.first,
                      .span_end = section.last};
      for (size_t i = section.first - 1; i < section.last; ++i) {
        if (std::ranges::find(terms, tokens.text(i)) == terms.end()) continue;
        // Relative to the passage: a token at 40 to 44 of the document, in a passage that begins
        // at 30, is marked at 10 to 14.
        passage.highlights.push_back({tokens.start(i) - begin, tokens.end(i) - begin});
      }
      hit.passages.push_back(std::move(passage));
    }
    return hit;
  }

  const index::IndexSegment segment_;
  // Reads `segment_`, which must therefore be declared before it.
  const index::MemoryUnitReader reader_{segment_};
  std::map<std::string_view, std::vector<uint32_t>> copies_;  // the docnos of each text
  std::map<std::string_view, planner::NaiveMatcher> matchers_;
};

// Mixes query texts and selections, then gives each a random k, scoring and filters. All
// randomness comes from `random`, so the same seed and documents give the same requests.
std::vector<QueryParams> random_requests(std::span<const IndexDocument> documents,
                                         std::mt19937& random) {
  std::vector<planner::SearchQuery> texts = planner::sample_queries();
  std::ranges::move(planner::random_queries(documents, 30, random), std::back_inserter(texts));
  for (size_t i = 0; i < 40; ++i) {
    // Between one word and `most` words.
    const auto words = [&](size_t most) {
      return spaced(random_words(documents, 1 + random() % most, random));
    };
    texts.push_back({words(1), true});
    texts.push_back({words(8), true});
    // A quoted phrase is valid in both languages, so the rounds take turns between them.
    texts.push_back({'"' + words(4) + '"', i % 2 == 0});
  }
  std::vector<QueryParams> requests;
  for (const auto& [text, lucene] : texts) requests.push_back({.query = text, .lucene = lucene});
  for (size_t i = 0; i < 100; ++i) {
    Terms terms = random_words(documents, 1 + random() % 4, random);
    // A quarter of the selections repeat their first term, which covers duplicates; a single term
    // becomes two equal ones.
    if (i % 4 == 0) terms.push_back(terms.front());
    // One term alone is always Any. With more, each of the kinds 0 to 3 is equally likely.
    const auto kind = terms.size() == 1 ? SelectionKind::Any : SelectionKind(random() % 4);
    requests.push_back({.terms = terms, .selection = kind});
  }
  for (QueryParams& request : requests) {
    // Half of the requests ask for 10 hits. The small values make the cut bite early, and 150
    // often exceeds the matches of a rare term or a filter.
    request.k = std::array{1, 3, 10, 10, 10, 150}[random() % 6];
    request.pff = random() % 3 != 0;
    request.omit_fields = true;
    // About one request in five is held to a shelf, and one in fifteen to the "rare" field; both
    // may apply, and then a document must pass both.
    if (random() % 5 == 0) request.filters.push_back({"shelf", std::to_string(random() % 7)});
    if (random() % 15 == 0) request.filters.push_back({"rare", "yes"});
  }
  return requests;
}

std::string describe(const QueryParams& params) {
  return fmt::format("query {}, terms {}, selection {}, k {}, pff {}, {} filters", params.query,
                     spaced(params.terms), int(params.selection), params.k, params.pff,
                     params.filters.size());
}

// For a readable difference: ids and score bits.
std::vector<std::string> ranking_of(std::span<const MaterializedHit> hits) {
  std::vector<std::string> ranking;
  // Hexadecimal floats show a score exactly, so even a difference in the last bit shows up in the
  // comparison.
  for (const auto& hit : hits) ranking.push_back(fmt::format("{} {:a}", hit.doc_id, hit.score));
  return ranking;
}

class TextSearchTest : public storage::SharedStorageTest {
 protected:
  Result<QueryOutcome> run(const UnitFixture& fixture, const QueryParams& params) {
    // Kept in a local, because the run only refers to the opened units.
    const OpenUnits opened = fixture.open();
    return run::run_on_units({.opened = opened, .probers = probers_}, params);
  }

  // Compares the ranking first, for a readable message, and only then the whole hits with their
  // passages. A failed ASSERT leaves just this function, so the callers' loops look at
  // HasFailure() themselves.
  void expect_answer(const UnitFixture& fixture, const QueryParams& params,
                     const PlainModel::Answer& expected) {
    SCOPED_TRACE(describe(params));
    const auto outcome = run(fixture, params);
    ASSERT_TRUE(outcome) << outcome.error().message();
    ASSERT_EQ(ranking_of(outcome->hits), ranking_of(expected.hits));
    EXPECT_TRUE(outcome->hits == expected.hits) << "passages differ";
    const Receipt& receipt = outcome->receipt;
    // The receipt of a selection counts differently: units clip their matches to k or read frames.
    // The checks below hold for query texts alone, which search every segment, read no frames and
    // leave nothing out.
    if (params.query.empty()) return;
    EXPECT_EQ(receipt.candidates_examined, expected.matches);
    EXPECT_EQ(receipt.segments_searched, receipt.segments_total);
    EXPECT_EQ(receipt.frames_read + receipt.frames_skipped, 0U);
    EXPECT_EQ(receipt.omitted_bound, coordinator::NOTHING_OMITTED);
  }

  static std::vector<IndexDocument> documents_of(std::initializer_list<std::string> texts) {
    std::vector<IndexDocument> documents;
    for (const std::string& text : texts) {
      // Numbers begin at 1, so the first text becomes document "d1".
      const size_t number = documents.size() + 1;
      documents.push_back(test_document(number, fmt::format("d{}", number), text));
    }
    return documents;
  }

  // Leaves room for a third of the segments' bases, and for few terms.
  void shrink_caches(const UnitFixture& fixture) {
    // Emptied first, so that the size measured below is that of this fixture's bases and not of
    // what was opened before.
    db_->base_cache().set_budget(0);
    db_->base_cache().set_budget(storage::SegmentBaseCache::DEFAULT_BUDGET_BYTES);
    // Opened only to fill the cache: the budget below is a third of what this brings in.
    fixture.open();
    db_->base_cache().set_budget(db_->base_cache().size_bytes() / 3);
    db_->lane_cache().set_budget(100'000);
  }
  // Undoes both budgets of shrink_caches(), so that what follows runs with the usual room again.
  void restore_caches() {
    db_->base_cache().set_budget(storage::SegmentBaseCache::DEFAULT_BUDGET_BYTES);
    db_->lane_cache().set_budget(storage::LaneCache::DEFAULT_BUDGET_BYTES);
  }

  // Shared by all runs of one test, the concurrent ones included, so that later requests meet what
  // earlier ones left in it.
  ProberCache probers_{1 << 20};
};

TEST_F(TextSearchTest, AnswersAsAModelThatScoresEveryMatch) {
  const uint32_t seed = std::random_device()();
  SCOPED_TRACE(fmt::format("seed {}", seed));
  std::mt19937 random(seed);
  const std::vector<IndexDocument> documents = ranking_corpus(seed);

  UnitFixture tail(*db_);
  tail.set_tail(documents);
  UnitFixture one(*db_);
  one.add_segment(documents);
  UnitFixture many(*db_);
  std::span rest(documents);
  // These sizes add up to 5967 documents, so the corpus must have at least as many; what is left
  // becomes the tail. They range from a single document to thousands, and 128 stands beside 129 to
  // cover both sides of that size.
  for (const size_t size : {1, 2500, 40, 700, 5, 128, 129, 900, 300, 1200, 64}) {
    many.add_segment(rest.first(size));
    rest = rest.subspan(size);
  }
  many.set_tail(rest);

  PlainModel model(documents);
  const std::vector<QueryParams> requests = random_requests(documents, random);
  std::vector<PlainModel::Answer> answers;
  for (const QueryParams& request : requests) {
    // This run supplies the analyzed terms that the model needs. All three layouts, the tail
    // included, are then compared with the model's answer.
    const auto outcome = run(tail, request);
    ASSERT_TRUE(outcome) << describe(request) << ": " << outcome.error().message();
    answers.push_back(model.answer(request, outcome->analyzed_terms));
    for (const UnitFixture* fixture : {&tail, &one, &many}) {
      expect_answer(*fixture, request, answers.back());
    }
    // One failure is enough: the remaining requests would only bury its message.
    if (HasFailure()) return;
  }
  // Guards the test itself: if most requests had 10 matches or fewer, the usual k of 10 would cut
  // nothing and the ranking would hardly be tried.
  EXPECT_GT(std::ranges::count_if(answers, [](const auto& answer) { return answer.matches > 10; }),
            std::ssize(answers) / 2);

  shrink_caches(many);
  {
    // The callers share out the requests by stride: caller 3 takes 3, 11, 19 and so on. Each
    // request runs once, and `requests` and `answers` are only read meanwhile. The threads join at
    // the end of this block, before the caches get their budgets back.
    constexpr size_t CALLERS = 8;
    std::vector<std::jthread> callers;
    for (size_t first = 0; first < CALLERS; ++first) {
      callers.emplace_back([&, first] {
        // Traces belong to a thread, so the seed is named again in each caller.
        SCOPED_TRACE(fmt::format("seed {}", seed));
        for (size_t i = first; i < requests.size(); i += CALLERS) {
          expect_answer(many, requests[i], answers[i]);
        }
      });
    }
  }
  restore_caches();
}

// Grows one fixture in 15 steps of 80 documents, up to 1200, and compares it after each step with
// a model built afresh from the same documents.
TEST_F(TextSearchTest, AnswersAsTheModelBetweenWrites) {
  const uint32_t seed = std::random_device()();
  SCOPED_TRACE(fmt::format("seed {}", seed));
  std::mt19937 random(seed);
  const std::vector<IndexDocument> documents = ranking_corpus(seed);
  const std::vector<QueryParams> requests = random_requests(documents, random);

  UnitFixture fixture(*db_);
  size_t sealed = 0;
  for (size_t count = 80; count <= 80 * 15; count += 80) {
    // Three times in four, all that is not yet in a segment is sealed into one. If 80 is sealed
    // and 160 is not, the tail holds 80 documents; sealing at 240 then makes a segment of 160.
    if (random() % 4 != 0) {
      fixture.add_segment(std::span(documents).subspan(sealed, count - sealed));
      sealed = count;
    }
    // Replaces the tail in either case. Right after sealing the range is empty, so no document is
    // in a segment and in the tail at once.
    fixture.set_tail(std::span(documents).subspan(sealed, count - sealed));
    shrink_caches(fixture);
    PlainModel model({documents.begin(), documents.begin() + static_cast<ptrdiff_t>(count)});
    for (int i = 0; i < 12; ++i) {
      const QueryParams request = requests[random() % requests.size()];
      const auto outcome = run(fixture, request);
      ASSERT_TRUE(outcome) << describe(request) << ": " << outcome.error().message();
      // The terms come from this very run, as they may depend on the documents written so far.
      expect_answer(fixture, request, model.answer(request, outcome->analyzed_terms));
      if (HasFailure()) return;
    }
    restore_caches();
  }
}

// Parameters and statistics under which frequencies bound nothing, and terms that are not those of
// the query's words.
TEST_F(TextSearchTest, RanksAUnitByItselfForWhateverAPeerSends) {
  const std::vector<IndexDocument> documents = planner::sample_documents(300);
  UnitFixture fixture(*db_);
  fixture.add_segment(documents);
  // Must stay alive as long as `unit`, which refers into it.
  const OpenUnits opened = fixture.open();
  const QueryUnit& unit = opened.units.front();
  const dsl::QueryNode query = parse("old pump water", true);

  // A `water_df` of 0 keeps the real count of the documents.
  struct Case {
    Terms terms;
    index::PffParams pff{};
    uint64_t water_df = 0;
  };
  const Terms all = {"old", "pump", "water"};
  // In turn: the plain case, uneven weights, a document frequency far above the 300 documents
  // there are, fewer terms than the query has words, and one term more.
  for (const auto& [terms, pff, water_df] : std::initializer_list<Case>{
           {.terms = all},
           {.terms = all, .pff = {.bm25 = {}, .w_immediate = 9, .w_sentence = 2, .w_title = 3}},
           {.terms = all, .water_df = 100'000},
           {.terms = {"pump"}},
           {.terms = {"engine", "old", "pump", "water"}},
       }) {
    SCOPED_TRACE(fmt::format("{} {} {}", spaced(terms), pff.w_immediate, water_df));
    index::PinnedStats stats = resolve_unit_stats(opened.units, terms).value();
    if (water_df != 0) stats.dfs["water"] = water_df;
    std::vector<index::ScoredHit> expected;
    const auto lowered = planner::lower_unit_query(unit.reader(), query).value();
    // The expected hits come from walking every match of the lowered query and scoring each by the
    // plain function, without any threshold or bound.
    for (const uint32_t docno : planner::doc_set::collect_docnos(*lowered.stream)) {
      const auto passages = index::score::bm25pff(unit.reader(), docno, terms, stats, pff).value();
      // A document can match the query and still hold none of the terms; it then has no passages
      // and counts as a hit with score 0.
      expected.push_back({passages, *unit.reader().identity(docno),
                          passages.empty() ? 0 : passages.front().score, docno});
    }
    index::sort_scored(expected);

    const coordinator::UnitQuery plan{.terms = terms, .query = query, .pff = pff, .k = 20};
    const auto search = TextSearch::create(plan, stats, HitScope::Unit).value();
    UnitFilter filter(unit, plan);
    // Neither the floor nor what the search has seen before takes a hit away.
    ASSERT_TRUE(search->collect_unit_hits(unit, filter, std::nullopt));
    const auto outcome = search->collect_unit_hits(unit, filter, 1000).value();
    // For a query text all matches are counted, though only the best 20 are returned.
    EXPECT_EQ(outcome.scored, expected.size());
    // Also makes sure that the query has at least 20 matches, which the loop below relies on.
    ASSERT_EQ(outcome.hits.size(), plan.k);
    for (size_t i = 0; i < plan.k; ++i) {
      EXPECT_EQ(outcome.hits[i].docno, expected[i].docno);
      EXPECT_EQ(outcome.hits[i].score, expected[i].score);
      EXPECT_EQ(outcome.hits[i].passages.size(), expected[i].passages.size());
    }
  }
}

TEST_F(TextSearchTest, CountsTheHitsOfEachUnitForASelection) {
  UnitFixture fixture(*db_);
  const auto documents = documents_of({"red pump", "red pump", "red pump", "pump red",
                                       "a red pump in a long text", "the red pump, far behind"});
  fixture.add_segment(std::span(documents).first(4));
  fixture.set_tail(std::span(documents).subspan(4));
  QueryParams params{.terms = {"red pump"}, .k = 2, .selection = SelectionKind::Phrase};
  // The segment has three matches, since "pump red" is in the wrong order, and the tail has two.
  // Each unit reports at most k, so with k 2 that makes 2 + 2 = 4.
  EXPECT_EQ(run(fixture, params)->receipt.candidates_examined, 4U);

  // The largest k allowed clips nothing: 3 + 2 = 5.
  params.k = 10'000;
  EXPECT_EQ(run(fixture, params)->receipt.candidates_examined, 5U);
  params.k = 10'001;
  EXPECT_TRUE(run(fixture, params).error().message().contains("top-k exceeded: 10001 > 10000"));
}

// Makes new patterns and a new expander for each call, so no query profits from what an earlier
// one expanded.
Terms terms_of(std::span<const QueryUnit> units, const dsl::QueryNode& query,
               PatternTerms pattern_terms) {
  dsl::QueryPatterns patterns;
  planner::TermExpander expander(patterns);
  return collect_query_terms(units, query, pattern_terms, expander).value();
}

TEST_F(TextSearchTest, CollectsTheTermsThatAQueryTextCanMatch) {
  UnitFixture plain(*db_);
  plain.add_segment(documents_of({"red pumps leak", "blue valve"}));
  plain.set_tail(documents_of({"a pump, a pumpkin"}));
  UnitFixture stemmed(*db_, 5);
  stemmed.set_tail(documents_of({"leaking engines"}));
  std::vector<QueryUnit> units = plain.open().units;
  // Puts units of two fixtures into one list, so that a query word has to be looked up in each
  // unit in the form that unit's texts were indexed in.
  units.push_back(std::move(stemmed.open().units.front()));

  struct Case {
    std::string text;
    bool lucene;
    Terms terms;
  };
  // Terms come out ascending and without duplicates. "zeppelin" is in no unit and drops out, and
  // words under a minus give nothing. "engines leaking" is found as the stems "engin" and "leak",
  // while "pumps" stays whole. The pattern "pump.?" takes at most one more letter, which "pumpkin"
  // exceeds, and "RE." finds "red" because case is ignored. A lemma and an open token give no
  // terms.
  for (const auto& [text, lucene, terms] : std::initializer_list<Case>{
           {"Valve red zeppelin red", true, {"red", "valve"}},
           {"+red -blue -(valve pump)", true, {"red"}},
           {"engines leaking", true, {"engin", "leak"}},
           {"pumps", true, {"pumps"}},
           {R"([word="pump.?" & word!="pumpkin"])", false, {"pump", "pumps"}},
           {R"(a:"blue valve" [word="RE." %c] within sentence)", false, {"blue", "red", "valve"}},
           {R"([lemma="pump"] [])", false, {}},
       }) {
    EXPECT_EQ(terms_of(units, parse(text, lucene), PatternTerms::UpToRefusal), terms) << text;
  }
}

TEST_F(TextSearchTest, StopsCollectingAPatternThatWillBeRefused) {
  std::string text;
  // All 3000 words differ, so a pattern that matches everything expands to 3000 terms.
  for (size_t i = 0; i < 3000; ++i) text += fmt::format("w{} ", i);
  UnitFixture fixture(*db_);
  fixture.add_segment(documents_of({text}));
  const OpenUnits opened = fixture.open();
  const dsl::QueryNode query = parse(R"([word=".*"])", false);
  // One term above the limit of 1024 is enough to know that the query will be refused, so
  // collecting stops there.
  EXPECT_EQ(terms_of(opened.units, query, PatternTerms::UpToRefusal).size(), 1025U);
  EXPECT_EQ(terms_of(opened.units, query, PatternTerms::All).size(), 3000U);
  // The message still gives the full count, not the 1025 at which collecting stops.
  EXPECT_TRUE(run(fixture, {.query = R"([word=".*"])"}).error().message().contains("3000 > 1024"));
}

TEST_F(TextSearchTest, ScoresByPositionsThatAreTooManyToKeep) {
  std::string valves;
  // One more than the maximum, as the loop includes its bound; the "pump valve" after it adds yet
  // another "valve" in the same document.
  for (size_t i = 0; i <= storage::KeptPostings::POSITIONS_MAX; ++i) valves += "valve ";
  // The phrase is in the first two documents; the third has both words in the wrong order and must
  // not match. The second can be matched and scored only if positions are still found when there
  // are too many to keep.
  const auto documents = documents_of(
      {"pump valve", valves + "pump valve", "valve pump", "one", "two", "3", "4", "5", "6", "7"});
  UnitFixture fixture(*db_);
  fixture.add_segment(documents);
  const QueryParams params{.query = R"("pump valve")", .k = 10, .omit_fields = true};
  // The terms are written out because no run has analyzed the query yet.
  const auto expected = PlainModel(documents).answer(params, {"pump", "valve"});
  EXPECT_EQ(expected.matches, 2U);
  expect_answer(fixture, params, expected);
}

}  // namespace
}  // namespace korvel::server::query
