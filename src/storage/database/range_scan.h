// Scans over a range of keys, positioned on its first entry:
//
//   peladb::DbIterator scan = scan_range(db, db.cf().d_doc, keys::segment_range(segment));
//   for (; scan.valid(); scan.next()) use(scan.key(), scan.value());
//   KORVEL_TRY_VOID(check_scan_complete(scan.status()));
#pragma once

#include "peladb/db.h"
#include "storage/database/storage_db.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage {

// In the state that the transaction reads.
inline peladb::DbIterator scan_range(peladb::Txn& txn, const peladb::ColumnFamilyRef& family,
                                     const keys::Range& range,
                                     peladb::CacheUse cache_use = peladb::CacheUse::Fill) {
  peladb::DbIterator scan = txn.range(family, peladb::Bound::included(range.start),
                                      peladb::Bound::excluded(range.end), cache_use);
  scan.seek_to_first();
  return scan;
}

// In the present state, the calling thread's own commits included.
inline peladb::DbIterator scan_range(const StorageDb& db, const peladb::ColumnFamilyRef& family,
                                     const keys::Range& range,
                                     peladb::CacheUse cache_use = peladb::CacheUse::Fill) {
  db.await_visible_commits();  // a transaction would wait for a second only
  peladb::Txn txn = db.engine().begin_txn(peladb::IsolationLevel::Snapshot);
  return scan_range(txn, family, range, cache_use);
}

}  // namespace korvel::storage
