#include "peladb/table/table.h"

#include "peladb/common/comparator.h"
#include "peladb/table/table_cache.h"
#include "peladb/table/table_format.h"
#include "peladb/table/table_reader.h"
#include "peladb/tier/tier.h"

namespace peladb {

namespace {

std::unique_ptr<const TableOpenRequest> with_slot(TableOpenRequest request) {
  request.slot = std::make_shared<TableSlot>();
  return std::make_unique<const TableOpenRequest>(std::move(request));
}

}  // namespace

Table::Table(TableMeta meta, TableOpenRequest request, std::shared_ptr<TableCache> cache)
    : meta_(std::move(meta)), request_(with_slot(std::move(request))), cache_(std::move(cache)) {}

Table::~Table() {
  if (!obsolete_.load(std::memory_order_relaxed)) return;
  cache_->remove(meta_.id);
  for (const std::string& path : {request_->klog_path, value_log_path(request_->klog_path)}) {
    // Also without a reader: a deleted file takes up its space for as long as it is open.
    request_->storage->evict(path);
    // A published table may be read by other databases. What can't be removed now is swept when the
    // database is next opened.
    if (!meta_.object) (void)request_->storage->remove(path);
  }
}

const std::string& Table::klog_path() const { return request_->klog_path; }

Result<std::shared_ptr<const TableReader>> Table::reader() const {
  return cache_->get_or_open(*request_);
}

void Table::evict_reader() const {
  if (cache_->remove(meta_.id) == nullptr) return;
  request_->storage->evict(request_->klog_path);
  request_->storage->evict(value_log_path(request_->klog_path));
}

std::pair<std::string, std::string> table_key_span(const TableList& tables,
                                                   const Comparator& comparator) {
  if (tables.empty()) return {};
  const std::string* smallest = &tables.front()->meta().smallest;
  const std::string* largest = &tables.front()->meta().largest;
  for (const TableRef& table : tables) {
    if (comparator.compare(table->meta().smallest, *smallest) < 0)
      smallest = &table->meta().smallest;
    if (comparator.compare(table->meta().largest, *largest) > 0) largest = &table->meta().largest;
  }
  return {*smallest, *largest};
}

}  // namespace peladb
