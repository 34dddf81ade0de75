/*
 * Reads a term's whole posting list into memory and serves positions to the cursor that runs over
 * it. The list starts out with docnos and offsets alone. Positions are fetched from the store at
 * the first call that needs them, then shared through the segment's term cache, or read one
 * document at a time when the list may not keep them.
 */
#include "storage/read/kept_postings_cursor.h"

#include <vector>

#include "base/result.h"

namespace korvel::storage {

using index::IndexError;

Result<std::shared_ptr<const KeptPostings>> read_kept_postings(const SegmentReader& segment,
                                                               uint32_t term_id,
                                                               uint64_t document_frequency) {
  std::vector<uint32_t> docnos;
  std::vector<uint32_t> offsets;
  docnos.reserve(document_frequency);
  offsets.reserve(document_frequency + 1);
  offsets.push_back(0);
  uint64_t position_count = 0;

  TermFrames frames(segment, term_id);
  // Also looks behind the last posting: a frequency that is too low must not cut the list short.
  while (docnos.size() <= document_frequency) {
    // Each round asks for the docno behind the last one read: after a frame that ends at 41 it
    // seeks 42.
    KORVEL_TRY(found, frames.seek(docnos.empty() ? 0 : docnos.back() + 1));
    if (!found) break;
    docnos.insert(docnos.end(), frames.docnos().begin(), frames.docnos().end());
    // Offsets are running sums with a leading 0, so frequencies 2, 1, 3 give 0, 2, 3, 6, and
    // posting i owns the positions from offsets[i] up to offsets[i + 1].
    for (const uint32_t frequency : frames.frequencies()) {
      position_count += frequency;
      offsets.push_back(static_cast<uint32_t>(position_count));
    }
  }
  if (docnos.size() != document_frequency) {
    return segment.corrupt(BaseLane::Postings,
                           "a term's postings do not match its document frequency");
  }
  return std::make_shared<const KeptPostings>(docnos, offsets, position_count);
}

std::expected<std::span<const uint32_t>, IndexError> KeptPostingsCursor::positions() {
  if (doc() == index::NO_DOCUMENT) return std::span<const uint32_t>();
  if (!postings_->may_keep_positions()) {
    // Made on first use, then reused for the later documents of this cursor.
    if (stored_ == nullptr) stored_ = std::make_unique<StoredPostingsCursor>(segment_, term_id_);
    return stored_->positions_at(doc());
  }
  if (!postings_->has_positions()) KORVEL_TRY_VOID(keep_positions());
  return postings_->view().positions_of(cursor_.index());
}

std::expected<void, IndexError> KeptPostingsCursor::keep_positions() const {
  // Another cursor of the same term may have read them since this one was made.
  SegmentTerms& terms = *segment_.base().terms;
  const auto known = terms.find(term_, TermPart::Postings);
  if (known && known->postings != nullptr && known->postings->has_positions()) {
    postings_->set_positions(known->postings->view().positions);
    return {};
  }

  const algebra::PostingList list = postings_->view();
  std::vector<uint32_t> all;
  all.reserve(list.offsets.back());
  StoredPostingsCursor stored(segment_, term_id_);
  for (size_t i = 0; i < list.size(); ++i) {
    KORVEL_TRY(positions, stored.positions_at(list.docnos[i]));
    // The offsets were built from the frequencies, so one differing count would shift the
    // positions of all later documents.
    if (positions.size() != list.freq(i)) {
      return to_index_result<void>(segment_.corrupt(
          BaseLane::Positions, "position count does not match the frame's term frequency"));
    }
    all.insert(all.end(), positions.begin(), positions.end());
  }
  postings_->set_positions(all);
  // Puts this list, now with positions, into the cache entry, where the look-up above finds it for
  // other cursors.
  terms.extend(term_, [&](TermEntry& entry) { entry.postings = postings_; });
  return {};
}

}  // namespace korvel::storage
