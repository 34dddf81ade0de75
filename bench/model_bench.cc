// The tokenizers, and what the model slots add to the time and memory of the runtime itself. The
// vocabularies are made of the sample texts' own words.
#include <algorithm>
#include <map>

#include <benchmark/benchmark.h>
#include <fmt/ranges.h>
#include <sys/resource.h>

#include "base/testing/temp_dir.h"
#include "index/testing/natural_text.h"
#include "model/onnx_embedder.h"
#include "model/reranker.h"
#include "model/testing/sample_models.h"

namespace korvel::model {
namespace {

// The size of the model that `embed` and `run_plan_alone` share. The reranker's has the same width
// but a single layer.
constexpr size_t WIDTH = 384;
constexpr size_t LAYERS = 6;

const std::vector<std::string>& texts() {
  static const std::vector<std::string> texts = [] {
    std::vector<std::string> texts;
    for (uint64_t number = 0; number < 4096; ++number) texts.push_back(index::natural_text(number));
    return texts;
  }();
  return texts;
}

// The beginnings of the most common words, shortest first, so that each is one letter longer than
// another.
const std::vector<std::string>& pieces() {
  // Counts each beginning of two or more letters in every run of lowercase letters: "the cat"
  // gives "th", "the", "ca" and "cat". Any other character starts a new run, so "Cats" gives "at"
  // and "ats". A beginning is counted whenever a longer one is, so the threshold below can't keep
  // a piece and drop the one it extends.
  static const std::vector<std::string> pieces = [] {
    std::map<std::string, int> counts;
    for (const std::string& text : texts()) {
      std::string piece;
      for (const char c : text) {
        piece = c >= 'a' && c <= 'z' ? piece + c : "";
        if (piece.size() > 1) ++counts[piece];
      }
    }
    // "?" must get id 0, which `unigram` names as its unknown token. Single letters are added here
    // because the count above skips them.
    std::vector<std::string> pieces = {"?"};
    for (char c = 'a'; c <= 'z'; ++c) pieces.emplace_back(1, c);
    for (const auto& [piece, count] : counts) {
      if (count > 2) pieces.push_back(piece);
    }
    // Ids are positions in this list. The sort has to be stable, or "?" could lose its place
    // before the letters, which are just as long.
    std::ranges::stable_sort(pieces, {}, &std::string::size);
    return pieces;
  }();
  return pieces;
}

// The members of a JSON list or object: `member(piece, id)` for each piece that gives any.
std::string for_pieces(auto member) {
  std::vector<std::string> members;
  for (size_t id = 0; id < pieces().size(); ++id) members.push_back(member(pieces()[id], id));
  // A piece for which `member` returns nothing would leave two commas in a row. The others keep
  // the ids they were given.
  std::erase(members, "");
  return fmt::to_string(fmt::join(members, ","));
}

// Each piece appears twice, as the start of a word and, with "##", as its continuation. That is
// why the encoder models are made for 2 * pieces().size() tokens; the two must change together.
std::string word_piece() {
  std::vector<std::string> tokens = pieces();
  for (const std::string& piece : pieces()) tokens.push_back("##" + piece);
  return samples::word_tokenizer(tokens);
}

std::string byte_level_bpe() {
  return fmt::format(
      R"({{"pre_tokenizer": {{"type": "ByteLevel", "add_prefix_space": false}},
          "model": {{"type": "BPE", "unk_token": "?", "vocab": {{{}}}, "merges": [{}]}}}})",
      for_pieces(
          [](const std::string& piece, size_t id) { return fmt::format("\"{}\":{}", piece, id); }),
      for_pieces([](const std::string& piece, size_t) {
        // "the" becomes the merge "th e", whose left side is itself a piece. Shorter pieces come
        // first, so a merge is listed after the one that makes its left side. Single letters need
        // none.
        return piece.size() == 1
                   ? ""
                   : fmt::format("\"{} {}\"", piece.substr(0, piece.size() - 1), piece.back());
      }));
}

std::string unigram() {
  return fmt::format(
      R"({{"normalizer": {{"type": "NFKC"}}, "pre_tokenizer": {{"type": "Metaspace", "replacement": "▁"}},
          "model": {{"type": "Unigram", "unk_id": 0, "vocab": [{}]}}}})",
      for_pieces([](const std::string& piece, size_t) {
        // Longer pieces score a little lower, but one piece still beats its parts: "the" has -8,
        // while "th" and "e" have -7 and -6, together -13.
        return fmt::format("[\"{}\",-{}]", piece, 5 + piece.size());
      }));
}

void tokenize(benchmark::State& state, std::string (*definition)()) {
  const Tokenizer tokenizer = load_tokenizer(definition()).value();
  size_t bytes = 0;
  for (size_t i = 0; state.KeepRunning(); ++i) {
    const std::string_view text = texts()[i % texts().size()];
    benchmark::DoNotOptimize(tokenizer.encode({&text, 1}).value());
    bytes += text.size();
  }
  state.SetBytesProcessed(bytes);
}
BENCHMARK_CAPTURE(tokenize, word_piece, word_piece);
BENCHMARK_CAPTURE(tokenize, byte_level_bpe, byte_level_bpe);
BENCHMARK_CAPTURE(tokenize, unigram, unigram);

// Made once: that takes seconds, and a benchmark is called several times.
const samples::Artifact& encoder() {
  static const samples::Artifact artifact = {
      samples::encoder_model(2 * pieces().size(), WIDTH, LAYERS, false), word_piece(), WIDTH};
  return artifact;
}

template <typename Slot>
Slot load(const samples::Artifact& artifact) {
  // This object is gone when the function returns, so a slot must not need the directory after
  // load().
  base::TempDir directory;
  return Slot::load(artifact.write(directory.path())).value();
}

std::string_view query() { return std::string_view(texts()[0]).substr(0, 60); }

void embed(benchmark::State& state) {
  // One embedder serves all threads and all runs, so the run with 8 threads measures concurrent
  // calls on the same object.
  static const OnnxEmbedder embedder = load<OnnxEmbedder>(encoder());
  const std::string_view text = query();
  for (auto _ : state) benchmark::DoNotOptimize(embedder.embed({&text, 1}).value());
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(embed)->Threads(1)->Threads(8)->UseRealTime();

// The share of `embed` that is the runtime's.
void run_plan_alone(benchmark::State& state) {
  static const OnnxPlan plan = load_plan(encoder().model).value();
  const std::string_view text = query();
  // The text is encoded once, ahead of the loop, whereas `embed` hands over the text itself in
  // each iteration.
  const EncodedBatch batch =
      load_tokenizer(encoder().tokenizer).value().encode({&text, 1}).value().batch(0, 1);
  const NamedInput inputs[] = {{"input_ids", batch.input_ids}};
  for (auto _ : state) benchmark::DoNotOptimize(run_plan(plan, 1, batch.seq, inputs).value());
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(run_plan_alone)->UseRealTime();

void rerank_1000_long_passages(benchmark::State& state) {
  const auto reranker =
      load<Reranker>({samples::encoder_model(2 * pieces().size(), WIDTH, 1, true), word_piece()});
  const std::string passage = fmt::to_string(fmt::join(std::span(texts()).first(20), " "));
  // A thousand views of the same string, which must outlive them.
  const std::vector<std::string_view> passages(1000, passage);
  for (auto _ : state) benchmark::DoNotOptimize(reranker.rerank(query(), passages).value());
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  // On Linux ru_maxrss is in KiB. It is the peak of the whole process so far, with the loading of
  // the model and any benchmarks that ran before; run this one alone to get its own figure.
  state.counters["peak_MiB"] = usage.ru_maxrss / 1024;
}
BENCHMARK(rerank_1000_long_passages)->Unit(benchmark::kSecond)->Iterations(1);

}  // namespace
}  // namespace korvel::model
