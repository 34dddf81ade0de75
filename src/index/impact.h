// The impact lane of a segment: for every term the documents that contain it, each with one byte of
// learned or derived impact. Sparse queries, which are weighted terms, are scored on it.
//
// Threads: a lane is immutable once built; any number may score on it.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "index/index_error.h"
#include "index/index_segment.h"
#include "index/joined_segment.h"
#include "index/stored_document.h"

namespace korvel::index {

// A code c stands for the impact c / 255 * 8.
struct ImpactPosting {
  uint32_t docno = 0;
  uint8_t impact = 0;

  friend bool operator==(const ImpactPosting&, const ImpactPosting&) = default;
};

// Impact postings by term in byte order of the terms, in flat arrays.
class ImpactPostings {
 public:
  // Starts the postings of the next term; terms must come in ascending byte order.
  void begin_term(std::string_view term);
  void append(uint32_t docno, uint8_t impact) { postings_.push_back({docno, impact}); }

  size_t term_count() const { return terms_.size(); }
  std::string_view term(size_t ordinal) const;
  std::span<const ImpactPosting> postings(size_t ordinal) const;

  // Empty for an unknown term.
  std::span<const ImpactPosting> postings(std::string_view term) const;

 private:
  struct Term {
    uint64_t text_begin;
    uint64_t postings_begin;
  };

  std::vector<Term> terms_;
  std::string term_bytes_;
  std::vector<ImpactPosting> postings_;
};

class ImpactLane {
 public:
  // `identities` are those of the documents in docno order. Refuses postings that are not strictly
  // ascending by docno or name a document without identity.
  static std::expected<ImpactLane, IndexError> from_entries(std::vector<DocVersionId> identities,
                                                            ImpactPostings postings);

  // Impacts derived from the term frequencies of a segment in memory.
  static ImpactLane from_term_frequencies(const IndexSegment& segment);

  std::span<const DocVersionId> identities() const { return identities_; }
  const ImpactPostings& postings() const { return postings_; }

 private:
  ImpactLane(std::vector<DocVersionId> identities, ImpactPostings postings)
      : identities_(std::move(identities)), postings_(std::move(postings)) {}

  std::vector<DocVersionId> identities_;
  ImpactPostings postings_;
};

struct SparseTerm {
  std::string term;
  float weight = 0;
};

struct SparseHit {
  DocVersionId identity;
  double score = 0;
  uint32_t docno = 0;

  friend bool operator==(const SparseHit&, const SparseHit&) = default;
};

namespace impact {

// The code of a term that occurs `frequency` times in a document.
uint8_t code_of_frequency(uint32_t frequency);

// As ImpactLane::from_term_frequencies, for the terms of one query.
ImpactPostings postings_of(const JoinedSegment& segment, std::span<const SparseTerm> terms);

// The best `k` documents with a score above zero, best first. Terms match byte for byte. A query
// without terms is EmptyQuery.
std::expected<std::vector<SparseHit>, IndexError> score_sparse(const ImpactLane& lane,
                                                               std::span<const SparseTerm> terms,
                                                               uint64_t k);

// The same over postings that need hold only the query's terms. With `admits`, only the documents
// that it accepts count.
using IdentityOf = base::FunctionRef<DocVersionId(uint32_t docno)>;
using DocnoFilter = base::FunctionRef<bool(uint32_t docno)>;
std::expected<std::vector<SparseHit>, IndexError> score_sparse(
    const ImpactPostings& postings, IdentityOf identity_of, std::span<const SparseTerm> terms,
    uint64_t k, const std::optional<DocnoFilter>& admits = std::nullopt);

}  // namespace impact

}  // namespace korvel::index
