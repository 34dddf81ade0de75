// For the benchmarks of whole segments: a store as a node has it, and the peak memory of a step.
#pragma once

#include <cstdint>
#include <fstream>
#include <memory>
#include <string>
#include <string_view>

#include <malloc.h>

#include "base/temp_dir.h"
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

// How far the resident memory of the process has risen, at most, since the object was made.
class PeakMemory {
 public:
  PeakMemory() {
    malloc_trim(0);
    std::ofstream("/proc/self/clear_refs") << "5";  // forgets the peak so far
    before_ = status_bytes("VmRSS:");
  }

  double bytes() const { return status_bytes("VmHWM:") - before_; }

 private:
  static double status_bytes(std::string_view name) {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
      if (line.starts_with(name)) return std::stod(line.substr(name.size())) * 1024;
    }
    return 0;
  }

  double before_;
};

}  // namespace korvel::storage
