// Digests and checksums, one name each for the libraries behind them. Plain functions may be called
// from any thread; a hasher object belongs to one thread at a time.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "base/digest.h"

namespace korvel::base {

ContentDigest blake3(std::string_view bytes);

// BLAKE3 over a sequence of updates. Small updates are collected in the object first, so that
// millions of them cost little more than one large one. That makes the object about 18 KiB: keep
// one and reset() it rather than holding many.
class Blake3 {
 public:
  Blake3() { reset(); }
  Blake3(const Blake3&) = delete;
  Blake3& operator=(const Blake3&) = delete;

  void update(std::string_view bytes) {
    if (bytes.size() > BUFFER_BYTES - buffered_) [[unlikely]] {
      update_large(bytes);
      return;
    }
    if (bytes.empty()) return;
    std::memcpy(buffer_ + buffered_, bytes.data(), bytes.size());
    buffered_ += bytes.size();
  }

  // The digest of everything since the last reset(). More updates may follow.
  ContentDigest finish();
  void reset();

 private:
  // As much as the widest implementation hashes side by side.
  static constexpr size_t BUFFER_BYTES = 16 * 1024;
  static constexpr size_t STATE_BYTES = 1920;

  void update_large(std::string_view bytes);
  void flush();

  size_t buffered_ = 0;
  alignas(16) unsigned char state_[STATE_BYTES];
  char buffer_[BUFFER_BYTES];
};

inline constexpr size_t SHA256_BYTES = 32;

// The raw 32 bytes.
std::string sha256(std::string_view bytes);
std::string hmac_sha256(std::string_view key, std::string_view message);

// SHA-256 over a sequence of updates.
class Sha256 {
 public:
  Sha256();
  ~Sha256();
  Sha256(const Sha256&) = delete;
  Sha256& operator=(const Sha256&) = delete;

  void update(std::string_view bytes);
  // The raw 32 bytes; the object starts afresh.
  std::string finish();

 private:
  void* context_;
};

// CRC-32 of IEEE 802.3, as zlib and gzip use it. Pass the last result as `previous` to go on.
uint32_t crc32(std::string_view bytes, uint32_t previous = 0);

// Seed 0 and the default secret.
uint64_t xxh3_64(std::string_view bytes);

inline constexpr uint64_t FNV1A_64_BASIS = 0xCBF29CE484222325;

constexpr uint64_t fnv1a_64(std::string_view bytes, uint64_t basis = FNV1A_64_BASIS) {
  uint64_t hash = basis;
  for (const char c : bytes) {
    hash ^= static_cast<uint8_t>(c);
    hash *= 0x100000001B3;
  }
  return hash;
}

}  // namespace korvel::base
