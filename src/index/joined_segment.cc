/*
 * Answers queries over several runs as if their documents were numbered in one sequence. The
 * constructor records where each run begins, and locate uses that to send a question about one
 * document to its run. Questions about a term go through postings(), which joins the lists of the
 * runs on first use and keeps the result. Structure streams are chained instead of joined, and
 * visit_terms merges the shared term list of the earlier runs with the terms of the last. Both
 * mutexes guard only lookups and stores, not the joining itself.
 */
#include "index/joined_segment.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "algebra/position_list_stream.h"
#include "base/assert.h"
#include "index/bisect.h"
#include "index/order_prefix.h"

namespace korvel::index {
namespace {

using algebra::PostingList;
using algebra::WindowStream;

// The result only views the text, so whoever keeps it must keep the text's owner alive.
RunTerms::Term term_of(std::string_view text) { return {order_prefix(text), text}; }

// The streams of the runs, one behind the other.
class ConsecutiveStream final : public WindowStream {
 public:
  struct Part {
    std::unique_ptr<WindowStream> stream;
    uint32_t begin;  // the docno of the run's first document
    uint32_t end;
  };

  // The base is initialized first, so the cost is added up before the parts are moved away.
  explicit ConsecutiveStream(std::vector<Part> parts)
      : WindowStream(cost_of(parts)), parts_(std::move(parts)) {}

 protected:
  // Runs use their own docnos, so the target is shifted down and the result up. With runs
  // beginning at 0 and 3, target 2 without a match in the first run becomes 0 in the second, and a
  // match at 1 there is returned as 4. current_ never goes back, so targets must not decrease.
  uint32_t find_doc(uint32_t target) override {
    for (; current_ < parts_.size(); ++current_) {
      const Part& part = parts_[current_];
      if (target >= part.end) continue;
      // Without max, a target before this run would wrap around in the unsigned subtraction.
      const uint32_t found = part.stream->seek_doc(std::max(target, part.begin) - part.begin);
      if (found != NO_DOCUMENT) return part.begin + found;
    }
    return NO_DOCUMENT;
  }

  // Relies on find_doc having left current_ at the run of the document it found. The windows are
  // passed on unshifted, as only docnos are renumbered.
  algebra::WindowList load_windows() override { return parts_[current_].stream->windows(); }

 private:
  static uint64_t cost_of(const std::vector<Part>& parts) {
    uint64_t cost = 0;
    for (const Part& part : parts) cost += part.stream->cost();
    return cost;
  }

  std::vector<Part> parts_;
  size_t current_ = 0;
};

}  // namespace

// Extends the latest result if its runs are the first of `runs`, compared by pointer; otherwise
// starts from nothing. After A and B, asking for A, B and C sorts only the terms of C. Threads
// that join at the same time each get a correct result of their own, and the last to finish sets
// latest_.
std::shared_ptr<const RunTerms::Joined> RunTerms::of(std::span<const SharedRun> runs) {
  std::shared_ptr<const Joined> known;
  {
    const std::lock_guard lock(mutex_);
    known = latest_;
  }
  // What was joined last may hold other runs, as after a write that failed.
  if (known == nullptr || known->runs.size() > runs.size() ||
      !std::ranges::equal(known->runs, runs.first(known->runs.size()))) {
    known = std::make_shared<const Joined>();
  }
  if (known->runs.size() == runs.size()) return known;

  std::vector<Term> added;
  for (const SharedRun& run : runs.subspan(known->runs.size())) {
    const PostingsMap& postings = run->segment.postings;
    for (size_t i = 0; i < postings.term_count(); ++i) added.push_back(term_of(postings.term(i)));
  }
  // set_union needs sorted input and drops only what both sides share, so a term found in several
  // new runs must be made unique beforehand.
  std::ranges::sort(added);
  const auto repeated = std::ranges::unique(added);
  added.erase(repeated.begin(), repeated.end());

  auto joined = std::make_shared<Joined>();
  // Holding the runs keeps the memory alive that the text views of the terms point into.
  joined->runs.assign(runs.begin(), runs.end());
  joined->terms.reserve(known->terms.size() + added.size());
  std::ranges::set_union(known->terms, added, std::back_inserter(joined->terms));
  const std::lock_guard lock(mutex_);
  latest_ = joined;
  return joined;
}

JoinedSegment::JoinedSegment(std::vector<SharedRun> runs, std::shared_ptr<RunTerms> terms)
    : runs_(std::move(runs)), terms_(std::move(terms)) {
  KORVEL_ASSERT(!runs_.empty(), "a joined segment has documents");
  for (const SharedRun& run : runs_) {
    // Must precede the insertion into lengths_, whose size is doc_count(): runs of 3 and 2
    // documents begin at 0 and 3.
    begins_.push_back(doc_count());
    const IndexSegmentStats stats = run->reader.stats();
    stats_.doc_count += stats.doc_count;
    stats_.total_len += stats.total_len;
    stats_.sections.length_sum += stats.sections.length_sum;
    stats_.sections.count += stats.sections.count;
    const auto [whole, shortest_section] = run->reader.lengths();
    lengths_.insert(lengths_.end(), whole.begin(), whole.end());
    shortest_sections_.insert(shortest_sections_.end(), shortest_section.begin(),
                              shortest_section.end());
  }
}

JoinedSegment::Place JoinedSegment::locate(uint32_t docno) const {
  // The first run that begins behind the docno follows the wanted one. With begins 0 and 3, docno
  // 2 is document 2 of the first run and docno 3 is document 0 of the second. The docno is not
  // checked here, so callers compare it with doc_count() first.
  const auto behind = std::ranges::upper_bound(begins_, docno);
  const size_t run = behind - begins_.begin() - 1;
  return {*runs_[run], docno - begins_[run]};
}

const StoredDocument& JoinedSegment::document(uint32_t docno) const {
  const Place at = locate(docno);
  return at.run.segment.docs[at.docno];
}

std::optional<uint32_t> JoinedSegment::docno_of_identity(const DocVersionId& identity) const {
  // Identities ascend across all runs, so the condition changes from false to true once at most.
  const size_t docno = first_where(doc_count(), [&](size_t at) {
    return document(static_cast<uint32_t>(at)).identity >= identity;
  });
  if (docno == doc_count() || document(static_cast<uint32_t>(docno)).identity != identity)
    return std::nullopt;
  return static_cast<uint32_t>(docno);
}

std::optional<DocVersionId> JoinedSegment::identity(uint32_t docno) const {
  if (docno >= doc_count()) return std::nullopt;
  return document(docno).identity;
}

std::expected<uint32_t, IndexError> JoinedSegment::freq(std::string_view term,
                                                        uint32_t docno) const {
  if (docno >= doc_count()) return 0;
  const Place at = locate(docno);
  // Asks only the run that holds the document, so no joined list is built for the term.
  return at.run.reader.freq(term, at.docno);
}

std::expected<std::vector<uint32_t>, IndexError> JoinedSegment::docnos(
    std::string_view term) const {
  const std::span<const uint32_t> docnos = postings(term).docnos;
  return std::vector(docnos.begin(), docnos.end());
}

std::expected<std::unique_ptr<PostingsCursor>, IndexError> JoinedSegment::cursor(
    std::string_view term) const {
  // The cursor reads the list kept in postings_, so it must not outlive this segment.
  return std::make_unique<MemPostingsCursor>(postings(term));
}

std::expected<std::unique_ptr<WindowStream>, IndexError> JoinedSegment::position_stream(
    std::string_view term) const {
  return std::make_unique<algebra::PositionListStream>(postings(term));
}

std::expected<std::span<const uint32_t>, IndexError> JoinedSegment::positions(
    std::string_view term, uint32_t docno, std::vector<uint32_t>& buffer) const {
  if (docno >= doc_count()) return std::span<const uint32_t>();
  const Place at = locate(docno);
  return at.run.reader.positions(term, at.docno, buffer);
}

std::expected<void, IndexError> JoinedSegment::visit_terms(
    std::string_view from, base::FunctionRef<bool(std::string_view)> visit) const {
  // The last run still changes from segment to segment, so its terms are not joined with the rest.
  const auto joined = terms_->of(std::span(runs_).first(runs_.size() - 1));
  const PostingsMap& last = runs_.back()->segment.postings;
  const RunTerms::Term first = term_of(from);
  auto term = std::ranges::lower_bound(joined->terms, first);
  size_t ordinal = last.lower_bound(from);
  // Merges two sorted lists. Where both have the same term, order is 0 and both advance, so it is
  // visited once: a, c and b, c give a, b, c.
  while (term != joined->terms.end() || ordinal < last.term_count()) {
    const int order = term == joined->terms.end()    ? 1
                      : ordinal == last.term_count() ? -1
                                                     : term->text.compare(last.term(ordinal));
    const std::string_view next = order <= 0 ? term->text : last.term(ordinal);
    if (order <= 0) ++term;
    if (order >= 0) ++ordinal;
    if (!visit(next)) break;
  }
  return {};
}

std::expected<std::span<const StructureSpan>, IndexError> JoinedSegment::spans_of(
    uint32_t docno, std::vector<StructureSpan>& buffer) const {
  if (docno >= doc_count()) return std::span<const StructureSpan>();
  const Place at = locate(docno);
  return at.run.reader.spans_of(at.docno, buffer);
}

std::expected<std::span<const StructureSpan>, IndexError> JoinedSegment::sections_of(
    uint32_t docno, std::vector<StructureSpan>& buffer) const {
  if (docno >= doc_count()) return std::span<const StructureSpan>();
  const Place at = locate(docno);
  return at.run.reader.sections_of(at.docno, buffer);
}

std::expected<std::unique_ptr<WindowStream>, algebra::AlgebraError> JoinedSegment::structure_starts(
    uint16_t kind) const {
  std::vector<ConsecutiveStream::Part> parts;
  for (size_t run = 0; run < runs_.size(); ++run) {
    auto starts = runs_[run]->reader.structure_starts(kind);
    if (!starts) return std::unexpected(std::move(starts).error());
    // The end is exclusive and equals the beginning of the next run.
    parts.push_back(
        {*std::move(starts), begins_[run], begins_[run] + runs_[run]->reader.doc_count()});
  }
  return std::make_unique<ConsecutiveStream>(std::move(parts));
}

PostingList JoinedSegment::postings(std::string_view term) const {
  {
    const std::lock_guard lock(postings_mutex_);
    if (const auto found = postings_.find(term); found != postings_.end())
      return found->second.view();
  }
  algebra::PostingListBuilder joined = join_postings(term);
  // A term that occurs nowhere is not stored, so unknown terms do not make the map grow.
  if (joined.size() == 0) return {};
  const std::lock_guard lock(postings_mutex_);
  // If another thread stored the term meanwhile, its entry stays and this list is dropped. Views
  // handed out earlier remain valid, because a std::map does not move its entries on insertion.
  return postings_.try_emplace(std::string(term), std::move(joined)).first->second.view();
}

// Counts first, so that the space is reserved once, then appends run by run. Adding each run's
// beginning keeps the docnos ascending without a sort: local docnos 1 and 0 in runs that begin at
// 0 and 3 become 1 and 3.
algebra::PostingListBuilder JoinedSegment::join_postings(std::string_view term) const {
  struct Source {
    PostingList postings;
    uint32_t begin;
  };
  std::vector<Source> sources;
  size_t posting_count = 0;
  size_t position_count = 0;
  for (size_t run = 0; run < runs_.size(); ++run) {
    const PostingList postings = runs_[run]->segment.postings.postings(term);
    if (postings.empty()) continue;
    sources.push_back({postings, begins_[run]});
    posting_count += postings.size();
    position_count += postings.positions.size();
  }
  algebra::PostingListBuilder joined;
  joined.reserve(posting_count, position_count);
  for (const auto& [postings, begin] : sources)
    for (size_t i = 0; i < postings.size(); ++i)
      joined.append(begin + postings.docnos[i], postings.positions_of(i));
  return joined;
}

}  // namespace korvel::index
