/*
 * Ties a table's metadata, its open request and the shared cache together for as long as anyone
 * refers to the table. Reads go through reader(), which asks the cache and has the request note a
 * failure. Questions about key ranges are answered from the metadata where possible. Destruction
 * first takes the reader out of the cache and then, only for a table marked obsolete, deals with
 * the files.
 */
#include "peladb/table/table.h"

#include "base/result.h"
#include "peladb/common/comparator.h"
#include "peladb/table/table_cache.h"
#include "peladb/table/table_format.h"
#include "peladb/table/table_iterator.h"
#include "peladb/table/table_reader.h"
#include "peladb/tier/tier.h"

namespace peladb {

namespace {

// Each handle gets a slot of its own. It is shared because the cache entry also refers to it, to
// fill it and to empty it again on eviction.
std::unique_ptr<const TableOpenRequest> with_slot(TableOpenRequest request) {
  request.slot = std::make_shared<TableSlot>();
  return std::make_unique<const TableOpenRequest>(std::move(request));
}

}  // namespace

Table::Table(TableMeta meta, TableOpenRequest request, std::shared_ptr<TableCache> cache)
    : meta_(std::move(meta)), request_(with_slot(std::move(request))), cache_(std::move(cache)) {}

Table::~Table() {
  cache_->remove(request_->id);
  // Relaxed order is enough: whoever set the mark through a TableRef held a reference, and the
  // release of that reference comes before the destructor runs.
  if (!obsolete_.load(std::memory_order_relaxed)) return;
  // The key file last: once it is gone, so is the table.
  for (const std::string& path : {value_log_path(request_->klog_path), request_->klog_path}) {
    // Also without a reader: a deleted file takes up its space for as long as it is open.
    request_->storage->evict(path);
    // A published table may be read by other databases. What can't be removed now is swept when the
    // database is next opened.
    if (!meta_.object) (void)request_->storage->remove(path);
  }
}

const std::string& Table::klog_path() const { return request_->klog_path; }

TierStorage& Table::storage() const { return *request_->storage; }

std::optional<Table::Digest> Table::known_digest() const {
  // The digest is copied out under the lock, so a concurrent remember_digest() cannot change it
  // halfway through.
  const std::lock_guard lock(digest_mutex_);
  return digest_;
}

void Table::remember_digest(const Digest& digest) const {
  const std::lock_guard lock(digest_mutex_);
  digest_ = digest;
}

Result<std::shared_ptr<const TableReader>> Table::reader() const {
  Result<std::shared_ptr<const TableReader>> opened = cache_->get_or_open(*request_);
  if (!opened) [[unlikely]]
    request_->note(opened.error());
  return opened;
}

bool Table::is_damaged() const { return request_->damaged->load(std::memory_order_relaxed); }

Result<bool> Table::holds_entry_in(std::string_view start, std::string_view end, End end_is) const {
  const KeyOrder order(*request_->comparator);
  const auto is_before_end = [&](std::string_view key) {
    return end_is == End::Included ? !order.less(end, key) : order.less(key, end);
  };
  // The table lies wholly before or wholly behind the range.
  if (order.less(meta_.largest, start) || !is_before_end(meta_.smallest)) return false;
  // From here on the ranges overlap, so a smallest or largest key inside the range is itself an
  // entry that proves the answer. For a table c-k, the range a-d is settled by c without a read.
  // Only a range that lies between the two keys, such as e-f, needs the search below.
  if (!order.less(meta_.smallest, start) || is_before_end(meta_.largest)) return true;
  KORVEL_TRY(opened, reader());
  TableIter entries(std::move(opened), CacheUse::Bypass);
  // Higher sequences of a key come first, so the highest possible one lands at or before all
  // versions of `start`.
  entries.seek(start, UINT64_MAX);
  if (entries.status()) return std::unexpected(*entries.status());
  return entries.valid() && is_before_end(entries.entry().key);
}

void Table::evict_reader() const {
  // The returned reference is dropped at the end of this condition. A reader that nobody else uses
  // is therefore closed before the storage is told to evict its files. Readers already handed out
  // stay usable.
  if (cache_->remove(request_->id) == nullptr) return;
  request_->storage->evict(request_->klog_path);
  request_->storage->evict(value_log_path(request_->klog_path));
}

std::set<uint64_t> table_ids(const TableList& tables) {
  std::set<uint64_t> ids;
  for (const TableRef& table : tables) ids.insert(table->id());
  return ids;
}

std::pair<std::string, std::string> table_key_span(const TableList& tables,
                                                   const Comparator& comparator) {
  if (tables.empty()) return {};
  const std::string* smallest = &tables.front()->meta().smallest;
  const std::string* largest = &tables.front()->meta().largest;
  // The list may be in any order and its tables may overlap, so both bounds are compared for every
  // table. The pointers avoid copying a string at each improvement; the tables in the list keep
  // them valid.
  for (const TableRef& table : tables) {
    if (comparator.compare(table->meta().smallest, *smallest) < 0)
      smallest = &table->meta().smallest;
    if (comparator.compare(table->meta().largest, *largest) > 0) largest = &table->meta().largest;
  }
  return {*smallest, *largest};
}

}  // namespace peladb
