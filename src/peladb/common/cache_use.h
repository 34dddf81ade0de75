// How a scan treats the blocks that it reads.
#pragma once

#include <cstdint>

namespace peladb {

enum class CacheUse : uint8_t {
  // Blocks stay in the block cache, and a checksum that has held once is not computed again.
  Fill,
  // For whatever rewrites or copies entries. It reads everything once and would wash out what
  // others use again, so it leaves nothing in the cache. And it would give damage a fresh checksum,
  // so it verifies every block and value that it takes from a file.
  Bypass,
};

}  // namespace peladb
