/*
 * Makes texts by drawing word ranks, spelling each rank as a word and setting marks between words.
 * A rank seeds its own generator, so a word is spelt alike wherever it occurs, while one generator
 * seeded from the text's number drives ranks and marks. Adding, dropping or reordering a draw
 * therefore changes the texts.
 */
#include "index/testing/natural_text.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>
#include <string_view>

#include "base/fork_join.h"

namespace korvel::index {
namespace {

constexpr std::string_view COMMONEST[] = {
    "the",  "of", "and", "to", "a",  "in",   "is",  "that", "for", "it",   "was", "on",
    "with", "as", "by",  "at", "be", "this", "are", "from", "or",  "have", "an",  "not"};
// The frequent ones first.
constexpr std::string_view CONSONANTS = "tnrshdlcmfpgwybvk";
constexpr std::string_view VOWELS = "eaoiu";

// Real texts follow two laws: a core of words whose frequency falls with their rank, and an endless
// rest that falls faster.
constexpr double CORE_WORDS = 8'000;
constexpr double CORE_SHARE = 0.88;
constexpr double REST_EXPONENT = 0.7;

// SplitMix64: cheap to seed, which happens for every word.
class Random {
 public:
  explicit Random(uint64_t seed) : state_(seed) {}

  uint64_t next() {
    uint64_t mixed = state_ += 0x9E3779B97F4A7C15;
    mixed = (mixed ^ mixed >> 30) * 0xBF58476D1CE4E5B9;
    mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EB;
    return mixed ^ mixed >> 31;
  }
  // From 0, included, to 1.
  double uniform() { return static_cast<double>(next() >> 11) * 0x1p-53; }
  char letter(std::string_view letters) {
    // The smaller of two draws favours the front of the list: of five vowels, e comes up about 9
    // times in 25 and u once.
    const uint64_t first = next() % letters.size();
    return letters[std::min(first, next() % letters.size())];
  }

 private:
  uint64_t state_;
};

uint64_t draw_rank(Random& random) {
  const bool is_core = random.uniform() < CORE_SHARE;
  const double place = random.uniform();
  // A uniform exponent makes the share of rank r fall roughly as 1 / (r + 1). A place of 0.5 gives
  // 8000^0.5, about 89.4, so rank 88.
  if (is_core) return static_cast<uint64_t>(std::pow(CORE_WORDS, place)) - 1;
  // Here a place of 0.5 gives about 21,500. The cap keeps the value within uint64_t when place
  // comes close to 1.
  return static_cast<uint64_t>(
      std::min(CORE_WORDS * std::pow(1 - place, -1 / REST_EXPONENT), 1e15));
}

}  // namespace

std::string natural_word(uint64_t rank) {
  if (rank < std::size(COMMONEST)) return std::string(COMMONEST[rank]);
  Random random(rank);
  // Rare words are longer, also so that two ranks seldom give the same one.
  const size_t length = std::min<size_t>(std::bit_width(rank) / 2 + 1, 9) + random.next() % 3;
  std::string word;
  // A round may overshoot the length by one letter, which the resize cuts off. Rank 24 has bit
  // width 5 and so gets 3 to 5 letters.
  while (word.size() < length) {
    word += random.letter(CONSONANTS);
    if (random.next() % 4 != 0) word += random.letter(VOWELS);
  }
  word.resize(length);
  return word;
}

std::string natural_text(uint64_t number, size_t bytes) {
  // Seeding twice keeps text 100 from drawing the same stream as word 100.
  Random random(Random(number).next());
  std::string text;
  for (bool begins_sentence = true; text.size() < bytes;) {
    const size_t start = text.size();
    text += natural_word(draw_rank(random));
    if (begins_sentence) text[start] = static_cast<char>(text[start] - 'a' + 'A');
    const uint64_t mark = random.next() % 18;
    begins_sentence = mark == 0;
    // The last word gets a period whatever the mark: at 548 of 550 bytes, ". " reaches 550 and
    // ends the loop.
    text += text.size() + 2 >= bytes || mark == 0 ? ". " : mark == 1 ? ", " : " ";
  }
  if (!text.empty()) text.pop_back();
  return text;
}

std::vector<IndexDocument> natural_documents(uint64_t first, size_t count, size_t bytes) {
  std::vector<IndexDocument> documents(count);
  base::parallel_for(count, [&](size_t i) {
    const uint64_t number = first + i;
    IndexDocument& document = documents[i];
    document.text = natural_text(number, bytes);
    document.identity = {.region_id = 1, .log_position = number + 1};
    document.fields.set(DOC_ID_FIELD, "doc-" + std::to_string(number));
    document.fields.set("shelf", std::to_string(number % 100));
  });
  return documents;
}

}  // namespace korvel::index
