/*
 * Reads stored impacts by walking a key range, decoding each term's postings and checking them
 * against the number of documents. scan_impacts() does the walking for both layouts;
 * scan_generation() wraps it with a slot pin and a hasher, so that one pass yields the digest, the
 * counts and, if wanted, the postings. Verifying and loading differ just in whether postings are
 * kept. load_impact_terms() goes another way: it looks up single terms by key and never computes
 * the digest.
 */
#include "storage/channel/impact_generation.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "base/function_ref.h"
#include "base/result.h"
#include "base/utf8.h"
#include "storage/channel/generation_digest.h"
#include "storage/database/range_scan.h"
#include "storage/format/impact_values.h"

namespace korvel::storage::channels {
namespace {

constexpr std::string_view WRONG_KIND = "channel ref kind is not Impact";
constexpr std::string_view NO_META = "generation meta is absent";
constexpr std::string_view UNSOUND = "persisted lane violates its invariants";

std::unexpected<StorageError> damaged(const SegmentRef& segment, std::string_view invariant) {
  return corrupt_segment(segment, "t_imp", invariant);
}

// What ImpactLane asks of a term's postings.
bool is_sound(std::span<const index::ImpactPosting> postings, size_t doc_count) {
  // Docnos must ascend strictly, which makes the last one the largest, so one comparison bounds
  // them all. With 10 documents, 2, 5, 9 is sound; 2, 5, 5 fails on the repeated 5; and 2, 12, 9
  // passes the bound but fails because 12 is not below 9.
  return postings.empty() ||
         (postings.back().docno < doc_count &&
          std::ranges::adjacent_find(postings, std::greater_equal<>(),
                                     &index::ImpactPosting::docno) == postings.end());
}

void append_term(index::ImpactPostings& out, std::string_view term,
                 std::span<const index::ImpactPosting> postings) {
  out.begin_term(term);
  for (const auto [docno, impact] : postings) out.append(docno, impact);
}

struct ScannedImpacts {
  VerifiedImpacts impacts;
  bool is_sound = true;  // reported only once the stored bytes are known to be the right ones
};

using TermVisitor = base::FunctionRef<void(std::string_view term, std::string_view value,
                                           std::span<const index::ImpactPosting> postings)>;

// Decodes the identity map first, since its length is the document count that the postings are
// checked against. Undecodable values end the scan at once, whereas unsound postings merely clear
// a flag, and the visitor still sees the remaining terms.
Result<ScannedImpacts> scan_impacts(const StorageDb& db, const SegmentRef& segment,
                                    std::string_view meta, const keys::Range& terms,
                                    TermVisitor visit) {
  KORVEL_TRY(identities, decode_identity_map(meta));
  // The identity map is itself a stored value, so the count starts at 1: a generation of 3 terms
  // has 4 records.
  ScannedImpacts scanned{{.identities = std::move(identities), .records = 1, .bytes = meta.size()}};
  std::vector<index::ImpactPosting> postings;
  peladb::DbIterator scan = scan_range(db, db.cf().t_imp, terms, peladb::CacheUse::Bypass);
  for (; scan.valid(); scan.next()) {
    // Whatever follows the range's start is taken as the term, so `terms` must start exactly where
    // the terms themselves do.
    const std::string_view term = scan.key().substr(terms.start.size());
    if (!base::is_valid_utf8(term)) return damaged(segment, "term key is not UTF-8");
    // One buffer serves all terms. The span given to the visitor is overwritten by the next term
    // and must not be kept.
    KORVEL_TRY_VOID(decode_impact_postings_into(scan.value(), postings));
    scanned.is_sound &= is_sound(postings, scanned.impacts.identities.size());
    ++scanned.impacts.records;
    scanned.impacts.bytes += scan.value().size();
    visit(term, scan.value(), postings);
  }
  // The loop also ends when reading fails. Without this check a scan cut short would pass for a
  // shorter lane.
  KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  return scanned;
}

// `kept` may be nullptr.
Result<VerifiedImpacts> scan_generation(const StorageDb& db, const SegmentRef& segment,
                                        const ChannelRef& ref, index::ImpactPostings* kept) {
  if (ref.kind != ChannelKind::Impact) return damaged(segment, WRONG_KIND);
  // Held until the function returns, so it covers the read of the identity map as well as the
  // scan.
  KORVEL_TRY(pin, SlotPin::acquire(db.slots(), segment));
  KORVEL_TRY(meta, db.read(db.cf().t_imp, keys::generation_head_key(segment, ref.digest)));
  if (!meta) return damaged(segment, NO_META);

  // The count comes from the reference, not from the store. If the reference says 3 terms and the
  // scan finds 2, finish() fails before any digest is compared.
  ImpactGenerationHasher hasher(*meta, ref.count);
  KORVEL_TRY(scanned,
             scan_impacts(db, segment, *meta, keys::generation_id_range(segment, ref.digest),
                          [&](std::string_view term, std::string_view value, auto postings) {
                            hasher.push(term, value);
                            if (kept != nullptr) append_term(*kept, term, postings);
                          }));
  const Result<ChannelRef> stored = hasher.finish();
  if (!stored) return damaged(segment, "term count differs from the channel ref");
  KORVEL_TRY_VOID(check_generation_content(segment, *stored, ref));
  // Comes after the digest on purpose: foreign or altered bytes are reported as such, and this
  // error is left for bytes that are the right ones and still break the rules.
  if (!scanned.is_sound) return damaged(segment, UNSOUND);
  return std::move(scanned.impacts);
}

}  // namespace

Result<VerifiedImpacts> verify_impact_generation(const StorageDb& db, const SegmentRef& segment,
                                                 const ChannelRef& ref) {
  return scan_generation(db, segment, ref, nullptr);
}

Result<index::ImpactLane> load_impact_generation(const StorageDb& db, const SegmentRef& segment,
                                                 const ChannelRef& ref) {
  index::ImpactPostings postings;
  // Postings are collected before the digest is known. When the scan fails they are dropped with
  // this function, so unverified ones do not get out.
  KORVEL_TRY(impacts, scan_generation(db, segment, ref, &postings));
  auto lane = index::ImpactLane::from_entries(std::move(impacts.identities), std::move(postings));
  if (!lane) return damaged(segment, UNSOUND);
  return *std::move(lane);
}

Result<std::optional<VerifiedImpacts>> verify_segment_impacts(const StorageDb& db,
                                                              const SegmentRef& segment) {
  KORVEL_TRY(pin, SlotPin::acquire(db.slots(), segment));
  KORVEL_TRY(meta, db.read(db.cf().t_imp, keys::head_key(segment)));
  if (!meta) return std::nullopt;
  // This layout has no digest or expected count to compare with, so the visitor does nothing and
  // the checks are limited to decoding, UTF-8 and soundness.
  KORVEL_TRY(scanned, scan_impacts(db, segment, *meta, keys::id_range(segment), [](auto...) {}));
  if (!scanned.is_sound) return damaged(segment, UNSOUND);
  return std::move(scanned.impacts);
}

Result<index::ImpactPostings> load_impact_terms(const SegmentReader& segment, const ChannelRef& ref,
                                                std::span<const index::SparseTerm> terms) {
  if (ref.kind != ChannelKind::Impact) return damaged(segment.segment(), WRONG_KIND);
  std::vector<std::string_view> names;
  for (const index::SparseTerm& term : terms) names.push_back(term.term);
  // Brings the terms into byte order and drops repeats, as a query may name a term twice: b, a, b
  // becomes a, b. Otherwise the same term would be begun twice in the result.
  std::ranges::sort(names);
  names.erase(std::ranges::unique(names).begin(), names.end());

  const StorageDb& db = segment.db();
  index::ImpactPostings found;
  std::vector<index::ImpactPosting> postings;
  std::string value;
  for (const std::string_view name : names) {
    KORVEL_TRY(is_stored,
               db.read(db.cf().t_imp,
                       keys::generation_term_key(segment.key_prefix(), ref.digest, name), value));
    // A term the segment does not contain is no error; it simply has no postings in the result.
    if (!is_stored) continue;
    KORVEL_TRY_VOID(decode_impact_postings_into(value, postings));
    if (!is_sound(postings, segment.doc_count())) return damaged(segment.segment(), UNSOUND);
    append_term(found, name, postings);
  }
  if (found.term_count() != 0) return found;

  // A generation that isn't there must not pass for one without these terms. Any of its terms
  // proves it; its identity map would as well, but is as long as the segment.
  const keys::Range range = keys::generation_id_range(segment.key_prefix(), ref.digest);
  const peladb::DbIterator any_term = scan_range(db, db.cf().t_imp, range);
  // Asked before valid() is trusted, so that a failed read is reported as what it is and not as an
  // absent generation.
  KORVEL_TRY_VOID(check_scan_complete(any_term.status()));
  // A generation of 0 terms has none to show, so for it an empty range is accepted.
  if (ref.count != 0 && !any_term.valid()) return damaged(segment.segment(), NO_META);
  return found;
}

}  // namespace korvel::storage::channels
