// For tests of what happens when the disk gives back other bytes than it was given.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

#include <gtest/gtest.h>

#include "base/file.h"

namespace korvel::storage {

// The key file of the lane's first table that has `text` in it.
inline std::filesystem::path table_of_lane(const std::string& directory, std::string_view lane,
                                           std::string_view text = {}) {
  for (const auto& entry : std::filesystem::recursive_directory_iterator(directory)) {
    const std::filesystem::path& path = entry.path();
    if (!path.parent_path().string().ends_with(lane) || path.extension() != ".klog") continue;
    if (base::read_file(path.string()).value().contains(text)) return path;
  }
  ADD_FAILURE() << "no such table of " << lane;
  return {};
}

// Damages the table; the second call takes that back.
inline void flip_a_byte_of(const std::filesystem::path& table) {
  std::fstream file(table, std::ios::in | std::ios::out | std::ios::binary);
  const auto middle = static_cast<std::streamoff>(std::filesystem::file_size(table) / 3);
  const int byte = file.seekg(middle).get();
  file.seekp(middle).put(static_cast<char>(byte ^ 1));
}

}  // namespace korvel::storage
