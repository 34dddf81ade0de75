// For the benchmarks of whole segments: a store as a node has it, and the peak memory of a step.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <fstream>
#include <memory>
#include <string>
#include <string_view>
#include <thread>

#include <malloc.h>

#include "base/testing/temp_dir.h"
#include "index/index_segment.h"
#include "storage/database/storage_db.h"

namespace korvel::storage {

struct NodeStore {
  base::TempDir directory;
  std::shared_ptr<StorageDb> db =
      StorageDb::open({.directory = directory.path(), .compression = "zstd", .data_block_kib = 16})
          .value();
};

inline index::IndexSegment build_index(std::vector<index::IndexDocument> documents) {
  return index::SegmentBuilder::build(std::move(documents), index::ANALYZER_VERSION_DEFAULT);
}

// How far the memory of the process has risen, at most, since the object was made. It is sampled,
// because the kernel's own high-water mark counts the pages of mapped tables too.
class PeakMemory {
 public:
  double bytes() const { return peak_ - before_; }

 private:
  static double anonymous_bytes() {
    constexpr std::string_view NAME = "RssAnon:";
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
      if (line.starts_with(NAME)) return std::stod(line.substr(NAME.size())) * 1024;
    }
    return 0;
  }

  static double bytes_in_use() {
    malloc_trim(0);
    return anonymous_bytes();
  }

  const double before_ = bytes_in_use();
  std::atomic<double> peak_ = before_;
  std::jthread sampler_{[this](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(4))) {
      peak_ = std::max(peak_.load(), anonymous_bytes());
    }
  }};
};

}  // namespace korvel::storage
