/*
 * Stems words with libstemmer and remembers short ones in a table of fixed size, one per thread. A
 * word's hash picks its single entry, and a miss overwrites what was there, so the table never
 * grows.
 */
#include "index/english_stemmer.h"

#include <cstring>

#include <libstemmer.h>

#include "base/assert.h"
#include "base/bytes.h"

namespace korvel::index {

namespace {

constexpr int ENTRY_BITS = 15;  // 1 MiB a thread that stems

}  // namespace

void EnglishStemmer::Deleter::operator()(sb_stemmer* stemmer) const { sb_stemmer_delete(stemmer); }

EnglishStemmer::EnglishStemmer()
    : stemmer_(sb_stemmer_new("english", nullptr)), entries_(size_t{1} << ENTRY_BITS) {
  KORVEL_ASSERT(stemmer_ != nullptr, "the English stemmer is available");
}

EnglishStemmer& EnglishStemmer::of_this_thread() {
  thread_local EnglishStemmer stemmer;
  return stemmer;
}

std::string_view EnglishStemmer::compute(std::string_view word) {
  const sb_symbol* stem =
      sb_stemmer_stem(stemmer_.get(), reinterpret_cast<const sb_symbol*>(word.data()),
                      static_cast<int>(word.size()));
  KORVEL_ASSERT(stem != nullptr, "the stemmer has memory");
  return {reinterpret_cast<const char*>(stem),
          static_cast<size_t>(sb_stemmer_length(stemmer_.get()))};
}

std::string_view EnglishStemmer::stem(std::string_view word) {
  ShortWord key{};
  if (word.size() >= key.size()) return compute(word);
  std::memcpy(key.data(), word.data(), word.size());
  // The length tells apart words that differ only in trailing zero bytes. An empty word equals an
  // unused entry, whose stem is empty too.
  key.back() = static_cast<char>(word.size());

  const uint64_t mixed =
      (base::load_le64(key.data()) * 0x9E3779B97F4A7C15) ^ base::load_le64(&key[8]);
  // The top 15 bits of the product are the index, since multiplication carries the mixing upwards.
  Entry& entry = entries_[(mixed * 0xD6E8FEB86659FD93) >> (64 - ENTRY_BITS)];
  if (entry.word != key) {
    const std::string_view stem = compute(word);
    // A stem too long for an entry is returned as it is, before the entry is touched.
    if (stem.size() >= key.size()) return stem;
    entry.word = key;
    std::memcpy(entry.stem.data(), stem.data(), stem.size());
    entry.stem.back() = static_cast<char>(stem.size());
  }
  return {entry.stem.data(), static_cast<size_t>(entry.stem.back())};
}

}  // namespace korvel::index
