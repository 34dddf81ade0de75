/*
 * Encodes dedup records as values of m_meta and keeps a loaded state and root for each namespace
 * in its DedupStates::Entry, which have to match what is committed. A write locks the entry, loads
 * the state if there is none, computes the root that the change leads to, stages all of it in one
 * transaction, and updates the entry once the commit has succeeded. Asking for the root without a
 * change tries the entry, then the stored key, and loads the records last. locked_state(),
 * locked_root() and stage() are the same steps for a caller that takes the locks itself.
 */
#include "storage/database/mutation_dedup.h"

#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "base/utf8.h"
#include "storage/database/range_scan.h"
#include "storage/format/metadata_keys.h"

namespace korvel::storage::dedup {
namespace {

constexpr uint32_t DOC_VERSIONS_MAX = 1U << 24;
// A record takes 17 bytes and 16 more for each version: 49 with two.
constexpr size_t HEAD_BYTES = 17;
constexpr size_t DOC_VERSION_BYTES = 16;

std::unexpected<StorageError> malformed(std::string_view what) {
  return std::unexpected<StorageError>(StorageError::ValueDecode{.cf = "m_meta", .what = what});
}

// Integers are big-endian, in the order in which decode_record() reads them. The mutation id is
// left out, as the key ends with it.
std::string encode_record(const DedupRecord& record) {
  std::string value;
  value.reserve(HEAD_BYTES + record.doc_versions.size() * DOC_VERSION_BYTES);
  base::put_be64(value, record.first_log_position);
  base::put_be32(value, record.documents_written);
  base::put_u8(value, record.sealed_segment ? 1 : 0);
  base::put_be32(value, static_cast<uint32_t>(record.doc_versions.size()));
  for (const index::DocVersionId& version : record.doc_versions) {
    base::put_be64(value, version.region_id);
    base::put_be64(value, version.log_position);
  }
  return value;
}

Result<DedupRecord> decode_record(std::string_view mutation_id, std::string_view value) {
  if (!base::is_valid_utf8(mutation_id)) return malformed("dedup mutation id is not UTF-8");

  DedupRecord record{.mutation_id = std::string(mutation_id)};
  base::ByteReader reader(value);
  uint8_t sealed = 0;
  uint32_t count = 0;
  if (!reader.read_be64(record.first_log_position) || !reader.read_be32(record.documents_written) ||
      !reader.read_u8(sealed) || !reader.read_be32(count)) {
    return malformed("truncated dedup record");
  }
  if (count > DOC_VERSIONS_MAX) {
    return std::unexpected(StorageError::LimitExceeded{.format = "mutation_dedup/v1",
                                                       .field = "doc versions",
                                                       .limit = DOC_VERSIONS_MAX,
                                                       .actual = count});
  }
  // Comes before the resize, so that a count that does not fit the value allocates nothing. Extra
  // bytes are refused too: a count of 1 needs exactly 16 after the head.
  if (reader.remaining() != count * DOC_VERSION_BYTES) return malformed("truncated dedup record");

  record.sealed_segment = sealed != 0;
  record.doc_versions.resize(count);
  const char* at = reader.rest().data();
  for (index::DocVersionId& version : record.doc_versions) {
    version = {.region_id = base::load_be64(at), .log_position = base::load_be64(at + 8)};
    at += DOC_VERSION_BYTES;
  }
  return record;
}

}  // namespace

Result<std::vector<DedupRecord>> load_records(const StorageDb& db,
                                              std::string_view namespace_name) {
  const std::string prefix = keys::dedup_record_prefix(namespace_name);
  // 0xFF occurs in no UTF-8 text, so the upper end lies behind each valid id.
  peladb::DbIterator scan = scan_range(db, db.cf().m_meta, {prefix, prefix + '\xFF'});
  std::vector<DedupRecord> records;
  for (; scan.valid(); scan.next()) {
    KORVEL_TRY(record, decode_record(scan.key().substr(prefix.size()), scan.value()));
    records.push_back(std::move(record));
  }
  // A failed read ends the loop just as the end of the range does; without this check a partial
  // list would pass for the whole.
  KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  return records;
}

Result<std::optional<std::string>> load_watermark(const StorageDb& db,
                                                  std::string_view namespace_name) {
  KORVEL_TRY(watermark, db.read(db.cf().m_meta, keys::dedup_watermark_key(namespace_name)));
  if (watermark && !base::is_valid_utf8(*watermark)) {
    return malformed("dedup watermark is not UTF-8");
  }
  return watermark;
}

// Fills the entry when both loads have succeeded, so after a failure it is still empty and the
// next call tries again. The pointer leads into the entry, hence the lock has to outlast its use.
Result<DedupState*> locked_state(const StorageDb& db, std::string_view namespace_name,
                                 DedupStates::Entry& entry) {
  if (!entry.state) {
    KORVEL_TRY(records, load_records(db, namespace_name));
    KORVEL_TRY(watermark, load_watermark(db, namespace_name));
    entry.state.emplace(std::string(namespace_name), records, std::move(watermark));
  }
  return &*entry.state;
}

Result<base::ContentDigest> locked_root(const StorageDb& db, std::string_view namespace_name,
                                        DedupStates::Entry& entry, const DedupChange& change) {
  // The root hashes all records, so the one after a change cannot be derived from the stored root.
  // It is not kept in the entry, because the change is not committed yet.
  if (!change.empty()) {
    KORVEL_TRY(state, locked_state(db, namespace_name, entry));
    return state->root_after(change);
  }
  if (!entry.root) {
    KORVEL_TRY(stored, db.read(db.cf().m_meta, keys::dedup_root_key(namespace_name)));
    if (stored) entry.root = base::ContentDigest::from_bytes(*stored);
  }
  // There is no stored root for a namespace without writes, so the state is hashed even if it is
  // empty.
  if (!entry.root) {
    KORVEL_TRY(state, locked_state(db, namespace_name, entry));
    entry.root = state->root_after({});
  }
  return *entry.root;
}

void stage(peladb::Txn& txn, const StorageDb& db, std::string_view namespace_name,
           const DedupChange& change, const base::ContentDigest& root) {
  const peladb::ColumnFamilyRef& family = db.cf().m_meta;
  std::string key = keys::dedup_record_prefix(namespace_name);
  const size_t prefix_bytes = key.size();
  for (const DedupRecord& record : change.puts) {
    // Replaces everything behind the prefix, so a short id keeps no bytes of a longer one before
    // it.
    key.replace(prefix_bytes, std::string::npos, record.mutation_id);
    txn.stage_write(family, key, encode_record(record));
  }
  // Staged after the puts, so that an id in both ends up deleted. The last argument makes the
  // write a tombstone.
  for (const std::string& id : change.deletes) {
    key.replace(prefix_bytes, std::string::npos, id);
    txn.stage_write(family, key, {}, 0, true);
  }
  if (change.watermark) {
    txn.stage_write(family, keys::dedup_watermark_key(namespace_name), *change.watermark);
  }
  txn.stage_write(family, keys::dedup_root_key(namespace_name), root.view());
}

Result<base::ContentDigest> state_root(StorageDb& db, std::string_view namespace_name,
                                       const DedupChange& change) {
  DedupStates::Entry& entry = db.dedup_states().entry(namespace_name);
  const std::lock_guard lock(entry.mutex);
  return locked_root(db, namespace_name, entry, change);
}

Status apply(StorageDb& db, std::string_view namespace_name, const DedupChange& change) {
  return apply_with(db, namespace_name, change, [](peladb::Txn&) {});
}

Status apply_with(StorageDb& db, std::string_view namespace_name, const DedupChange& change,
                  base::FunctionRef<void(peladb::Txn&)> also) {
  DedupStates::Entry& entry = db.dedup_states().entry(namespace_name);
  const std::lock_guard lock(entry.mutex);
  KORVEL_TRY(state, locked_state(db, namespace_name, entry));
  const base::ContentDigest root = state->root_after(change);

  // The lock is what keeps writers apart. A checked transaction would also refuse keys whose last
  // commit is not visible yet, because an earlier one of another namespace is still being written.
  peladb::Txn txn = db.engine().begin_txn(peladb::IsolationLevel::ReadCommitted);
  stage(txn, db, namespace_name, change, root);
  also(txn);
  // A failed commit returns here, with state and root still those of the last commit. Updated any
  // earlier, they would run ahead of the store and spoil the next root.
  KORVEL_TRY_VOID(txn.commit());
  state->apply(change);
  entry.root = root;
  return {};
}

Status record_mutation(StorageDb& db, std::string_view namespace_name, const DedupRecord& record) {
  // A record with an id that is already stored replaces the old one.
  return apply(db, namespace_name, {.puts = {record}});
}

}  // namespace korvel::storage::dedup
