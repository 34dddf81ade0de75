/*
 * Maps a file into memory and unmaps it when its owner goes.
 */
#include "peladb/tier/mapped_file.h"

#include <cerrno>

#include <sys/mman.h>

namespace peladb {

Result<MappedFile> MappedFile::map(int fd, uint64_t length) {
  if (length == 0) return MappedFile();  // the system refuses empty mappings
  void* const address = ::mmap(nullptr, length, PROT_READ, MAP_SHARED, fd, 0);
  if (address == MAP_FAILED) return std::unexpected(DbError::os(errno));
  ::madvise(address, length, MADV_WILLNEED);
  return MappedFile(std::string_view(static_cast<const char*>(address), length));
}

MappedFile::~MappedFile() {
  // Empty bytes mean that nothing is mapped, as after a move or for an empty file.
  if (!bytes_.empty()) ::munmap(const_cast<char*>(bytes_.data()), bytes_.size());
}

}  // namespace peladb
