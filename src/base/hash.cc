/*
 * Puts the hashing libraries behind functions that take a string_view. Blake3 keeps the library's
 * hasher as raw bytes beside a buffer of input not yet hashed; flush() hands that buffer over, and
 * finish() calls it first so that no input is missing from the digest. Sha256 owns an OpenSSL
 * context from constructor to destructor and prepares it again after each digest.
 */
#include "base/hash.h"

#include <blake3.h>
#include <libdeflate.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/sha.h>

#define XXH_INLINE_ALL
#include <xxhash.h>

#include "base/assert.h"

namespace korvel::base {

namespace {

blake3_hasher* hasher_in(unsigned char* state) { return reinterpret_cast<blake3_hasher*>(state); }

const unsigned char* unsigned_bytes(std::string_view bytes) {
  return reinterpret_cast<const unsigned char*>(bytes.data());
}

}  // namespace

ContentDigest blake3(std::string_view bytes) {
  blake3_hasher hasher;
  blake3_hasher_init(&hasher);
  blake3_hasher_update(&hasher, bytes.data(), bytes.size());
  ContentDigest digest;
  blake3_hasher_finalize(&hasher, digest.bytes.data(), ContentDigest::SIZE);
  return digest;
}

void Blake3::reset() {
  // Stops the build if the library's state outgrows the bytes set aside for it, which would
  // otherwise spill into the buffer behind them.
  static_assert(sizeof(blake3_hasher) <= STATE_BYTES && alignof(blake3_hasher) <= 16);
  blake3_hasher_init(hasher_in(state_));
  buffered_ = 0;
}

void Blake3::flush() {
  blake3_hasher_update(hasher_in(state_), buffer_, buffered_);
  buffered_ = 0;
}

// The library hashes many chunks side by side only where its position is a multiple of them, so it
// gets whole buffers and whole multiples of a buffer.
void Blake3::update_large(std::string_view bytes) {
  if (buffered_ > 0) {
    // update() comes here only with more bytes than there is room for, so `missing` bytes are
    // there to take. With 16,000 buffered and 20,000 arriving, 384 fill the buffer, 16,384 go
    // straight to the library and 3,232 wait in the buffer.
    const size_t missing = BUFFER_BYTES - buffered_;
    std::memcpy(buffer_ + buffered_, bytes.data(), missing);
    buffered_ = BUFFER_BYTES;
    flush();
    bytes.remove_prefix(missing);
  }
  const size_t direct = bytes.size() - bytes.size() % BUFFER_BYTES;
  if (direct > 0) {
    blake3_hasher_update(hasher_in(state_), bytes.data(), direct);
    bytes.remove_prefix(direct);
  }
  std::memcpy(buffer_, bytes.data(), bytes.size());
  buffered_ = bytes.size();
}

ContentDigest Blake3::finish() {
  // This may hand over a partly filled buffer. The digest doesn't depend on how the input is
  // split, but later updates no longer start at a multiple of the buffer. Finalizing leaves the
  // hasher's state as it is, so updates can go on.
  flush();
  ContentDigest digest;
  blake3_hasher_finalize(hasher_in(state_), digest.bytes.data(), ContentDigest::SIZE);
  return digest;
}

std::string sha256(std::string_view bytes) {
  std::string digest(SHA256_BYTES, '\0');
  SHA256(unsigned_bytes(bytes), bytes.size(), reinterpret_cast<unsigned char*>(digest.data()));
  return digest;
}

std::string hmac_sha256(std::string_view key, std::string_view message) {
  std::string digest(SHA256_BYTES, '\0');
  unsigned length = 0;
  // A null key would mean "the key of the last call" to the library.
  const char* key_bytes = key.empty() ? "" : key.data();
  const unsigned char* done =
      HMAC(EVP_sha256(), key_bytes, static_cast<int>(key.size()), unsigned_bytes(message),
           message.size(), reinterpret_cast<unsigned char*>(digest.data()), &length);
  KORVEL_ASSERT(done != nullptr && length == SHA256_BYTES, "HMAC-SHA-256 is available");
  return digest;
}

Sha256::Sha256() : context_(EVP_MD_CTX_new()) {
  KORVEL_ASSERT(context_ != nullptr, "a digest context can be allocated");
  const int started = EVP_DigestInit_ex(static_cast<EVP_MD_CTX*>(context_), EVP_sha256(), nullptr);
  KORVEL_ASSERT(started == 1, "SHA-256 is available");
}

Sha256::~Sha256() { EVP_MD_CTX_free(static_cast<EVP_MD_CTX*>(context_)); }

void Sha256::update(std::string_view bytes) {
  EVP_DigestUpdate(static_cast<EVP_MD_CTX*>(context_), bytes.data(), bytes.size());
}

std::string Sha256::finish() {
  auto* context = static_cast<EVP_MD_CTX*>(context_);
  std::string digest(SHA256_BYTES, '\0');
  EVP_DigestFinal_ex(context, reinterpret_cast<unsigned char*>(digest.data()), nullptr);
  // A finished context takes no more input until it is initialized again; this lets the next
  // update() begin a new message.
  EVP_DigestInit_ex(context, EVP_sha256(), nullptr);
  return digest;
}

uint32_t crc32(std::string_view bytes, uint32_t previous) {
  // The library takes a null pointer as a request for the initial value.
  if (bytes.empty()) return previous;
  return libdeflate_crc32(previous, bytes.data(), bytes.size());
}

uint64_t xxh3_64(std::string_view bytes) { return XXH3_64bits(bytes.data(), bytes.size()); }

}  // namespace korvel::base
