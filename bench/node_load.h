// The documents and queries of the benchmarks that drive whole nodes, and how they look at one.
#pragma once

#include <chrono>
#include <cstdint>
#include <fstream>
#include <random>
#include <stdexcept>
#include <string>

#include <fmt/format.h>

#include "base/env_text.h"
#include "base/number_text.h"
#include "base/text.h"
#include "index/testing/natural_text.h"
#include "node.h"

namespace korvel::tests {

using Clock = std::chrono::steady_clock;

inline double seconds_since(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// Text that parse_u64() does not accept counts as not given.
inline uint64_t text_count_or(uint64_t usual) {
  return base::parse_u64(base::env_text("KORVEL_BENCH_TEXTS").value_or("")).value_or(usual);
}

class TextsFile {
 public:
  // Writes one JSON object per line, with ids from doc-0 on. The stream is local, so the file is
  // closed and complete before ingest_into() can pass on its path.
  explicit TextsFile(uint64_t count) {
    std::ofstream file(path_);
    for (uint64_t i = 0; i < count; ++i) {
      file << fmt::format("{{\"doc_id\": \"doc-{}\", \"text\": {}}}\n", i,
                          base::quoted(index::natural_text(i, TEXT_BYTES)));
    }
  }

  // Into its namespace "docs".
  void ingest_into(const Node& node) const {
    const Outcome outcome = node.run({"ingest", "--namespace", "docs", path_});
    if (outcome.status != 0) throw std::runtime_error(outcome.err);
  }

 private:
  static constexpr size_t TEXT_BYTES = 430;

  // Must stay ahead of `path_`, whose initializer uses it.
  const base::TempDir directory_;
  const std::string path_ = directory_.file("texts.jsonl");
};

// A common one, a middling one and a rare one.
inline v1::QueryRequest three_words(std::mt19937_64& random) {
  v1::QueryRequest request;
  request.set_namespace_("docs");
  // Each word is drawn evenly from the ranks below its limit, so the last is usually rare, but
  // falls among the first 100 once in 400 draws.
  for (const uint64_t ranks : {100, 2'000, 40'000})
    request.add_terms(index::natural_word(random() % ranks));
  return request;
}

// VmHWM is the peak resident memory in KiB, and the number is the word after the label. If the
// process is gone, nothing can be read and the result is 0.
inline double peak_memory_mib(Node& node) {
  std::ifstream status(fmt::format("/proc/{}/status", node.process().pid()));
  std::string word;
  while (status >> word && word != "VmHWM:") {
  }
  double kib = 0;
  status >> kib;
  return kib / 1024;
}

}  // namespace korvel::tests
