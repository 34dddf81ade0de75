// Documents and words for the tests of ranking.
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "index/analyzer.h"
#include "planner/testing/sample_documents.h"

namespace korvel::server {

// A few texts with sections, and many exact copies of single sentences, so that scores tie and the
// commonest words have more postings than the lane cache keeps. Identities are out of order. The
// field "shelf" is 0 to 6, and "rare" is "yes" in a few neighbours.
inline std::vector<index::IndexDocument> ranking_corpus(uint32_t seed) {
  constexpr size_t ARTICLES = 150;
  constexpr size_t DOCUMENTS = 6500;
  std::mt19937 random(seed);
  std::vector<index::IndexDocument> documents = planner::sample_documents(ARTICLES, seed);
  // No tokens at all, and a section that is as long as its document.
  for (const char* text : {"", "# ---\n\nThe old pump and the new pump need water."}) {
    documents.emplace_back().text = text;
  }
  while (documents.size() < DOCUMENTS) {
    const auto& subjects = planner::sample_subjects();
    const auto& sentences = subjects[random() % subjects.size()].sentences;
    documents.emplace_back().text = sentences[random() % sentences.size()];
  }
  for (size_t i = 0; i < documents.size(); ++i) {
    documents[i].identity = {.region_id = 1 + random() % 3, .log_position = i};
  }
  std::ranges::shuffle(documents, random);
  for (size_t i = 0; i < documents.size(); ++i) {
    documents[i].fields.set(index::DOC_ID_FIELD, "doc-" + std::to_string(i));
    documents[i].fields.set("shelf", std::to_string(random() % 7));
    if (i / 40 % 50 == 7) documents[i].fields.set("rare", "yes");
  }
  return documents;
}

// Up to `count` words that follow one another in some document; one in a while is replaced by a
// word from elsewhere, by its neighbour, or by one that no document has.
inline std::vector<std::string> random_words(std::span<const index::IndexDocument> documents,
                                             size_t count, std::mt19937& random) {
  index::TokenList tokens;
  while (tokens.empty()) {
    index::analyze::analyze(index::ANALYZER_VERSION_DEFAULT,
                            documents[random() % documents.size()].text, tokens);
  }
  std::vector<std::string> words;
  for (size_t at = random() % tokens.size(); at < tokens.size() && words.size() < count; ++at) {
    words.emplace_back(tokens.text(at));
  }
  const uint32_t change = random() % 12;
  if (change < 3) words.back() = random_words(documents, 1, random).front();
  if (change == 3) words.back() = words.front();
  if (change == 4) words.back() = "zeppelin";
  return words;
}

inline std::string spaced(std::span<const std::string> words) {
  std::string text;
  for (const std::string& word : words) text += (text.empty() ? "" : " ") + word;
  return text;
}

}  // namespace korvel::server
