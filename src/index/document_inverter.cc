/*
 * Inversion takes two passes. add_document numbers each distinct term by first appearance, logs
 * that number for every token and counts postings and positions; finish sorts the terms, uses the
 * counts to give each its exact stretch of the output arrays, and replays the log to fill them.
 * The log holds no document marks, so the token counts in documents_ have to match it, entry for
 * entry. Ids index terms_ and stay fixed while the hash table grows.
 */
#include "index/document_inverter.h"

#define XXH_INLINE_ALL  // terms are so short that a call would cost as much as the hash
#include <algorithm>
#include <numeric>
#include <random>
#include <utility>

#include <xxhash.h>

namespace korvel::index {

namespace {

constexpr size_t SLOTS_AT_FIRST = 1024;
constexpr size_t TEXT_BYTES_PER_TOKEN = 5;

// Drawn once a process, so that nobody can write documents whose terms all collide. The order of
// the table never reaches the postings.
uint64_t table_seed() {
  static const uint64_t seed = (uint64_t{std::random_device()()} << 32) | std::random_device()();
  return seed;
}

}  // namespace

DocumentInverter::DocumentInverter(size_t text_bytes)
    : seed_(table_seed()), slots_(SLOTS_AT_FIRST) {
  token_terms_.reserve(text_bytes / TEXT_BYTES_PER_TOKEN);
}

// Finds the id of a term or assigns the next one. Probing steps to the neighbouring slot and ends
// because at least half the slots are free.
uint32_t DocumentInverter::intern(std::string_view text, uint64_t prefix) {
  const auto hash = static_cast<uint32_t>(XXH3_64bits_withSeed(text.data(), text.size(), seed_));
  const size_t mask = slots_.size() - 1;
  size_t at = hash & mask;
  for (; slots_[at].id_plus_one != 0; at = (at + 1) & mask) {
    if (slots_[at].hash != hash) continue;
    const uint32_t id = slots_[at].id_plus_one - 1;
    const Term& term = terms_[id];
    // With equal lengths, a prefix holds the whole of a term of up to 8 bytes; only longer ones
    // need their bytes compared.
    if (term.prefix == prefix && term.text_length == text.size() &&
        (text.size() <= sizeof(prefix) || this->text(term) == text)) {
      return id;
    }
  }
  // Both the id and text_begin are sizes taken before the appends below, so the order matters.
  slots_[at] = {hash, static_cast<uint32_t>(terms_.size() + 1)};
  terms_.push_back({.prefix = prefix,
                    .text_begin = static_cast<uint32_t>(term_bytes_.size()),
                    .text_length = static_cast<uint32_t>(text.size())});
  term_bytes_ += text;
  // With 1024 slots the 513th term triggers growth to 4096.
  if (terms_.size() * 2 > slots_.size()) grow_table();
  return static_cast<uint32_t>(terms_.size() - 1);
}

void DocumentInverter::grow_table() {
  // Growing fourfold keeps the size a power of two, which the mask needs. The stored hashes spare
  // reading the terms again.
  std::vector<Slot> larger(slots_.size() * 4);
  const size_t mask = larger.size() - 1;
  for (const Slot& slot : slots_) {
    if (slot.id_plus_one == 0) continue;
    size_t at = slot.hash & mask;
    while (larger[at].id_plus_one != 0) at = (at + 1) & mask;
    larger[at] = slot;
  }
  slots_ = std::move(larger);
}

void DocumentInverter::add_document(uint32_t docno, const TokenList& tokens) {
  documents_.push_back({docno, static_cast<uint32_t>(tokens.size())});
  // Taken after the push, so it starts at 1 and a last_document of 0 means no document yet.
  const auto document = static_cast<uint32_t>(documents_.size());
  for (size_t i = 0; i < tokens.size(); ++i) {
    const uint32_t id = intern(tokens.text(i), tokens.prefix(i));
    token_terms_.push_back(id);
    // Taken only after intern, which may move terms_ as it grows.
    Term& term = terms_[id];
    ++term.position_count;
    if (term.last_document != document) {
      term.last_document = document;
      ++term.posting_count;
      ++posting_count_;
    }
  }
}

PostingsMap DocumentInverter::finish() && {
  std::vector<uint32_t> order(terms_.size());
  std::iota(order.begin(), order.end(), 0);
  std::sort(order.begin(), order.end(), [&](uint32_t a, uint32_t b) {
    if (terms_[a].prefix != terms_[b].prefix) return terms_[a].prefix < terms_[b].prefix;
    return text(terms_[a]) < text(terms_[b]);
  });

  // Where the next posting and position of each term go.
  struct Cursor {
    uint32_t posting;
    uint32_t offset;
    uint32_t position;
    uint32_t first_position;
    uint32_t last_document;
  };
  std::vector<Cursor> cursors(terms_.size());

  PostingsMap map;
  map.terms_.reserve(terms_.size());
  map.term_bytes_.reserve(term_bytes_.size());
  // Each term has one offset more than postings, to close its last position list.
  map.offsets_.resize(posting_count_ + terms_.size());
  uint32_t posting = 0;
  uint32_t position = 0;
  for (const uint32_t id : order) {
    const Term& term = terms_[id];
    // Every earlier term added one closing offset: after a first term with 2 postings, the second
    // starts at posting 2 but offset 3. Must be read before the push below.
    const auto offset = static_cast<uint32_t>(posting + map.terms_.size());
    cursors[id] = {posting, offset, position, position, 0};
    map.terms_.push_back({.text_begin = map.term_bytes_.size(),
                          .postings_begin = posting,
                          .positions_begin = position,
                          .text_length = term.text_length,
                          .posting_count = term.posting_count});
    map.term_bytes_ += text(term);
    map.offsets_[offset + term.posting_count] = term.position_count;
    posting += term.posting_count;
    position += term.position_count;
  }
  map.docnos_.resize(posting);
  map.positions_.resize(position);

  // Token by token in text order, so every list comes out sorted.
  const uint32_t* next = token_terms_.data();
  uint32_t document = 0;
  for (const auto [docno, token_count] : documents_) {
    ++document;
    for (uint32_t token = 1; token <= token_count; ++token) {
      Cursor& cursor = cursors[*next++];
      if (cursor.last_document != document) {
        cursor.last_document = document;
        map.docnos_[cursor.posting++] = docno;
        // Offsets count from the term's own first position: two occurrences in one document and
        // one in the next give 0, 2 and the closing 3.
        map.offsets_[cursor.offset++] = cursor.position - cursor.first_position;
      }
      map.positions_[cursor.position++] = token;
    }
  }
  return map;
}

}  // namespace korvel::index
