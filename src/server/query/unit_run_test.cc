/*
 * Tests whole runs on small units, comparing rankings, passages and receipts with values worked
 * out by hand or by a plain model. The same documents are laid out as segments, as a tail or as a
 * mix, and the answers must agree. The first tests use a few short documents whose scores can be
 * checked on paper, while LibraryTest uses 240 generated ones to try the legs against filters,
 * damaged storage and streaming.
 */
#include "server/query/unit_run.h"

#include <functional>
#include <random>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "server/query/id_stream.h"
#include "server/query/materialize.h"
#include "server/query/unit_execution.h"
#include "server/testing/unit_fixture.h"
#include "storage/database/range_scan.h"
#include "storage/testing/sample_segment.h"

namespace korvel::server {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Key;
using Documents = std::vector<index::IndexDocument>;

class UnitRunTest : public storage::SharedStorageTest {};

QueryOutcome answer(const UnitFixture& units, const QueryParams& params) {
  auto outcome = units.run(params);
  EXPECT_TRUE(outcome) << outcome.error().message();
  return std::move(outcome).value_or(QueryOutcome{});
}

// "d1 0.4938, ..."
std::string ranking(const QueryOutcome& outcome) {
  std::string text;
  for (const MaterializedHit& hit : outcome.hits) {
    text += fmt::format("{}{} {:.4f}", text.empty() ? "" : ", ", hit.doc_id, hit.score);
  }
  return text;
}

Documents pumps() {
  Documents documents = {test_document(1, "d1", "The red pump leaks oil."),
                         test_document(2, "d2", "A blue pump stands beside an old pump."),
                         test_document(3, "d3", "Nothing to see here.")};
  // Against the query vector {1, 0} these give cosines of 0, 0.7071 and 1, so the vector leg ranks
  // the documents d3, d2, d1.
  documents[0].vector = {0, 1};
  documents[1].vector = {1, 1};
  documents[2].vector = {1, 0};
  return documents;
}

TEST_F(UnitRunTest, ScoresDoNotDependOnWhereTheDocumentsLie) {
  const Documents documents = pumps();
  for (size_t sealed = 0; sealed <= documents.size(); ++sealed) {
    SCOPED_TRACE(fmt::format("{} segments", sealed));
    UnitFixture units(*db_);
    for (size_t i = 0; i < sealed; ++i) units.add_segment(std::span(documents).subspan(i, 1));
    units.set_tail(std::span(documents).subspan(sealed));

    const QueryOutcome pump = answer(units, {.query = R"([word="pump"])"});
    // These are BM25 scores with k1 = 1.2 and b = 0.75. The documents have 5, 8 and 4 words, 17 /
    // 3 on average, and two of the three contain the term, so idf = ln(1 + 1.5 / 2.5) = 0.4700.
    // For d2, with two occurrences, 2 * 2.2 / (2 + 1.2 * (0.25 + 0.75 * 8 / 5.667)) = 1.2323, and
    // times idf that is 0.5792. Statistics taken from one unit alone would change this from layout
    // to layout.
    ASSERT_EQ(ranking(pump), "d2 0.5792, d1 0.4938");
    EXPECT_THAT(pump.analyzed_terms, ElementsAre("pump"));
    EXPECT_EQ(pump.receipt.candidates_examined, 2u);
    // An empty tail is no unit: 0, 1, 2 and 3 segments make 1, 2, 3 and 3 units.
    EXPECT_EQ(pump.receipt.segments_searched, std::min<size_t>(sealed + 1, 3));
    EXPECT_EQ(pump.hits[0].fields, documents[1].fields);
    EXPECT_THAT(pump.hits[0].passages,
                ElementsAre(Passage{.text = "A blue pump stands beside an old pump",
                                    .highlights = {{7, 11}, {33, 37}},
                                    .score = pump.hits[0].score,
                                    .span_start = 1,
                                    .span_end = 8}));
    EXPECT_EQ(ranking(answer(units, {.query = "red pump", .lucene = true})),
              "d1 1.5242, d2 0.5792");
  }
}

TEST_F(UnitRunTest, PassagesCarryTheirHeadingsAndCountBytesFromTheirOwnStart) {
  const Documents documents = {test_document(
      1, "manual", "# Pumps\n\nIntro.\n\n## Care\n\nÖl für the valve, and a valve more.\n")};
  UnitFixture sealed(*db_);
  sealed.add_segment(documents);
  UnitFixture tail(*db_);
  tail.set_tail(documents);
  for (const UnitFixture* units : {&sealed, &tail}) {
    const QueryOutcome outcome = answer(*units, {.terms = {"Valve"}, .omit_fields = true});
    ASSERT_EQ(outcome.hits.size(), 1u);
    EXPECT_EQ(outcome.hits[0].doc_id, "manual");
    EXPECT_THAT(outcome.hits[0].fields, IsEmpty());
    const Passage& best = outcome.hits[0].passages.at(0);
    EXPECT_THAT(best.heading_path, ElementsAre("Pumps", "Care"));
    EXPECT_EQ(best.text, "Öl für the valve, and a valve more");
    // Ö and ü take two bytes each in UTF-8, so the first valve starts at byte 13, though only 11
    // characters precede it.
    EXPECT_THAT(best.highlights, ElementsAre(HighlightSpan{13, 18}, HighlightSpan{26, 31}));
    EXPECT_THAT(answer(*units, {.terms = {"valve"}, .pff = false}).hits.at(0).passages, IsEmpty());
  }
}

// The heading stands above each of the thousand sections, which makes 100 MB of 115 KB.
TEST_F(UnitRunTest, AnAnswerEndsBeforeItOutgrowsWhatItMayHoldOrSend) {
  std::string text = "# " + std::string(100'000, 'h') + "\n";
  for (int i = 0; i < 1000; ++i) text += "## b\nword\n";
  const Documents documents = {test_document(1, "d1", text)};
  UnitFixture sealed(*db_);
  sealed.add_segment(documents);
  UnitFixture tail(*db_);
  tail.set_tail(documents);
  constexpr uint64_t STEP = base::RequestBudget::STEP_BYTES;
  for (const UnitFixture* units : {&sealed, &tail}) {
    // The purse holds far more than the answer may, so here the answer limit ends the run. What is
    // left shows that at most 10 of the 100 steps were taken by then, not the full size of the
    // passages. The second budget has no such limit, and its purse runs out instead.
    base::MemoryPurse purse(100 * STEP);
    base::RequestBudget unsendable(purse);
    unsendable.limit_answer(2 * STEP);
    EXPECT_FALSE(units->run({.terms = {"word"}, .budget = &unsendable}));
    EXPECT_EQ(unsendable.end(), base::RequestBudget::End::AnswerTooLarge);
    EXPECT_GE(purse.left(), 90 * STEP);

    base::MemoryPurse small_purse(10 * STEP);
    base::RequestBudget unaffordable(small_purse);
    EXPECT_FALSE(units->run({.terms = {"word"}, .budget = &unaffordable}));
    EXPECT_EQ(unaffordable.end(), base::RequestBudget::End::OutOfMemory);
    // The same budget is used again: once ended, it must refuse even a query that asks for no
    // passages.
    EXPECT_FALSE(units->run({.terms = {"word"}, .pff = false, .budget = &unaffordable}))
        << "a request that is over searches nothing more";
  }
}

TEST_F(UnitRunTest, AHitIsMaterializedWhereverItsDocumentIs) {
  const Documents documents = pumps();
  UnitFixture units(*db_);
  units.add_segment(std::span(documents).first(2));
  units.set_tail(std::span(documents).last(1));
  const OpenUnits opened = units.open();
  const auto materialize = [&](uint64_t position) {
    // This section lies beyond the few words of the document: its heading and span survive, while
    // text and highlights stay empty.
    const index::ScoredSection past_the_text{.heading_path = {"Kept"}, .first = 50, .last = 60};
    return run::materialize_hits(opened.units, {},
                                 {{.passages = {past_the_text}, .identity = {1, position}}}, false,
                                 nullptr, base::RequestBudget::unlimited());
  };
  const MaterializedHit hit = materialize(3).value().at(0);
  EXPECT_EQ(hit.doc_id, "d3");
  EXPECT_THAT(hit.passages,
              ElementsAre(Passage{.heading_path = {"Kept"}, .span_start = 50, .span_end = 60}));
  EXPECT_EQ(materialize(4).error().message(),
            "internal: merged hit DocVersionId { region_id: 1, log_position: 4 } not found in any "
            "unit — snapshot broke");
}

TEST_F(UnitRunTest, LegsAreFusedAndOnlyTextMatchesHavePassages) {
  const Documents documents = pumps();
  UnitFixture units(*db_);
  units.add_segment(std::span(documents).first(2));
  units.set_tail(std::span(documents).last(1));
  using Weights = std::vector<index::SparseTerm>;
  // These weights take the place of the terms. One occurrence has an impact of 1.6, so oil gives
  // d1 2 * 1.6 = 3.2 and blue gives d2 0.5 * 1.6 = 0.8, while pump counts for nothing.
  const auto weights = std::make_shared<Weights>(Weights{{"blue", 0.5}, {"oil", 2}});
  // A leg alone shows its own scores, also where the absent term leaves only the vector. Two legs
  // are fused by reciprocal rank, 1 / (60 + rank), unless the query says otherwise: d2 is first
  // for pump and second by vector, 1/61 + 1/62 = 0.0325, and d3, found by vector alone, gets 1/61
  // = 0.0164. With fusion 2, scaled scores are added: d2 has 1 for its text and 0.7071 for its
  // vector, and d1 is lowest in both and gets 0.
  const std::pair<QueryParams, std::string> cases[] = {
      {{.vector = {1, 0}}, "d3 1.0000, d2 0.7071, d1 0.0000"},
      {{.terms = {"absent"}, .k = 2, .vector = {1, 0}}, "d3 1.0000, d2 0.7071"},
      {{.terms = {"pump"}, .vector = {1, 0}}, "d2 0.0325, d1 0.0320, d3 0.0164"},
      {{.terms = {"pump"}, .vector = {1, 0}, .fusion = 2}, "d2 1.7071, d3 1.0000, d1 0.0000"},
      {{.terms = {"pump"}, .sparse = true}, "d2 2.6667, d1 1.6000"},
      {{.terms = {"pump"}, .sparse = true, .sparse_terms = weights}, "d1 3.2000, d2 0.8000"},
      {{.terms = {"oil"}, .vector = {1, 0}, .sparse = true}, "d1 0.0323, d3 0.0164, d2 0.0161"},
  };
  for (const auto& [params, expected] : cases) {
    const QueryOutcome outcome = answer(units, params);
    EXPECT_EQ(ranking(outcome), expected);
    // With `sparse` set the terms feed the sparse leg instead, and the absent term is dropped from
    // the plan, so neither case has text matches. The bool below stands for one passage or none.
    const bool has_text_leg = !params.sparse && params.terms == std::vector<std::string>{"pump"};
    for (const MaterializedHit& hit : outcome.hits) {
      EXPECT_EQ(hit.passages.size(), has_text_leg && hit.doc_id != "d3") << expected;
    }
  }
}

TEST_F(UnitRunTest, TheReceiptAccountsForEveryUnit) {
  const Documents documents = pumps();
  UnitFixture units(*db_);
  const std::string first = units.add_segment(std::span(documents).first(1)).base_digest.to_hex();
  units.add_segment(std::span(documents).subspan(1, 1), {.impacts = false});
  units.set_tail(std::span(documents).last(1));
  OpenUnits opened = units.open();
  opened.dropped.push_back({"elsewhere", "not here"});
  const auto receipt_of = [&](const QueryParams& params) {
    return run::run_on_units(units.target(opened), params).value().receipt;
  };
  const auto counts = [](const Receipt& receipt) {
    return std::array{receipt.segments_total, receipt.segments_searched,
                      receipt.segments_skipped_bloom, receipt.segments_dropped};
  };
  // The Bloom check applies to plain terms only, so the query form searches all three units.
  EXPECT_THAT(counts(receipt_of({.query = R"("oil")"})), ElementsAre(4, 3, 0, 1));
  // No unit holds this term, so it leaves the plan, nothing is dispatched, and the plain receipt
  // counts every opened unit as searched.
  EXPECT_THAT(counts(receipt_of({.terms = {"nowhere"}})), ElementsAre(4, 3, 0, 1));
  EXPECT_FALSE(receipt_of({.terms = {"oil"}}).explain);

  const Receipt receipt = receipt_of({.terms = {"oil"}, .explain = true});
  // Only the first segment contains oil. The second is skipped, and the tail is searched although
  // it lacks the word.
  EXPECT_THAT(counts(receipt), ElementsAre(4, 2, 1, 1));
  const Explain& explain = receipt.explain.value();
  ASSERT_EQ(explain.units.size(), 3u);
  EXPECT_EQ(explain.units[0].segment, first.substr(0, 16));
  EXPECT_EQ(explain.units[0].outcome, "searched");
  EXPECT_EQ(explain.units[1].outcome, "skipped_bloom");
  EXPECT_EQ(explain.units[2].segment, "tail");
  EXPECT_THAT(explain.phase_us, ElementsAre(Key("resolve"), Key("execute"), Key("materialize")));

  // The segment without impacts has no sparse hits, and is no error.
  EXPECT_EQ(ranking(answer(units, {.terms = {"pump"}, .sparse = true})), "d1 1.6000");
}

TEST_F(UnitRunTest, WithPeersTheTailIsSearchedButDoesNotCountInTheStatistics) {
  const Documents documents = pumps();
  UnitFixture units(*db_);
  units.add_segment(documents);
  units.set_tail(Documents{test_document(4, "d4", "pump valve")});
  const OpenUnits opened = units.open();
  SearchTarget target = units.target(opened);
  // The statistics now cover the segment alone, so the scores are those of three documents,
  // although a fourth contains pump. d4 is a hit too, hence the comparison with a substring.
  target.tail_in_statistics = false;
  EXPECT_THAT(ranking(run::run_on_units(target, {.terms = {"pump"}}).value()),
              HasSubstr("d2 0.5792, d1 0.4938"));
  // valve occurs in no sealed document, and its count of 0 must not remove it from the plan.
  EXPECT_EQ(run::run_on_units(target, {.terms = {"valve"}})->hits.size(), 1u);
}

TEST_F(UnitRunTest, AUnitNeverScoresATermThatTheStatisticsLack) {
  UnitFixture units(*db_);
  units.set_tail(pumps());
  const coordinator::UnitQuery plan{.terms = {"pump"}, .k = 1};
  // Without any statistics the context can still be constructed, and the error comes from
  // execute_unit.
  const index::PinnedStats stats;
  ProberCache probers(0);
  const query::UnitExecContext context(plan, stats, query::HitScope::Unit, {}, probers);
  EXPECT_TRUE(context.execute_unit(units.open().units[0], std::nullopt)
                  .error()
                  .is<coordinator::DispatchError::TermNotPinned>());
}

// A library with fields and vectors, in the shapes that a namespace takes over time.
class LibraryTest : public UnitRunTest {
 protected:
  static constexpr size_t DOCUMENTS = 240;
  // Used as nprobe. It exceeds the number of documents, so that a search through the index misses
  // nothing and must equal a full scan.
  static constexpr uint64_t EVERY_LEAF = 1000;
  static constexpr TestChannels WITH_INDEX{.ivf_min_vectors = 1};

  LibraryTest() {
    std::mt19937 random(5);
    for (size_t i = 0; i < DOCUMENTS; ++i) {
      index::IndexDocument& document = documents_[i];
      // Log positions start at 1, so a test gets back to i by subtracting 1.
      document.identity = {1, i + 1};
      // The ids are not unique: doc17 is both document 17 and document 217, so hits must be told
      // apart by identity.
      document.fields.set("doc_id", fmt::format("doc{}", i % 200));
      document.fields.set("shelf", fmt::to_string(i % 7));
      // Equal numbers in different spellings.
      if (i % 10 != 0) document.fields.set("year", fmt::format("{:0{}}", 1990 + i % 20, 4 + i % 3));
      document.vector = random_vector(random);
    }
    vector_ = random_vector(random);
    shuffled_ = documents_;
    std::ranges::shuffle(shuffled_, random);
  }

  static std::vector<float> random_vector(std::mt19937& random) {
    std::vector<float> values(16);
    for (float& value : values) value = std::normal_distribution<float>()(random);
    return values;
  }

  // One query for each way of finding hits.
  std::vector<QueryParams> legs() const {
    return {{.query = "water night", .lucene = true},
            {.query = R"("the" []{0,2} "of")"},
            {.terms = {"water", "night"}},
            {.terms = {"water", "night"}, .pff = false},
            {.terms = {"of", "the"}, .selection = coordinator::SelectionKind::SameSentence},
            {.vector = vector_, .nprobe = EVERY_LEAF},
            {.terms = {"water", "night"}, .sparse = true}};
  }

  Documents documents_ = planner::sample_documents(DOCUMENTS, 3);
  Documents shuffled_;
  std::vector<float> vector_;
};

TEST_F(LibraryTest, EveryLegObeysEveryFilterBeforeAndAfterASeal) {
  // Four shapes of the same library: the tail only, one segment, one shuffled segment with a
  // vector index, and a mix of 100, 80 and 60 documents.
  UnitFixture tail(*db_), sealed(*db_), merged(*db_), mixed(*db_);
  tail.set_tail(documents_);
  sealed.add_segment(documents_);
  merged.add_segment(shuffled_, WITH_INDEX);
  mixed.add_segment(std::span(documents_).first(100), WITH_INDEX);
  mixed.add_segment(std::span(documents_).subspan(100, 80));
  mixed.set_tail(std::span(documents_).subspan(180));
  for (UnitFixture* units : {&tail, &sealed, &merged, &mixed}) {
    units->set_schema("int64 year = 1; string shelf = 2;");
  }

  // `admits` states each restriction as a rule on i. A year compares as a number: 1993 finds
  // documents 3, 23 and 43, stored as 1993, 001993 and 01993. A shelf is a string, so 03 finds
  // nothing. The range without bounds admits whatever has a year. The last range excludes 1995 and
  // includes 2005, so i % 20 runs from 6 to 15, without 10, which has no year.
  const struct {
    std::vector<coordinator::FieldFilter> filters;
    std::vector<RangeFilter> ranges;
    std::function<bool(size_t)> admits;
  } restrictions[] = {
      {{{"shelf", "3"}}, {}, [](size_t i) { return i % 7 == 3; }},
      {{{"shelf", "03"}}, {}, [](size_t) { return false; }},
      {{{"doc_id", "doc17"}}, {}, [](size_t i) { return i % 200 == 17; }},
      {{{"year", "1993"}}, {}, [](size_t i) { return i % 20 == 3; }},
      {{}, {{"year"}}, [](size_t i) { return i % 10 != 0; }},
      {{{"shelf", "1"}},
       {{"year", "1995", "2005", false, true}},
       [](size_t i) { return i % 7 == 1 && i % 10 != 0 && i % 20 > 5 && i % 20 <= 15; }},
  };
  constexpr size_t K = 4;
  for (QueryParams params : legs()) {
    params.k = DOCUMENTS;
    // The model ranks everything without a filter and then keeps the first K hits that the rule
    // admits. A run can match it only if filters leave scores and order alone and act before the
    // cut to k.
    const std::vector<MaterializedHit> everything = answer(tail, params).hits;
    ASSERT_GT(everything.size(), 10 * K);
    params.k = K;
    for (const auto& restriction : restrictions) {
      std::vector<MaterializedHit> expected;
      for (const MaterializedHit& hit : everything) {
        if (expected.size() < K && restriction.admits(hit.identity.log_position - 1)) {
          expected.push_back(hit);
        }
      }
      params.filters = restriction.filters;
      params.ranges = restriction.ranges;
      for (const UnitFixture* units : {&tail, &sealed, &merged, &mixed}) {
        const QueryOutcome outcome = answer(*units, params);
        EXPECT_TRUE(outcome.hits == expected)
            << "restriction " << &restriction - restrictions << ": " << ranking(outcome)
            << " in place of " << ranking({.hits = expected});
      }
    }
  }
}

TEST_F(LibraryTest, UnderADamagedLaneAQueryFailsOrIsRight) {
  std::vector<QueryParams> queries = legs();
  queries.push_back({.terms = {"water"}, .filters = {{"shelf", "3"}}});
  queries.push_back({.terms = {"water"}, .filters = {{"doc_id", "doc17"}}});
  queries.push_back({.query = R"("water")", .ranges = {{"year", "2000"}}});
  const auto fill = [&](UnitFixture& units) {
    units.set_schema("int64 year = 1;");
    return std::array{units.add_segment(std::span(shuffled_).first(150), WITH_INDEX).segment,
                      units.add_segment(std::span(shuffled_).subspan(150)).segment};
  };
  UnitFixture healthy(*db_);
  fill(healthy);

  for (const std::string_view lane : storage::DATA_CFS) {
    UnitFixture damaged(*db_);
    const auto segments = fill(damaged);
    for (const storage::SegmentRef& segment : segments) db_->evict_segment(segment);
    damaged.open();  // a segment that doesn't open is dropped, and no query sees it
    const peladb::ColumnFamilyRef family = db_->data_cf(lane);
    for (const storage::SegmentRef& segment : segments) {
      auto scan = storage::scan_range(*db_, family, storage::keys::segment_range(segment));
      for (; scan.valid(); scan.next()) {
        // Cut to half its length, a value is still present but incomplete, and a reader must
        // notice that rather than take it for a shorter one.
        ASSERT_TRUE(
            db_->write(family, scan.key(), scan.value().substr(0, scan.value().size() / 2)));
      }
    }
    size_t failures = 0;
    for (const QueryParams& params : queries) {
      const auto outcome = damaged.run(params);
      failures += !outcome;
      // Either result will do as long as no wrong hits come back: a query that never touches the
      // damage may still succeed.
      EXPECT_TRUE(!outcome || outcome->hits == answer(healthy, params).hits)
          << lane << ", query " << &params - queries.data();
    }
    // Without a single failure the loop would have proved nothing about this lane.
    EXPECT_GT(failures, 0u) << lane << " is never read";
  }
}

TEST_F(LibraryTest, AnUnboundedStreamHandsOverOneUnitAtATime) {
  UnitFixture units(*db_);
  units.add_segment(std::span(shuffled_).first(150));
  // No query here matches this unit, but its list must still be handed over, empty.
  units.add_segment(Documents{test_document(1000, "other", "nothing")});
  units.set_tail(std::span(shuffled_).subspan(150));
  const OpenUnits opened = units.open();

  for (QueryParams params : legs()) {
    if (params.sparse || !params.vector.empty()) continue;
    params.filters = {{"shelf", "2"}};
    params.k = DOCUMENTS;
    // The ranked hits, put into the order of units and docnos.
    std::vector<std::vector<IdScore>> expected(opened.units.size());
    const std::vector<MaterializedHit> ranked = answer(units, params).hits;
    for (size_t unit = 0; unit < opened.units.size(); ++unit) {
      const index::UnitReader& reader = opened.units[unit].reader();
      for (uint32_t docno = 0; docno < reader.doc_count(); ++docno) {
        const auto hit =
            std::ranges::find(ranked, *reader.identity(docno), &MaterializedHit::identity);
        if (hit != ranked.end())
          expected[unit].push_back({hit->doc_id, static_cast<float>(hit->score)});
      }
    }
    ASSERT_GT(expected[0].size(), 1u);

    params.id_order = IdOrder::DocnoAscending;
    const auto bounded = run::run_on_units(units.target(opened), params, run::HitDetail::IdsOnly);
    EXPECT_EQ(bounded->hits.at(1).doc_id, expected[0][1].doc_id);
    EXPECT_EQ(bounded->hits.back().doc_id, expected[2].back().doc_id);
    EXPECT_THAT(bounded->hits[0].passages, IsEmpty());

    // With k = 0 the stream has no limit and hands over one list for each unit.
    params.k = 0;
    // The larger count comes first, since `expected` is cut down to the count and would not get
    // its contents back.
    for (const size_t lists_wanted : {3, 1}) {
      std::vector<std::vector<IdScore>> lists;
      const auto receipt =
          run::stream_matches(units.target(opened), params, [&](std::vector<IdScore> pairs) {
            lists.push_back(std::move(pairs));
            // Returning false stops the stream, so with one list wanted the first is also the
            // last.
            return lists.size() < lists_wanted;
          });
      ASSERT_TRUE(receipt) << receipt.error().message();
      EXPECT_EQ(receipt->segments_searched, 3u);
      expected.resize(lists_wanted);
      EXPECT_EQ(lists, expected);
    }
  }
}

}  // namespace
}  // namespace korvel::server
