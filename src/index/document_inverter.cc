#include "index/document_inverter.h"

#define XXH_INLINE_ALL
#include <random>

#include <xxhash.h>

namespace korvel::index {

namespace {

constexpr size_t SLOTS_AT_FIRST = 1024;

// Drawn once a process, so that nobody can write documents whose terms all collide. The order of
// the table never reaches the postings.
uint64_t table_seed() {
  static const uint64_t seed = (uint64_t{std::random_device()()} << 32) | std::random_device()();
  return seed;
}

}  // namespace

DocumentInverter::DocumentInverter() : slots_(SLOTS_AT_FIRST), seed_(table_seed()) {}

uint32_t DocumentInverter::intern(std::string_view term) {
  const auto hash = static_cast<uint32_t>(XXH3_64bits_withSeed(term.data(), term.size(), seed_));
  const size_t mask = slots_.size() - 1;
  size_t at = hash & mask;
  for (; slots_[at].id_plus_one != 0; at = (at + 1) & mask) {
    const uint32_t id = slots_[at].id_plus_one - 1;
    if (slots_[at].hash == hash && this->term(id) == term) return id;
  }
  slots_[at] = {hash, static_cast<uint32_t>(terms_.size() + 1)};
  terms_.push_back({.text_begin = static_cast<uint32_t>(term_bytes_.size()),
                    .text_length = static_cast<uint32_t>(term.size())});
  term_bytes_ += term;
  if (terms_.size() * 2 > slots_.size()) grow_table();
  return static_cast<uint32_t>(terms_.size() - 1);
}

void DocumentInverter::grow_table() {
  std::vector<Slot> larger(slots_.size() * 2);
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
  const auto document = static_cast<uint32_t>(documents_.size());
  for (size_t i = 0; i < tokens.size(); ++i) {
    const uint32_t id = intern(tokens.text(i));
    token_terms_.push_back(id);
    Term& term = terms_[id];
    ++term.position_count;
    if (term.last_document != document) {
      term.last_document = document;
      ++term.posting_count;
    }
  }
}

void DocumentInverter::finish() {
  uint32_t postings = 0;
  uint32_t positions = 0;
  for (Term& term : terms_) {
    term.postings_begin = postings;
    term.positions_begin = positions;
    postings += term.posting_count;
    positions += term.position_count;
    term.posting_count = 0;
    term.position_count = 0;
    term.last_document = 0;
  }
  docnos_.resize(postings);
  offsets_.resize(postings + terms_.size());
  positions_.resize(positions);

  // Token by token in text order, so every list comes out sorted.
  const uint32_t* next = token_terms_.data();
  uint32_t document = 0;
  for (const auto [docno, token_count] : documents_) {
    ++document;
    for (uint32_t position = 1; position <= token_count; ++position) {
      const uint32_t id = *next++;
      Term& term = terms_[id];
      if (term.last_document != document) {
        term.last_document = document;
        docnos_[term.postings_begin + term.posting_count++] = docno;
      }
      positions_[term.positions_begin + term.position_count++] = position;
      offsets_[term.postings_begin + id + term.posting_count] = term.position_count;
    }
  }
  token_terms_ = {};
}

algebra::PostingList DocumentInverter::postings(size_t id) const {
  const Term& term = terms_[id];
  return {.docnos = std::span(docnos_).subspan(term.postings_begin, term.posting_count),
          .offsets =
              std::span(offsets_).subspan(term.postings_begin + id, size_t{term.posting_count} + 1),
          .positions = std::span(positions_).subspan(term.positions_begin, term.position_count)};
}

}  // namespace korvel::index
