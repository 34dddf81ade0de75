// English stems (Snowball, also known as Porter2), with a memory for the words met most.
//
// Threads: a stemmer is mutable state; every thread has its own.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

struct sb_stemmer;

namespace korvel::index {

class EnglishStemmer {
 public:
  static EnglishStemmer& of_this_thread();

  // The stem of a lower-case word, valid until the next call.
  std::string_view stem(std::string_view word);

 private:
  // Up to 15 bytes, padded with zeros, and their number in the last byte.
  using ShortWord = std::array<char, 16>;
  struct Entry {
    ShortWord word;
    ShortWord stem;
  };
  struct Deleter {
    void operator()(sb_stemmer* stemmer) const;
  };

  EnglishStemmer();
  std::string_view compute(std::string_view word);

  std::unique_ptr<sb_stemmer, Deleter> stemmer_;
  std::vector<Entry> entries_;  // each word has one place; the latest to come holds it
};

}  // namespace korvel::index
