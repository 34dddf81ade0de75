// For tests of what happens when the disk gives back other bytes than it was given.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

#include <gtest/gtest.h>

namespace korvel::storage {

// Makes the first table that is found of the lane unreadable; the second call takes that back.
inline void flip_a_byte_of_the_table(const std::string& directory, std::string_view lane) {
  for (const auto& entry : std::filesystem::recursive_directory_iterator(directory)) {
    const std::filesystem::path& path = entry.path();
    if (!path.parent_path().string().ends_with(lane) || path.extension() != ".klog") continue;
    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    const auto middle = static_cast<std::streamoff>(entry.file_size() / 3);
    const int byte = file.seekg(middle).get();
    file.seekp(middle).put(static_cast<char>(byte ^ 1));
    return;
  }
  FAIL() << "no table of " << lane;
}

}  // namespace korvel::storage
