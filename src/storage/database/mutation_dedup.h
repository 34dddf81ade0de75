// The stored side of idempotent writes: what each applied mutation id was answered, how far the
// oldest of them were forgotten (the watermark), and the root that binds both.
//
// Threads: any. Writes to one namespace wait for each other.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "peladb/db.h"
#include "storage/database/storage_db.h"
#include "storage/format/dedup_state.h"

namespace korvel::storage::dedup {

// In the byte order of the mutation ids.
Result<std::vector<DedupRecord>> load_records(const StorageDb& db, std::string_view namespace_name);
Result<std::optional<std::string>> load_watermark(const StorageDb& db,
                                                  std::string_view namespace_name);

// The namespace's root as it will be with `change`.
Result<base::ContentDigest> state_root(StorageDb& db, std::string_view namespace_name,
                                       const DedupChange& change = {});

// Commits the change and the new root in one transaction: forgetting many old mutations and moving
// the watermark behind them is one commit, not one each.
Status apply(StorageDb& db, std::string_view namespace_name, const DedupChange& change);
// The same with whatever `also` adds to the transaction.
Status apply_with(StorageDb& db, std::string_view namespace_name, const DedupChange& change,
                  base::FunctionRef<void(peladb::Txn&)> also);

Status record_mutation(StorageDb& db, std::string_view namespace_name, const DedupRecord& record);

// For a transaction that changes more than one namespace. The caller holds the entry's lock from
// here to the commit.
Result<DedupState*> locked_state(const StorageDb& db, std::string_view namespace_name,
                                 DedupStates::Entry& entry);
// As state_root(). Without a change it takes the stored root, which was committed with the records.
Result<base::ContentDigest> locked_root(const StorageDb& db, std::string_view namespace_name,
                                        DedupStates::Entry& entry, const DedupChange& change);
void stage(peladb::Txn& txn, const StorageDb& db, std::string_view namespace_name,
           const DedupChange& change, const base::ContentDigest& root);

}  // namespace korvel::storage::dedup
