/*
 * Decodes vector records from v_vec and refuses a segment whose records disagree with its summary.
 * A full load reads the summary first: its dimension is needed to decode the records, its count to
 * tell whether they are complete. The scan then feeds each checked record into a VectorSet, from
 * which the flat index is made. A probe reads a single record by its slot and checks only that
 * one, against the dimension its caller gives.
 */
#include "storage/read/stored_vectors.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/database/range_scan.h"

namespace korvel::storage {
namespace {

constexpr std::string_view NOT_FINITE = "record contains a non-finite float";

std::unexpected<StorageError> damaged(const SegmentRef& segment, std::string_view invariant) {
  return corrupt_segment(segment, "v_vec", invariant);
}

bool all_finite(std::span<const float> values) {
  constexpr uint32_t EXPONENT = 0x7F800000;
  bool finite = true;
  for (const float value : values)
    finite &= (std::bit_cast<uint32_t>(value) & EXPONENT) != EXPONENT;
  return finite;
}

}  // namespace

Status visit_vector_records(
    peladb::DbIterator scan, const SegmentRef& segment, const VectorSummary& summary,
    base::FunctionRef<void(std::string_view value, const vector::VectorRecord& record)> visit) {
  uint32_t count = 0;
  for (; scan.valid(); scan.next(), ++count) {
    const std::string_view key = scan.key();
    const uint32_t slot = base::load_be32(key.data() + key.size() - sizeof(slot));
    // Tested before the sequence, so that a slot past the end gets its own message: after slots 0
    // and 1, a 3 is beyond a count of 3, but a gap under a count of 4.
    if (slot >= summary.record_count)
      return damaged(segment, "record slot beyond the summary count");
    if (slot != count)
      return damaged(segment, "record slots are not the gapless 0..count sequence");
    KORVEL_TRY(record, decode_vector_record(scan.value(), summary.dimension));
    if (!all_finite(record.values)) return damaged(segment, NOT_FINITE);
    visit(scan.value(), record);
  }
  // A scan that broke off looks like one that ended. Its status comes first, or a failed read
  // would be reported as a wrong record count.
  KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  if (count != summary.record_count)
    return damaged(segment, "record count differs from the summary");
  return {};
}

Result<std::optional<vector::FlatVectorIndex>> load_vector_segment(
    const StorageDb& db, const SegmentRef& segment,
    const std::optional<base::ContentDigest>& generation) {
  const keys::SegmentPrefix prefix(segment);
  // Summary and records are read from one snapshot, so a write in between can't make them
  // disagree.
  peladb::Txn txn = db.engine().begin_txn(peladb::IsolationLevel::Snapshot);
  std::string value;
  const std::string head_key =
      generation ? keys::generation_head_key(prefix, *generation) : keys::head_key(prefix);
  KORVEL_TRY(found, check_found(txn.get(db.cf().v_vec, head_key, value)));
  if (!found) return std::nullopt;
  KORVEL_TRY(summary, decode_vector_summary(value));
  const keys::Range range =
      generation ? keys::generation_id_range(prefix, *generation) : keys::id_range(prefix);
  vector::VectorSet records(summary.dimension);
  KORVEL_TRY_VOID(visit_vector_records(scan_range(txn, db.cf().v_vec, range), segment, summary,
                                       [&](std::string_view, const vector::VectorRecord& record) {
                                         std::ranges::copy(record.values,
                                                           records.append(record.key).begin());
                                       }));
  // The set goes in by slot, but the index orders it by key: a position in the index is not a
  // slot.
  KORVEL_TRY(index, vector::FlatVectorIndex::create(std::move(records), summary.metric));
  return index;
}

Result<vector::VectorRecord> load_probed_record(
    const StorageDb& db, const SegmentRef& segment,
    const std::optional<base::ContentDigest>& generation, uint32_t slot, uint32_t dimension) {
  KORVEL_TRY(value,
             db.read(db.cf().v_vec, generation ? keys::generation_id_key(segment, *generation, slot)
                                               : keys::id_key(segment, slot)));
  if (!value) return damaged(segment, "probed record slot is absent");
  KORVEL_TRY(record, decode_vector_record(*value, dimension));
  if (!all_finite(record.values)) return damaged(segment, NOT_FINITE);
  return record;
}

}  // namespace korvel::storage
