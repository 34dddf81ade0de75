// A whole file mapped read-only, for the tables of tiers that back their readers with local files.
// The file must not shrink while it is mapped; table files never change once written.
#pragma once

#include <cstdint>
#include <string_view>
#include <utility>

#include "peladb/common/db_error.h"

namespace peladb {

class MappedFile {
 public:
  // Maps the file and tells the kernel that it will be read soon. The descriptor may be closed
  // afterwards.
  static Result<MappedFile> map(int fd, uint64_t length);

  MappedFile() = default;
  MappedFile(MappedFile&& other) noexcept : bytes_(std::exchange(other.bytes_, {})) {}
  MappedFile& operator=(MappedFile&& other) noexcept {
    std::swap(bytes_, other.bytes_);
    return *this;
  }
  ~MappedFile();

  std::string_view bytes() const { return bytes_; }

 private:
  explicit MappedFile(std::string_view bytes) : bytes_(bytes) {}

  std::string_view bytes_;
};

}  // namespace peladb
