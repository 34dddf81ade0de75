// For tests that run once with each layout of the logs.
#pragma once

#include <string>

#include <gtest/gtest.h>

#include "peladb/common/options.h"

namespace peladb::test_layouts {

inline auto both() { return testing::Values(WalLayout::PerColumnFamily, WalLayout::Unified); }

inline std::string name(const testing::TestParamInfo<WalLayout>& layout) {
  return std::string(to_string(layout.param));
}

// A unified log is rotated as often as that of a family with test_lanes::small_config().
inline Options options(std::string directory, WalLayout layout, SyncMode unified_sync_mode) {
  Options options(std::move(directory));
  options.unified_memtable = layout == WalLayout::Unified;
  options.unified_sync_mode = unified_sync_mode;
  options.unified_write_buffer_size = 20'000;
  return options;
}

}  // namespace peladb::test_layouts
