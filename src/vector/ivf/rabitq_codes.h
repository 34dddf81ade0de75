// The one-bit codes of a leaf's vectors and what scales their estimates. A search reads all of
// them: so they lie in blocks of codes side by side, as its loops take them.
//
// Plain values; any number of threads may read them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace korvel::vector {

// What scales and corrects an estimate from the one-bit code.
struct RabitqFactors {
  float residual_norm = 0;
  float code_dot = 0;  // of the rotated unit residual and its signs
  float vector_norm = 0;
  float residual_dot_centroid = 0;

  bool operator==(const RabitqFactors&) const = default;
};

class RabitqCodes {
 public:
  static constexpr size_t BLOCK = 16;  // codes

  // 32 components of a block: the signs of eight of them, the lowest first, are a byte of a code.
  struct alignas(64) Signs {
    uint8_t bytes[4][BLOCK] = {};

    bool operator==(const Signs&) const = default;
  };
  struct alignas(64) Factors {
    float residual_norm[BLOCK] = {};
    float code_dot[BLOCK] = {};
    float vector_norm[BLOCK] = {};
    float residual_dot_centroid[BLOCK] = {};

    void set(size_t code, const RabitqFactors& factors) {
      residual_norm[code] = factors.residual_norm;
      code_dot[code] = factors.code_dot;
      vector_norm[code] = factors.vector_norm;
      residual_dot_centroid[code] = factors.residual_dot_centroid;
    }
    bool operator==(const Factors&) const = default;
  };

  explicit RabitqCodes(uint32_t dim) : words_((size_t{dim} + 63) / 64) {}

  size_t size() const { return size_; }
  // New codes are all zeros.
  void resize(size_t size) {
    size_ = size;
    factors_.resize((size + BLOCK - 1) / BLOCK);
    signs_.resize(factors_.size() * signs_per_block());
  }

  // Bit i % 64 of word i / 64 is the sign of component i.
  size_t words_per_code() const { return words_; }
  uint64_t word(size_t code, size_t word) const {
    uint64_t bits = 0;
    for (size_t byte = 0; byte < sizeof(bits); ++byte)
      bits |= uint64_t{signs_[sign_at(code, word, byte)].bytes[byte % 4][code % BLOCK]}
              << (8 * byte);
    return bits;
  }
  std::vector<uint64_t> words(size_t code) const {
    std::vector<uint64_t> words(words_);
    for (size_t i = 0; i < words_; ++i) words[i] = word(code, i);
    return words;
  }
  RabitqFactors factors(size_t code) const {
    const Factors& block = factors_[code / BLOCK];
    const size_t at = code % BLOCK;
    return {block.residual_norm[at], block.code_dot[at], block.vector_norm[at],
            block.residual_dot_centroid[at]};
  }

  void set_factors(size_t code, const RabitqFactors& factors) {
    factors_[code / BLOCK].set(code % BLOCK, factors);
  }
  void set(size_t code, const RabitqFactors& factors, std::span<const uint64_t> words) {
    set_factors(code, factors);
    for (size_t i = 0; i < words_; ++i) {
      for (size_t byte = 0; byte < sizeof(uint64_t); ++byte)
        signs_[sign_at(code, i, byte)].bytes[byte % 4][code % BLOCK] =
            static_cast<uint8_t>(words[i] >> (8 * byte));
    }
  }
  void push_back(const RabitqFactors& factors, std::span<const uint64_t> words) {
    resize(size_ + 1);
    set(size_ - 1, factors, words);
  }

  // What is behind the last code is zeros.
  std::span<const Factors> factor_blocks() const { return factors_; }
  std::span<const Signs> sign_blocks() const { return signs_; }
  size_t signs_per_block() const { return 2 * words_; }

  bool operator==(const RabitqCodes&) const = default;

 private:
  size_t sign_at(size_t code, size_t word, size_t byte) const {
    return code / BLOCK * signs_per_block() + 2 * word + byte / 4;
  }

  size_t words_;
  size_t size_ = 0;
  std::vector<Factors> factors_;
  std::vector<Signs> signs_;
};

}  // namespace korvel::vector
