/*
 * Walks several key ranges of one segment in step and joins them on the term id. The dictionary
 * scan leads: it hands out a term with its id, and the walk takes from its other scans what
 * carries that id. For postings, each frame is also paired with the position entry at the same
 * address, and both scans move on together. The end of the dictionary is the end of a walk only if
 * the other scans have run out too, without an error.
 */
#include "storage/read/segment_walk.h"

#include <cstdio>
#include <limits>
#include <string>

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/result.h"
#include "base/utf8.h"
#include "storage/database/range_scan.h"
#include "storage/format/segment_keys.h"
#include "storage/format/segment_statistics.h"

namespace korvel::storage {
namespace {

using keys::FRAME_ADDRESS_BYTES;

// The scans of one walk share this snapshot. With separate views, a write between them could look
// like a mismatch between the lanes.
peladb::Txn begin_snapshot(const SegmentReader& segment) {
  return segment.db().engine().begin_txn(peladb::IsolationLevel::Snapshot);
}

peladb::DbIterator scan_once(peladb::Txn& txn, const peladb::ColumnFamilyRef& family,
                             const keys::Range& range) {
  return scan_range(txn, family, range, peladb::CacheUse::Bypass);
}

// The error names the damaged lane; why it can't be read goes to the operator.
std::unexpected<StorageError> scan_failed(const SegmentReader& segment, std::string_view scan,
                                          const peladb::DbError& cause, BaseLane lane,
                                          std::string_view invariant) {
  fmt::print(stderr, "{} for {} failed: {}\n", scan, segment.segment().to_path_string(),
             cause.to_string());
  return segment.corrupt(lane, invariant);
}

}  // namespace

// Only a view of `name` is kept, so its characters must outlive the scan; both walks pass string
// literals.
DictionaryScan::DictionaryScan(const SegmentReader& segment, peladb::Txn& txn,
                               std::string_view name)
    : segment_(segment),
      name_(name),
      terms_(
          scan_once(txn, segment.db().cf().t_post, keys::dictionary_range(segment.key_prefix()))) {}

// The id is counted, not read from the entry: the third key of the range gets id 2. The iterator
// stands on the first key from the start, so the first call must not advance it.
Result<std::optional<DictionaryScan::Entry>> DictionaryScan::next() {
  // Only now, so that the term handed out last was valid until this call.
  if (started_ && terms_.valid()) terms_.next();
  started_ = true;
  // An iterator that is no longer valid has either reached the end or failed, and only its status
  // tells which.
  if (!terms_.valid()) {
    if (terms_.status()) {
      return scan_failed(segment_, name_, *terms_.status(), BaseLane::Postings,
                         "the dictionary could not be scanned");
    }
    return std::nullopt;
  }
  // One byte stands between the segment prefix and the term. The term is a view into the
  // iterator's key, which is why the advance waits for the next call.
  const std::string_view term = terms_.key().substr(segment_.key_prefix().bytes().size() + 1);
  if (!base::is_valid_utf8(term)) {
    return std::unexpected<StorageError>(
        StorageError::ValueDecode{.cf = "t_post", .what = "dictionary term is not valid UTF-8"});
  }
  return Entry{.term = term, .term_id = next_id_++};
}

// The scans are built on txn_, and members are initialised in the order of their declaration, so
// txn_ must stay declared before them.
TermWalk::TermWalk(const SegmentReader& segment)
    : segment_(segment),
      txn_(begin_snapshot(segment)),
      dictionary_(segment, txn_, "postings cursor dictionary scan"),
      frames_(scan_once(txn_, segment.db().cf().t_post, keys::id_range(segment.key_prefix()))),
      position_frames_(
          scan_once(txn_, segment.db().cf().t_pos, keys::segment_range(segment.segment()))) {}

// Both an error and the end set finished_. After an error the scans may stand at entries that
// don't belong together, so reading on could pair them wrongly.
Result<std::optional<TermWalk::Term>> TermWalk::next() {
  if (finished_) return std::nullopt;
  auto term = read_term();
  finished_ = !term || !*term;
  return term;
}

// Collects the frames that carry the id of the next term and stops at the first with another id.
// With frames of ids 4, 4, 5 and term 4, two are appended and the third stays under the scan for
// the next call.
Result<std::optional<TermWalk::Term>> TermWalk::read_term() {
  KORVEL_TRY(entry, dictionary_.next());
  if (!entry) {
    KORVEL_TRY_VOID(check_end());
    return std::nullopt;
  }
  postings_.clear();
  // Posting i owns the positions from offsets_[i] up to offsets_[i + 1], so the list begins with 0
  // and is one longer than the postings.
  offsets_.assign(1, 0);
  positions_.clear();
  // In t_post a byte comes between the prefix and the address; in t_pos the address follows the
  // prefix directly, see append_frame().
  const size_t address_at = segment_.key_prefix().bytes().size() + 1;
  while (frames_.valid()) {
    const std::string_view key = frames_.key();
    if (key.size() < address_at + FRAME_ADDRESS_BYTES) {
      return segment_.corrupt(BaseLane::Postings,
                              "a posting-frame key is shorter than its term id");
    }
    if (base::load_be32(key.data() + address_at) != entry->term_id) break;
    KORVEL_TRY_VOID(append_frame(key.substr(address_at, FRAME_ADDRESS_BYTES)));
    // Both scans advance only after append_frame() has used their keys and values. Moving one
    // alone would break the pairing.
    frames_.next();
    position_frames_.next();
  }
  // The loop also stops when the scan fails; without this check the term would be handed out with
  // part of its postings.
  if (frames_.status()) {
    return scan_failed(segment_, "posting frame scan", *frames_.status(), BaseLane::Postings,
                       "the frame lane could not be scanned completely");
  }
  Term term{.term = entry->term, .postings = {}};
  // A term without frames is no error here and gets an empty list.
  if (!postings_.empty()) term.postings = {postings_.docnos(), offsets_, positions_};
  return term;
}

// Appends the postings first, then checks them against the position entry. An error leaves them in
// postings_, which does no harm because next() then ends the walk.
Status TermWalk::append_frame(std::string_view address) {
  const size_t postings_before = postings_.size();
  KORVEL_TRY_VOID(postings_.append(frames_.value()));

  if (!position_frames_.valid()) return positions_ended();
  const size_t address_at = segment_.key_prefix().bytes().size();
  const std::string_view key = position_frames_.key();
  if (key.size() < address_at + FRAME_ADDRESS_BYTES) {
    return segment_.corrupt(BaseLane::Positions, "a position-lane key is shorter than its term id");
  }
  if (key.substr(address_at, FRAME_ADDRESS_BYTES) != address) {
    return segment_.corrupt(BaseLane::Positions,
                            "a posting frame has no position lane at the same key");
  }
  KORVEL_TRY_VOID(frame_positions_.decode(position_frames_.value()));
  if (frame_positions_.size() != postings_.size() - postings_before) {
    return std::unexpected<StorageError>(StorageError::ValueDecode{
        .cf = "t_pos", .what = "position lane length does not match its frame"});
  }
  // The docno follows the four bytes of the term id in the address.
  KORVEL_TRY_VOID(check_frame(postings_before, base::load_be32(address.data() + sizeof(uint32_t))));

  const auto positions = frame_positions_.positions();
  const uint64_t total = uint64_t{positions_.size()} + positions.size();
  constexpr uint64_t OFFSET_MAX = std::numeric_limits<uint32_t>::max();
  // Offsets have 32 bits, so the sum is taken in 64: a total of 4294967295 still passes, one more
  // is refused.
  if (total > OFFSET_MAX) {
    return std::unexpected<StorageError>(StorageError::LimitExceeded{
        .format = "t_pos", .field = "positions of a term", .limit = OFFSET_MAX, .actual = total});
  }
  const auto first = static_cast<uint32_t>(positions_.size());
  // Starts at 1 because the frame's offset 0 is the end of the previous frame, already in the
  // list. With 5 positions so far and frame offsets 0, 2, 3, it adds 7 and 8.
  for (size_t i = 1; i <= frame_positions_.size(); ++i) {
    offsets_.push_back(first + frame_positions_.offsets()[i]);
  }
  positions_.insert(positions_.end(), positions.begin(), positions.end());
  return {};
}

Status TermWalk::check_frame(size_t begin, uint32_t key_docno) const {
  const auto docnos = postings_.docnos();
  const auto frequencies = postings_.frequencies().subspan(begin);
  // Each frame must begin past the one before it: if the last docno so far is 41, docno_min is 42.
  // An empty answer means that no rule is broken.
  const std::string_view broken =
      broken_frame_rule(docnos.subspan(begin), frequencies,
                        {.key_docno = key_docno,
                         .docno_min = begin == 0 ? 0 : docnos[begin - 1] + 1,
                         .doc_count = segment_.doc_count()});
  if (!broken.empty()) return segment_.corrupt(BaseLane::Postings, broken);

  const auto offsets = frame_positions_.offsets();
  // Offsets 0, 2, 3 fit the frequencies 2, 1. append_frame() has compared the lengths before, so i
  // + 1 stays within the offsets.
  for (size_t i = 0; i < frequencies.size(); ++i) {
    if (offsets[i + 1] - offsets[i] != frequencies[i]) {
      return segment_.corrupt(BaseLane::Positions,
                              "position count does not match the frame's term frequency");
    }
  }
  return {};
}

std::unexpected<StorageError> TermWalk::positions_ended() const {
  if (position_frames_.status()) {
    return scan_failed(segment_, "position lane scan", *position_frames_.status(),
                       BaseLane::Positions, "the position lane could not be scanned completely");
  }
  return segment_.corrupt(BaseLane::Positions,
                          "the position lanes do not correspond one-to-one with the frames");
}

// Runs when the dictionary has no more terms. With three terms the ids end at 2, so a frame of id
// 3 is still under the scan here.
Status TermWalk::check_end() {
  if (frames_.valid()) {
    return segment_.corrupt(BaseLane::Postings,
                            "a posting frame names a term id the dictionary lacks");
  }
  if (frames_.status()) {
    return scan_failed(segment_, "posting frame scan", *frames_.status(), BaseLane::Postings,
                       "the frame lane could not be scanned completely");
  }
  if (position_frames_.valid() || position_frames_.status()) return positions_ended();
  return {};
}

DocumentFrequencyWalk::DocumentFrequencyWalk(const SegmentReader& segment)
    : segment_(segment),
      txn_(begin_snapshot(segment)),
      dictionary_(segment, txn_, "dictionary scan"),
      frequencies_(
          scan_once(txn_, segment.db().cf().t_stat, keys::id_range(segment.key_prefix()))) {}

Result<std::optional<DocumentFrequencyWalk::Term>> DocumentFrequencyWalk::next() {
  if (finished_) return std::nullopt;
  auto term = read_term();
  finished_ = !term || !*term;
  return term;
}

// Expects exactly one df entry for each term, in the same order, whereas TermWalk accepts a term
// without frames.
Result<std::optional<DocumentFrequencyWalk::Term>> DocumentFrequencyWalk::read_term() {
  KORVEL_TRY(entry, dictionary_.next());
  // Comes before the checks below, which would take a failed scan for a clean end or for a lane
  // that is too short.
  if (!frequencies_.valid() && frequencies_.status()) {
    return scan_failed(segment_, "df scan", *frequencies_.status(), BaseLane::Statistics,
                       "the df lane could not be scanned");
  }
  if (!entry) {
    if (!frequencies_.valid()) return std::nullopt;
    return segment_.corrupt(BaseLane::Statistics,
                            "the df lane covers more terms than the dictionary");
  }
  if (!frequencies_.valid()) {
    return segment_.corrupt(BaseLane::Statistics,
                            "the df lane covers fewer terms than the dictionary");
  }
  const size_t id_at = segment_.key_prefix().bytes().size() + 1;
  const std::string_view key = frequencies_.key();
  if (key.size() < id_at + sizeof(uint32_t)) {
    return segment_.corrupt(BaseLane::Statistics, "a df key is shorter than its term id");
  }
  // With df entries for ids 0, 1, 3, the third term has id 2 but finds 3 and fails.
  if (base::load_be32(key.data() + id_at) != entry->term_id) {
    return segment_.corrupt(BaseLane::Statistics,
                            "a df entry does not sit at its dictionary position");
  }
  KORVEL_TRY(frequency, decode_document_frequency(frequencies_.value()));
  frequencies_.next();
  return Term{.term = entry->term, .document_frequency = frequency};
}

}  // namespace korvel::storage
