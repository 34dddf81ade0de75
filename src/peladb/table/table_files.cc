#include "peladb/table/table_files.h"

#include <algorithm>
#include <string>

#include "base/hash.h"
#include "base/result.h"
#include "peladb/table/table_format.h"
#include "peladb/table/table_iterator.h"
#include "peladb/tier/tier_file.h"

namespace peladb {

namespace {

using korvel::base::Sha256;

constexpr uint64_t PIECE_BYTES = 1 << 20;

// Feeds the first `length` bytes of a file to the digest, and to `copy` unless that is nullptr.
Status read_file(TierStorage& storage, const std::string& path, uint64_t length, Sha256& digest,
                 TierWriter* copy) {
  KORVEL_TRY(file, open_table_file(storage, path));
  std::string piece;
  for (uint64_t offset = 0; offset < length; offset += piece.size()) {
    piece.resize(std::min(length - offset, PIECE_BYTES));
    KORVEL_TRY_VOID(file->read_exact_at(piece, offset));
    digest.update(piece);
    if (copy != nullptr) KORVEL_TRY_VOID(copy->write_all(piece));
  }
  return copy == nullptr ? Status() : copy->sync();
}

// The digest of the table's files, which are copied to those of `copy` unless that is nullptr.
Result<Table::Digest> read_files(const Table& table, const Table* copy) {
  Sha256 hasher;
  for (const bool is_value_log : {false, true}) {
    const uint64_t length = is_value_log ? table.meta().vlog_bytes : table.meta().klog_bytes;
    if (length == 0) continue;
    const auto path_of = [&](const Table& owner) {
      return is_value_log ? value_log_path(owner.klog_path()) : owner.klog_path();
    };
    std::unique_ptr<TierWriter> writer;
    if (copy != nullptr) {
      KORVEL_TRY_ASSIGN(writer, copy->storage().create(path_of(*copy)));
    }
    KORVEL_TRY_VOID(read_file(table.storage(), path_of(table), length, hasher, writer.get()));
  }
  Table::Digest digest;
  hasher.finish().copy(digest.data(), digest.size());
  return digest;
}

Status verify(const Table& table) {
  table.evict_reader();  // its index was verified when it was opened, which can be months ago
  KORVEL_TRY(reader, table.reader());
  TableIter entries(std::move(reader), CacheUse::Bypass);
  std::string value;
  for (entries.seek_to_first(); entries.valid(); entries.next()) {
    if (!entries.entry().separated()) continue;
    value.clear();
    KORVEL_TRY_VOID(entries.append_value(value));
  }
  if (entries.status()) return std::unexpected(*entries.status());
  return {};
}

}  // namespace

Result<Table::Digest> table_content_digest(const Table& table) {
  if (const auto known = table.known_digest()) return *known;
  KORVEL_TRY(digest, read_files(table, nullptr));
  table.remember_digest(digest);
  return digest;
}

Status copy_table_to_tier(const Table& from, const Table& to) {
  KORVEL_TRY_VOID(verify(from));
  KORVEL_TRY(digest, read_files(from, &to));
  to.remember_digest(digest);
  return {};
}

}  // namespace peladb
