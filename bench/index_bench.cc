// Text analysis, segment building and scoring; bytes are those of the text.
#include <algorithm>
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>

#include "index/analyzer.h"
#include "index/index_segment.h"
#include "index/proximity_scorer.h"
#include "index/score.h"
#include "index/structure_index.h"
#include "index/unit_reader.h"

namespace korvel::index {
namespace {

constexpr size_t VOCABULARY = 60'000;

// The fixed seed gives the same words in every process. Words are not checked for repeats, so
// there may be fewer than VOCABULARY different ones.
const std::vector<std::string>& vocabulary() {
  static const std::vector<std::string> words = [] {
    std::mt19937 random(7);
    std::vector<std::string> made(VOCABULARY);
    for (std::string& word : made) {
      // 2 + (0 to 3) + (0 to 4) gives lengths from 2 to 9.
      for (size_t length = 2 + random() % 4 + random() % 5; length > 0; --length) {
        // The smaller of two draws favors the front of the string: the first letter comes up in 51
        // of 676 cases, the last in 1 of 676.
        word += "etaoinshrdlucmfwypvbgkjqxz"[std::min(random() % 26, random() % 26)];
      }
    }
    return made;
  }();
  return words;
}

// Words drawn by rank as in natural text, with sentences, paragraphs and a heading now and then.
std::string make_text(uint32_t seed, size_t bytes) {
  std::mt19937 random(seed);
  std::string text;
  for (size_t words = 0; text.size() < bytes; ++words) {
    // Also true for word 0, so every text that is not empty starts with a heading.
    if (words % 400 == 0) text += "\n\n## Section " + std::to_string(words / 400) + "\n\n";
    const double uniform = std::generate_canonical<double, 32>(random);
    // The logarithm of the rank is uniform, which makes low ranks frequent. A draw of 0.5 gives
    // 60,000^0.5 = 244.9, so rank 243: about half of all words come from the first 244. The power
    // is at least 1, so subtracting 1 cannot go below zero.
    const auto rank = static_cast<size_t>(std::pow(double{VOCABULARY}, uniform)) - 1;
    const size_t start = text.size();
    text += vocabulary()[rank];
    // Sentences have 14 words: a capital on word 0, a comma after word 6, a full stop after word
    // 13. Subtracting 32 makes a capital only because the vocabulary is all lower-case ASCII.
    if (words % 14 == 0) text[start] = static_cast<char>(text[start] - 32);
    text += words % 14 == 13 ? ".\n" : words % 14 == 6 ? ", " : " ";
  }
  return text;
}

const std::string& sample() {
  static const std::string text = make_text(1, 1 << 20);
  return text;
}

void analyze_text(benchmark::State& state) {
  const std::string& text = sample();
  // Kept across iterations, so that memory it has already grown can be used again.
  TokenList tokens;
  for (auto _ : state) {
    analyze::analyze(static_cast<uint32_t>(state.range(0)), text, tokens);
    benchmark::DoNotOptimize(tokens.size());
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * sample().size()));
}
BENCHMARK(analyze_text)->ArgName("version")->Arg(4)->Arg(5);

void build_structures(benchmark::State& state) {
  // Analyzed once, before the loop: the tokens must belong to the very text that build() is given.
  const TokenList tokens = analyze::analyze(4, sample());
  for (auto _ : state) benchmark::DoNotOptimize(structure::build(sample(), tokens));
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * sample().size()));
}
BENCHMARK(build_structures);

// On all cores. The second number is the size of one document.
void build_segment(benchmark::State& state) {
  const auto doc_bytes = static_cast<size_t>(state.range(0));
  // 32 MiB of text whatever the size of a document: 32,768 documents of 1 KiB or 2,048 of 16 KiB.
  std::vector<IndexDocument> docs((size_t{32} << 20) / doc_bytes);
  std::vector<const IndexDocument*> references;
  for (size_t i = 0; i < docs.size(); ++i) {
    docs[i].text = make_text(static_cast<uint32_t>(i), doc_bytes);
    docs[i].identity = {1, i};
    // The pointers hold because docs has its full size from the start and is not moved afterwards.
    references.push_back(&docs[i]);
  }
  for (auto _ : state) benchmark::DoNotOptimize(SegmentBuilder::build(references, 4));
  // Counts the size asked for; make_text() ends on a whole word and goes slightly over it.
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * docs.size() * doc_bytes));
}
BENCHMARK(build_segment)
    ->ArgName("doc_bytes")
    ->Arg(1 << 10)
    ->Arg(1 << 14)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// The values are the benchmark's arguments, and DenseRange runs from the first to the last, so a
// new way of scoring belongs between the two.
enum Scoring { WHOLE, BY_SECTION, BY_SECTION_KEEPING_THE_SCORER };

// Three frequent words over documents of 16 KiB; items are documents.
void score_documents(benchmark::State& state) {
  std::vector<IndexDocument> docs(256);
  for (size_t i = 0; i < docs.size(); ++i) {
    docs[i].text = make_text(static_cast<uint32_t>(i), 1 << 14);
    docs[i].identity = {1, i};
  }
  const IndexSegment segment = SegmentBuilder::build(std::move(docs), 4);
  const MemoryUnitReader unit(segment);
  const std::vector<std::string> terms = {vocabulary()[20], vocabulary()[60], vocabulary()[200]};
  // Set by hand rather than taken from the segment. The count of 4 x 256 = 1,024 documents makes
  // this segment a quarter of the whole.
  PinnedStats stats{.doc_count = 4 * segment.docs.size(),
                    .avg_doc_len = 2500,
                    .avg_passage_len = 600,
                    .dfs = {{terms[0], 200}, {terms[1], 150}, {terms[2], 100}}};
  const auto scoring = static_cast<Scoring>(state.range(0));
  // Created once for all iterations. The other two ways are handed the terms and statistics again
  // on every call.
  ProximityScorer scorer = ProximityScorer::create(terms, stats, {}).value();
  uint32_t docno = 0;
  for (auto _ : state) {
    if (scoring == WHOLE) {
      benchmark::DoNotOptimize(score::bm25(unit, docno, terms, stats, {}));
    } else if (scoring == BY_SECTION) {
      benchmark::DoNotOptimize(score::bm25pff(unit, docno, terms, stats, {}));
    } else {
      std::vector<uint32_t> unused;
      const std::span<const uint32_t> positions[] = {*unit.positions(terms[0], docno, unused),
                                                     *unit.positions(terms[1], docno, unused),
                                                     *unit.positions(terms[2], docno, unused)};
      benchmark::DoNotOptimize(scorer.score(unit, docno, positions));
    }
    // Goes through all documents in turn, from 255 back to 0, so that the result is not that of a
    // single one.
    docno = (docno + 1) % unit.doc_count();
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(score_documents)->ArgName("scoring")->DenseRange(WHOLE, BY_SECTION_KEEPING_THE_SCORER);

}  // namespace
}  // namespace korvel::index
