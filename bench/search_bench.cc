// Searches over a segment of 50,000 documents in memory: finding the documents of a query.
// Items are documents found; `allocations` counts those of one whole search.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <new>
#include <random>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>

#include "dsl/cqp_parser.h"
#include "dsl/lucene_parser.h"
#include "index/index_segment.h"
#include "planner/unit_lowering.h"

namespace {

// Counts the calls of the replaced global operator new, from any thread of the process. A
// benchmark parses one query, then over and over lowers it for the shared segment and walks
// through the documents it finds, and reads this counter before and after each search. Memory
// taken directly from malloc isn't counted.
std::atomic<uint64_t> allocation_count;

}  // namespace

// Not inlined: the compiler would take the halves for a mismatch.
[[gnu::noinline]] void* operator new(size_t size) {
  allocation_count.fetch_add(1, std::memory_order_relaxed);
  if (void* memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
// Both forms must free what malloc gave, so they are replaced together with operator new.
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace korvel::planner {
namespace {

constexpr size_t DOCUMENTS = 50'000;
constexpr size_t VOCABULARY = 40'000;

// Words w0, w1, ... by falling frequency, as in natural text; sentences of fifteen words.
index::IndexSegment make_segment() {
  // A fixed seed, so that every run searches the same texts.
  std::mt19937 random(11);
  std::vector<index::IndexDocument> documents(DOCUMENTS);
  for (size_t i = 0; i < documents.size(); ++i) {
    documents[i].identity = {1, i};
    std::string& text = documents[i].text;
    for (size_t words = 50 + random() % 300; words > 0; --words) {
      const double uniform = std::generate_canonical<double, 32>(random);
      // The logarithm of the rank is evenly spread: 0 gives w0, 0.5 gives w199, and about one word
      // in fifteen is w0. The power is at least 1, so the subtraction can't wrap around.
      const auto rank = static_cast<size_t>(std::pow(double{VOCABULARY}, uniform)) - 1;
      // The count runs down, so a full stop at remainder 1 is followed by a capital at remainder
      // 0. A text of 50 words opens with a sentence of five, and the last word always ends one.
      text += (words % 15 == 0 ? "W" : "w") + std::to_string(rank) + (words % 15 == 1 ? ". " : " ");
    }
  }
  return index::SegmentBuilder::build(std::move(documents), 4);
}

// Built at the first call and kept for all queries. The reader is made from the segment, so the
// segment comes first and is destroyed last.
const index::MemoryUnitReader& unit() {
  static const index::IndexSegment segment = make_segment();
  static const index::MemoryUnitReader reader(segment);
  return reader;
}

struct Query {
  const char* name;
  const char* text;
  // Chooses the parser: Lucene syntax if true, else CQP.
  bool lucene = false;
};

constexpr Query QUERIES[] = {
    {"term", R"([word="w9"])"},
    {"common phrase", R"("w0 w1")"},
    {"phrase with a rare word", R"("w0 w900")"},
    {"long phrase", R"("w0 w1 w2 w0")"},
    {"near", R"([word="w3"] []{0,5} [word="w8"])"},
    {"near within sentence", R"([word="w3"] []{0,5} [word="w8"] within sentence)"},
    {"phrase within sentence", R"("w0 w1" within sentence)"},
    {"gap", R"([word="w3"] []{1,5} [word="w8"])"},
    {"wide gap", R"([word="w3"] []{1,32} [word="w8"])"},
    {"gap within sentence", R"([word="w3"] []{1,5} [word="w8"] within sentence)"},
    {"word after another one", R"([word="w5"] [word!="w0"])"},
    {"pattern of 1000 words", R"([word="w3[0-9]{3}"])"},
    {"any", R"([])"},
    {"some of three words", "w2 w9 w300", true},
    {"all of three words", "+w2 +w9 +w300", true},
    {"without a phrase", R"(+w9 -"w0 w1")", true},
};

void find_documents(benchmark::State& state) {
  const Query& query = QUERIES[state.range(0)];
  const dsl::QueryNode tree =
      query.lucene ? dsl::lucene::parse(query.text).value() : dsl::cqp::parse(query.text).value();
  // Builds the segment now, or the first search would be timed with it.
  unit();
  int64_t found = 0;
  uint64_t allocations = 0;
  for (auto _ : state) {
    // Lowering counts as part of the search, in time and in allocations; parsing doesn't. The
    // figure kept is that of the last iteration.
    const uint64_t before = allocation_count.load();
    const auto lowered = lower_unit_query(unit(), tree);
    algebra::WindowStream& stream = *lowered->stream;
    for (uint32_t doc = stream.seek_doc(0); doc != algebra::NO_DOCUMENT;
         doc = stream.seek_doc(doc + 1)) {
      ++found;
    }
    allocations = allocation_count.load() - before;
  }
  state.SetLabel(query.name);
  // The sum over all iterations, divided back to the documents of one search.
  state.counters["found"] = static_cast<double>(found / state.iterations());
  state.counters["allocations"] = static_cast<double>(allocations);
}
// Both ends of the range are included, hence the minus one. A query added to the array is run
// without a change here.
BENCHMARK(find_documents)->DenseRange(0, std::size(QUERIES) - 1)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace korvel::planner
