/*
 * Keeps a namespace's records as one byte string sorted by mutation id, with starts_ telling where
 * each record begins. edits_of() turns a change into edits in the same order; root_after() hashes
 * the state they lead to without making it, and apply() makes it. Both have to get the same change
 * on the same state, or the root does not fit the records.
 */
#include "storage/format/dedup_state.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "base/bytes.h"
#include "storage/format/digest_input.h"

namespace korvel::storage {
namespace {

constexpr std::string_view ROOT_DOMAIN = "korvel.dedup.state.v2";

// As the root hashes it; the stored record has another form.
void append_record(std::string& out, const DedupRecord& record) {
  // id_at() reads the id from the front of the record, so its size and bytes must stay first. With
  // an id of 3 bytes and one version a record takes 8 + 3 + 8 + 4 + 1 + 8 + 16 = 48 bytes.
  base::put_be64(out, record.mutation_id.size());
  out.append(record.mutation_id);
  base::put_be64(out, record.first_log_position);
  base::put_be32(out, record.documents_written);
  base::put_u8(out, record.sealed_segment ? 1 : 0);
  base::put_be64(out, record.doc_versions.size());
  for (const index::DocVersionId& version : record.doc_versions) {
    base::put_be64(out, version.region_id);
    base::put_be64(out, version.log_position);
  }
}

}  // namespace

DedupState::DedupState(std::string namespace_name, const std::vector<DedupRecord>& records,
                       std::optional<std::string> watermark)
    : namespace_name_(std::move(namespace_name)), watermark_(std::move(watermark)) {
  // Pointers are sorted instead of records, which spares copying their strings and versions.
  std::vector<const DedupRecord*> sorted(records.size());
  std::iota(sorted.begin(), sorted.end(), records.data());
  std::ranges::sort(sorted, {}, [](const DedupRecord* record) -> std::string_view {
    return record->mutation_id;
  });
  starts_.reserve(sorted.size());
  for (const DedupRecord* record : sorted) {
    starts_.push_back(records_.size());
    append_record(records_, *record);
  }
}

DedupState::Edits DedupState::edits_of(const DedupChange& change) {
  Edits edits;
  for (const DedupRecord& record : change.puts) {
    std::string& bytes = edits[record.mutation_id];
    // A later put of the same id replaces the earlier one; without this their bytes would be
    // joined.
    bytes.clear();
    append_record(bytes, record);
  }
  for (const std::string& id : change.deletes) edits[id].clear();
  return edits;
}

base::ContentDigest DedupState::root_after(const DedupChange& change) const {
  const Edits edits = edits_of(change);
  const std::optional<std::string>& watermark = change.watermark ? change.watermark : watermark_;
  // The count is hashed ahead of the records, so it is worked out first. From 5 records, replacing
  // one (-1 +1), adding one (+1) and deleting a known one (-1) leaves 5.
  uint64_t count = starts_.size();
  for (const auto& [id, record] : edits) {
    const size_t at = lower_bound(id);
    if (at < starts_.size() && id_at(at) == id) --count;
    if (!record.empty()) ++count;
  }

  base::Blake3 hash;
  hash.update(ROOT_DOMAIN);
  hash_sized(hash, namespace_name_);
  hash_u64(hash, count);

  const std::string_view records = records_;
  size_t done = 0;
  // Hashes the stored bytes up to the edit, then the new record, and goes on behind the old one.
  // This needs no merged copy, and as edits and records share one order, `done` only moves
  // forward.
  for (const auto& [id, record] : edits) {
    const size_t at = lower_bound(id);
    const size_t start = start_of(at);
    hash.update(records.substr(done, start - done));
    hash.update(record);
    done = at < starts_.size() && id_at(at) == id ? start_of(at + 1) : start;
  }
  hash.update(records.substr(done));

  // The length is given because a view made from the literal "\x00" alone would be empty.
  hash.update(watermark ? std::string_view("\x01", 1) : std::string_view("\x00", 1));
  if (watermark) hash_sized(hash, *watermark);
  return hash.finish();
}

void DedupState::apply(const DedupChange& change) {
  const Edits edits = edits_of(change);
  if (edits.size() == 1) {
    replace(edits.begin()->first, edits.begin()->second);
  } else if (!edits.empty()) {
    merge(edits);
  }
  if (change.watermark) watermark_ = change.watermark;
}

// In place: a write changes one record, and copying all the others would cost more.
void DedupState::replace(std::string_view id, std::string_view record) {
  const size_t at = lower_bound(id);
  const bool known = at < starts_.size() && id_at(at) == id;
  const size_t start = start_of(at);
  const size_t old_bytes = known ? start_of(at + 1) - start : 0;

  records_.replace(start, old_bytes, record);
  const auto place = starts_.begin() + static_cast<ptrdiff_t>(at);
  // Deleting an unknown id takes none of the branches below and shifts the later starts by 0, so
  // nothing changes.
  auto later = place;
  if (known && record.empty()) {
    later = starts_.erase(place);
  } else if (known) {
    later = place + 1;
  } else if (!record.empty()) {
    later = starts_.insert(place, start) + 1;
  }
  // The difference wraps when a record shrinks, and the addition wraps back: from 64 to 48 bytes,
  // the later starts still move down by 16.
  for (; later != starts_.end(); ++later) *later += record.size() - old_bytes;
}

// In one pass: trimming removes thousands of records at once.
void DedupState::merge(const Edits& edits) {
  std::string merged;
  std::vector<size_t> starts;
  merged.reserve(records_.size());
  starts.reserve(starts_.size() + edits.size());
  size_t done = 0;
  const auto keep_until = [&](size_t index) {
    const size_t from = start_of(done);
    // Has to run before the append, while merged.size() is still where the kept stretch will
    // begin. A start of 100 in a stretch from 80, put at 90, becomes 110.
    for (size_t i = done; i < index; ++i) starts.push_back(merged.size() + starts_[i] - from);
    merged.append(records_, from, start_of(index) - from);
    done = index;
  };
  for (const auto& [id, record] : edits) {
    keep_until(lower_bound(id));
    // Stepping over the old record drops it, whether a new one takes its place or not.
    if (done < starts_.size() && id_at(done) == id) ++done;
    if (record.empty()) continue;
    starts.push_back(merged.size());
    merged += record;
  }
  keep_until(starts_.size());
  records_ = std::move(merged);
  starts_ = std::move(starts);
}

std::vector<std::string> DedupState::mutation_ids() const {
  std::vector<std::string> ids;
  ids.reserve(starts_.size());
  for (size_t i = 0; i < starts_.size(); ++i) ids.emplace_back(id_at(i));
  return ids;
}

// The view points into records_, so it holds only until the next change.
std::string_view DedupState::id_at(size_t index) const {
  const char* record = records_.data() + starts_[index];
  return {record + sizeof(uint64_t), static_cast<size_t>(base::load_be64(record))};
}

size_t DedupState::lower_bound(std::string_view id) const {
  size_t low = 0;
  size_t high = starts_.size();
  while (low < high) {
    const size_t middle = low + (high - low) / 2;
    if (id_at(middle) < id) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

// The reference stays valid after the lock is released, since a std::map does not move its nodes
// when others are added. Entry holds a mutex and cannot be moved, so operator[] builds it in
// place.
DedupStates::Entry& DedupStates::entry(std::string_view namespace_name) {
  const std::lock_guard lock(mutex_);
  const auto found = entries_.find(namespace_name);
  return found != entries_.end() ? found->second : entries_[std::string(namespace_name)];
}

}  // namespace korvel::storage
