// Hashing, UTF-8 and token primitives that run once per byte or per token of everything stored.
#include <string>

#include <benchmark/benchmark.h>

#include "base/fork_join.h"
#include "base/hash.h"
#include "base/named_mutex.h"
#include "base/unicode.h"
#include "base/utf8.h"

namespace korvel::base {
namespace {

// Appends whole units, so the text can run past length but never ends inside a UTF-8 character.
// ENGLISH has 45 bytes, so a length of 64 gives 90 bytes and one of 24 gives 45. The unit must not
// be empty unless length is 0, or the loop never ends.
std::string repeated(std::string_view unit, size_t length) {
  std::string text;
  while (text.size() < length) text += unit;
  return text;
}

constexpr std::string_view ENGLISH = "The quick brown fox jumps over the lazy dog. ";
// 14 code points in 25 bytes, with sequences of one, two and three bytes.
constexpr std::string_view MIXED = "Größe 日本語 мир ";

// Takes the real size of the text, not the one asked of repeated(), which may be smaller.
void count_bytes(benchmark::State& state, size_t bytes) {
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * bytes));
}

void blake3_whole(benchmark::State& state) {
  const std::string text = repeated(ENGLISH, static_cast<size_t>(state.range(0)));
  for (auto _ : state) benchmark::DoNotOptimize(blake3(text));
  count_bytes(state, text.size());
}
BENCHMARK(blake3_whole)->Arg(64)->Arg(1 << 20);

// One hasher takes the fields of all iterations, so finish() runs once and its cost is spread over
// them.
void blake3_small_updates(benchmark::State& state) {
  Blake3 hasher;
  const std::string_view field = "8 bytes.";
  for (auto _ : state) hasher.update(field);
  benchmark::DoNotOptimize(hasher.finish());
  count_bytes(state, field.size());
}
BENCHMARK(blake3_small_updates);

void crc32_block(benchmark::State& state) {
  const std::string text = repeated(ENGLISH, 16 * 1024);
  for (auto _ : state) benchmark::DoNotOptimize(crc32(text));
  count_bytes(state, text.size());
}
BENCHMARK(crc32_block);

void xxh3_key(benchmark::State& state) {
  const std::string key = repeated(ENGLISH, 24);
  for (auto _ : state) benchmark::DoNotOptimize(xxh3_64(key));
}
BENCHMARK(xxh3_key);

void validate(benchmark::State& state, std::string_view unit) {
  const std::string text = repeated(unit, 64 * 1024);
  for (auto _ : state) benchmark::DoNotOptimize(is_valid_utf8(text));
  count_bytes(state, text.size());
}
BENCHMARK_CAPTURE(validate, english, ENGLISH);
BENCHMARK_CAPTURE(validate, mixed, MIXED);

// The inner loop stops only when at equals end exactly, so the text must end on a whole character,
// as repeated() ensures.
void classify(benchmark::State& state, std::string_view unit) {
  const std::string text = repeated(unit, 64 * 1024);
  for (auto _ : state) {
    size_t letters = 0;
    const char* const end = text.data() + text.size();
    for (const char* at = text.data(); at != end;)
      letters += is_alphanumeric(next_code_point(at, end));
    benchmark::DoNotOptimize(letters);
  }
  count_bytes(state, text.size());
}
BENCHMARK_CAPTURE(classify, english, ENGLISH);
BENCHMARK_CAPTURE(classify, mixed, MIXED);

// scratch lives outside the loop, so that a buffer it has grown can serve the next iteration.
void lower_case(benchmark::State& state, std::string_view token) {
  std::string scratch;
  for (auto _ : state) benchmark::DoNotOptimize(to_lower_case(token, scratch));
}
BENCHMARK_CAPTURE(lower_case, unchanged, "search");
BENCHMARK_CAPTURE(lower_case, ascii, "Search");
BENCHMARK_CAPTURE(lower_case, accented, "Größe");

// What lock() returns is a temporary that is gone before the next iteration locks again. With one
// thread there is no contention.
void named_mutex(benchmark::State& state) {
  NamedMutex mutex("bench");
  for (auto _ : state) benchmark::DoNotOptimize(mutex.lock());
}
BENCHMARK(named_mutex);

void parallel_for_overhead(benchmark::State& state) {
  for (auto _ : state) parallel_for(64, [](size_t i) { benchmark::DoNotOptimize(i); });
}
// Wall time, because by default only the CPU time of the calling thread would count.
BENCHMARK(parallel_for_overhead)->UseRealTime();

}  // namespace
}  // namespace korvel::base
