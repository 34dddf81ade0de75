// When a namespace's writes are acknowledged.
#pragma once

#include <cstdint>
#include <optional>

namespace korvel::server {

enum class CommitMode : uint8_t {
  Memory,  // once they are in the local journal; they reach the bucket soon after
  S3,      // once they are in the bucket
};

// The mode as leases, roots and messages hold it; 0 there means that none is recorded.
constexpr uint8_t commit_mode_tag(CommitMode mode) { return mode == CommitMode::S3 ? 2 : 1; }

constexpr std::optional<CommitMode> commit_mode_of_tag(uint8_t tag) {
  if (tag == commit_mode_tag(CommitMode::Memory)) return CommitMode::Memory;
  if (tag == commit_mode_tag(CommitMode::S3)) return CommitMode::S3;
  return std::nullopt;
}

}  // namespace korvel::server
