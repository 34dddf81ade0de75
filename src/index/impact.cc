/*
 * Scores documents against weighted query terms, using postings that carry a one-byte impact code.
 * The codes are derived from term frequencies, for a whole segment or just for the terms of a
 * query. score_sparse walks all lists together in ranges of docnos, sums the contributions per
 * document and hands positive sums to BestHits, which keeps the top k. This relies on terms in
 * byte order, for the look-up, and on strictly ascending docnos within a list.
 */
#include "index/impact.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <utility>

#include "base/assert.h"
#include "index/bisect.h"

namespace korvel::index {

namespace {

// The impact that code 255 stands for; code_of_frequency scales by the same 8.
constexpr double IMPACT_MAX = 8;

std::unexpected<IndexError> corrupt(std::string what) {
  return std::unexpected(IndexError(IndexError::Kind::CorruptImpactLane, std::move(what)));
}

// Documents scored at a time.
constexpr uint32_t RANGE_DOCS = 4096;

// What is left of one query term's list. Scoring drops a cursor once it is empty, so front() is
// valid at the start of each range.
struct TermCursor {
  std::span<const ImpactPosting> rest;
  double weight;
};

// Documents of one identity can occur twice after a merge; the docno makes the order total.
bool ranks_before(const SparseHit& a, const SparseHit& b) {
  if (a.score != b.score) return a.score > b.score;
  if (a.identity != b.identity) return a.identity < b.identity;
  return a.docno < b.docno;
}

// Keeps the best k of any number of hits in room for about twice as many.
class BestHits {
 public:
  explicit BestHits(uint64_t k) : k_(k) {}

  void add(const SparseHit& hit) {
    hits_.push_back(hit);
    // Cutting only past twice k spreads its cost over many hits: k = 10 cuts at 1024 hits, k =
    // 1000 at 2002. Halving the size instead of doubling k cannot overflow.
    if (hits_.size() / 2 > k_ && hits_.size() >= HITS_TO_CUT) cut();
  }

  std::vector<SparseHit> take() && {
    if (hits_.size() > k_) cut();
    std::sort(hits_.begin(), hits_.end(), ranks_before);
    return std::move(hits_);
  }

 private:
  static constexpr size_t HITS_TO_CUT = 1024;

  // Needs more than k hits. The best k end up in front in no particular order; take sorts them.
  void cut() {
    const auto end = hits_.begin() + static_cast<ptrdiff_t>(k_);
    std::nth_element(hits_.begin(), end, hits_.end(), ranks_before);
    hits_.erase(end, hits_.end());
  }

  uint64_t k_;
  std::vector<SparseHit> hits_;
};

void add_term(std::string_view term, const algebra::PostingList& postings,
              ImpactPostings& impacts) {
  impacts.begin_term(term);
  for (size_t i = 0; i < postings.size(); ++i)
    impacts.append(postings.docnos[i], impact::code_of_frequency(postings.freq(i)));
}

}  // namespace

void ImpactPostings::begin_term(std::string_view term) {
  KORVEL_DEBUG_ASSERT(terms_.empty() || this->term(terms_.size() - 1) < term,
                      "terms are added in byte order");
  // Only beginnings are stored: a term owns everything appended until the next begin_term, and the
  // last one runs to the end of the arrays.
  terms_.push_back({term_bytes_.size(), postings_.size()});
  term_bytes_ += term;
}

std::string_view ImpactPostings::term(size_t ordinal) const {
  const uint64_t begin = terms_[ordinal].text_begin;
  const uint64_t end =
      ordinal + 1 < terms_.size() ? terms_[ordinal + 1].text_begin : term_bytes_.size();
  return std::string_view(term_bytes_).substr(begin, end - begin);
}

std::span<const ImpactPosting> ImpactPostings::postings(size_t ordinal) const {
  const uint64_t begin = terms_[ordinal].postings_begin;
  const uint64_t end =
      ordinal + 1 < terms_.size() ? terms_[ordinal + 1].postings_begin : postings_.size();
  return std::span(postings_).subspan(begin, end - begin);
}

std::span<const ImpactPosting> ImpactPostings::postings(std::string_view term) const {
  const size_t ordinal =
      first_where(terms_.size(), [&](size_t at) { return this->term(at) >= term; });
  // The search yields the first term not below the wanted one, which may be a different term; an
  // unknown term has an empty list.
  if (ordinal == terms_.size() || this->term(ordinal) != term) return {};
  return postings(ordinal);
}

std::expected<ImpactLane, IndexError> ImpactLane::from_entries(std::vector<DocVersionId> identities,
                                                               ImpactPostings postings) {
  for (size_t ordinal = 0; ordinal < postings.term_count(); ++ordinal) {
    const std::span<const ImpactPosting> list = postings.postings(ordinal);
    for (size_t i = 1; i < list.size(); ++i) {
      if (list[i - 1].docno >= list[i].docno) {
        return corrupt("postings not strictly ascending by docno");
      }
    }
    // The list ascends, so checking its last docno covers the others: with 3 identities, 2 is the
    // highest allowed.
    if (!list.empty() && list.back().docno >= identities.size()) {
      return corrupt("posting docno outside the identity map");
    }
  }
  return ImpactLane(std::move(identities), std::move(postings));
}

ImpactLane ImpactLane::from_term_frequencies(const IndexSegment& segment) {
  std::vector<DocVersionId> identities;
  identities.reserve(segment.docs.size());
  // A docno is an index into this list, so the identities keep the order of the stored documents.
  for (const StoredDocument& doc : segment.docs) identities.push_back(doc.identity);

  ImpactPostings impacts;
  for (size_t ordinal = 0; ordinal < segment.postings.term_count(); ++ordinal)
    add_term(segment.postings.term(ordinal), segment.postings.postings(ordinal), impacts);
  return ImpactLane(std::move(identities), std::move(impacts));
}

ImpactPostings impact::postings_of(const JoinedSegment& segment,
                                   std::span<const SparseTerm> terms) {
  std::vector<std::string_view> distinct;
  for (const SparseTerm& term : terms) distinct.push_back(term.term);
  std::ranges::sort(distinct);
  const auto repeated = std::ranges::unique(distinct);
  // begin_term wants strictly ascending terms, so repeats go. A term repeated in the query still
  // counts twice, because score_sparse opens a cursor for each query term.
  distinct.erase(repeated.begin(), repeated.end());
  ImpactPostings impacts;
  for (const std::string_view term : distinct) add_term(term, segment.postings(term), impacts);
  return impacts;
}

uint8_t impact::code_of_frequency(uint32_t frequency) {
  if (frequency == 0) return 0;
  const auto tf = static_cast<float>(frequency);
  // Saturates with rising frequency: 1 gives impact 1.6 and code 51, 4 gives impact 4 and code
  // 128, and very large values approach 255.
  const float impact = std::min(8.0f, tf * 8.0f / (tf + 4.0f));
  return static_cast<uint8_t>(std::clamp(std::round(impact * 0.125f * 255.0f), 0.0f, 255.0f));
}

std::expected<std::vector<SparseHit>, IndexError> impact::score_sparse(
    const ImpactLane& lane, std::span<const SparseTerm> terms, uint64_t k) {
  const auto identity_of = [&](uint32_t docno) { return lane.identities()[docno]; };
  return score_sparse(lane.postings(), identity_of, terms, k);
}

std::expected<std::vector<SparseHit>, IndexError> impact::score_sparse(
    const ImpactPostings& postings, IdentityOf identity_of, std::span<const SparseTerm> terms,
    uint64_t k, const std::optional<DocnoFilter>& admits) {
  // A query without terms is an error, whereas one whose terms have no postings gets an empty
  // result below.
  if (terms.empty()) return std::unexpected(IndexError(IndexError::Kind::EmptyQuery));
  BestHits best(k);
  std::vector<TermCursor> cursors;
  cursors.reserve(terms.size());
  for (const SparseTerm& term : terms) {
    const std::span<const ImpactPosting> list = postings.postings(term.term);
    if (!list.empty()) cursors.push_back({list, static_cast<double>(term.weight)});
  }
  if (cursors.empty()) return std::vector<SparseHit>();

  // Term by term within a range of documents: the sums of a document round in the order of the
  // query's terms, and memory does not grow with the number of matches.
  std::vector<double> scores(RANGE_DOCS);
  // One bit per slot tells whether its score belongs to the current range; scores itself is never
  // cleared.
  std::vector<uint64_t> touched(RANGE_DOCS / 64);
  while (!cursors.empty()) {
    // Each range starts at the lowest docno still pending, so gaps cost nothing: after 10 and
    // 9000, the ranges begin at just those two. The cursor holding the minimum always advances,
    // which ends the loop.
    uint32_t base = std::numeric_limits<uint32_t>::max();
    for (const TermCursor& cursor : cursors) base = std::min(base, cursor.rest.front().docno);
    for (TermCursor& cursor : cursors) {
      size_t taken = 0;
      // base is the minimum, so the difference cannot wrap, while base + RANGE_DOCS could near the
      // top of the docnos.
      for (; taken < cursor.rest.size() && cursor.rest[taken].docno - base < RANGE_DOCS; ++taken) {
        const auto [docno, code] = cursor.rest[taken];
        const uint32_t slot = docno - base;
        const uint64_t bit = uint64_t{1} << (slot % 64);
        const double before = (touched[slot / 64] & bit) != 0 ? scores[slot] : 0;
        touched[slot / 64] |= bit;
        // Code 51 at weight 2 adds 51 / 255 * 8 * 2 = 3.2.
        scores[slot] = code / 255.0 * IMPACT_MAX * cursor.weight + before;
      }
      cursor.rest = cursor.rest.subspan(taken);
    }
    std::erase_if(cursors, [](const TermCursor& cursor) { return cursor.rest.empty(); });

    for (uint32_t word = 0; word < touched.size(); ++word) {
      // Taking the word also clears it for the next range. Bits are visited from the lowest up, so
      // documents come in docno order.
      for (uint64_t bits = std::exchange(touched[word], 0); bits != 0; bits &= bits - 1) {
        const uint32_t slot = word * 64 + static_cast<uint32_t>(std::countr_zero(bits));
        const uint32_t docno = base + slot;
        // Sums that are zero or negative, as from code 0 or a negative weight, are no hits. The
        // filter is asked only about documents with a positive score.
        if (scores[slot] > 0 && (!admits || (*admits)(docno))) {
          best.add({identity_of(docno), scores[slot], docno});
        }
      }
    }
  }
  return std::move(best).take();
}

}  // namespace korvel::index
