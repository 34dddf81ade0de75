#include "server/view/tail.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "base/assert.h"
#include "index/index_segment.h"
#include "index/joined_segment.h"
#include "server/view/tail_cells.h"
#include "vector/space/flat_index.h"

namespace korvel::server {
namespace {

// A run is full with so much, which is what a query may have to index anew after a write.
constexpr size_t RUN_DOCS = 64;
constexpr uint64_t RUN_TEXT_BYTES = 32 * 1024;
// Queries visit each run, so those that a large tail gains are larger: at least this part of it.
constexpr uint64_t PART_OF_LARGE_TAIL = 512;
// But a run is indexed under its lock, so no work of it may go to the pool: while a thread waits
// for that it takes up another run, whose lock somebody may hold who waits for this one's.
constexpr uint64_t RUN_TEXT_BYTES_MAX = index::SegmentBuilder::UNSHARED_TEXT_BYTES;

uint64_t memory_of(const TailDoc& doc) {
  uint64_t bytes = sizeof(TailDoc) + doc.text.size() + doc.vector.size() * sizeof(float);
  for (const auto& [name, value] : doc.fields)
    bytes += sizeof(index::FieldMap::value_type) + name.size() + value.size();
  return bytes;
}

}  // namespace

// Filled from the front and never changed behind `used`, so readers need no lock.
struct Tail::Slots {
  explicit Slots(size_t capacity) : docs(capacity) {}

  // Two tails can end at one slot, as after a write that failed. Only the first may go on there.
  bool claim(size_t from, size_t count) {
    return count <= docs.size() - from && used.compare_exchange_strong(from, from + count);
  }

  std::vector<Doc> docs;
  std::atomic<size_t> used = 0;
};

// Runs that no further document joins.
struct Tail::FullRuns {
  struct FullRun {
    size_t size;
    std::shared_ptr<RunCells> cells = std::make_shared<RunCells>();
  };

  void add(FullRun run) {
    size += run.size;
    runs.push_back(std::move(run));
  }

  std::vector<FullRun> runs{};
  size_t size = 0;
  std::shared_ptr<index::RunTerms> terms = std::make_shared<index::RunTerms>();
};

size_t Tail::end_slot() const {
  return static_cast<size_t>(docs_.data() - slots_->docs.data()) + docs_.size();
}

void Tail::move_to_new_slots(size_t capacity) {
  auto slots = std::make_shared<Slots>(capacity);
  std::ranges::copy(docs_, slots->docs.begin());
  slots->used = size();
  docs_ = std::span(slots->docs).first(size());
  slots_ = std::move(slots);
}

Tail Tail::followed_by(std::vector<TailDoc> docs) const {
  Tail next = *this;
  if (docs.empty()) return next;
  if (!slots_ || !slots_->claim(end_slot(), docs.size())) {
    next.move_to_new_slots(2 * (size() + docs.size()));
    next.slots_->used += docs.size();
  }
  size_t slot = next.end_slot();
  for (TailDoc& doc : docs) {
    next.text_bytes_ += doc.text.size();
    next.memory_bytes_ += memory_of(doc);
    next.slots_->docs[slot++] = std::make_shared<const TailDoc>(std::move(doc));
  }
  next.docs_ = {next.docs_.data(), size() + docs.size()};
  next.cells_ = std::make_shared<TailCells>();
  next.close_full_runs();
  return next;
}

void Tail::close_full_runs() {
  const size_t full_docs = std::max(RUN_DOCS, size() / PART_OF_LARGE_TAIL);
  const uint64_t full_bytes =
      std::clamp(text_bytes_ / PART_OF_LARGE_TAIL, RUN_TEXT_BYTES, RUN_TEXT_BYTES_MAX);
  auto runs = full_runs_ ? nullptr : std::make_shared<FullRuns>();
  size_t begin = full_runs_ ? full_runs_->size : 0;
  uint64_t text_bytes = 0;
  for (size_t end = begin + 1; end <= size(); ++end) {
    text_bytes += docs_[end - 1]->text.size();
    if (end - begin < full_docs && text_bytes < full_bytes) continue;
    if (!runs) runs = std::make_shared<FullRuns>(*full_runs_);
    runs->add({end - begin});
    begin = end;
    text_bytes = 0;
  }
  if (runs) full_runs_ = std::move(runs);
}

std::vector<Tail::Run> Tail::runs() const {
  std::vector<Run> runs;
  if (empty()) return runs;
  std::span<const Doc> rest = docs_;
  for (const FullRuns::FullRun& run : full_runs_->runs) {
    runs.push_back({rest.first(run.size), *run.cells});
    rest = rest.subspan(run.size);
  }
  if (!rest.empty()) runs.push_back({rest, cells_->last_run});
  return runs;
}

const std::shared_ptr<index::RunTerms>& Tail::run_terms() const { return full_runs_->terms; }

Tail Tail::without_first(size_t count) const {
  KORVEL_ASSERT(count <= size(), "more documents than the tail holds");
  if (count == 0) return *this;
  if (count == size()) return {};
  Tail next = *this;
  for (const Doc& doc : docs_.first(count)) {
    next.text_bytes_ -= doc->text.size();
    next.memory_bytes_ -= memory_of(*doc);
  }
  next.docs_ = docs_.subspan(count);
  // The slots in front of the window keep their documents alive: at most a quarter as many again.
  if (next.end_slot() > next.size() + next.size() / 4) next.move_to_new_slots(2 * next.size());
  next.cells_ = std::make_shared<TailCells>();
  auto runs = std::make_shared<FullRuns>();
  size_t end = 0;
  for (const FullRuns::FullRun& run : full_runs_->runs) {
    end += run.size;
    if (end > count) runs->add(end - count < run.size ? FullRuns::FullRun{end - count} : run);
  }
  next.full_runs_ = std::move(runs);
  return next;
}

size_t Tail::closed_prefix(size_t count) const {
  for (;;) {
    const uint64_t floor = seq_end(count);
    size_t needed = count;
    // Seqs ascend within an epoch, so those below the floor stand at the front of each.
    for (auto run = docs_.begin() + count; run != docs_.end();) {
      const uint64_t epoch = epoch_of(**run);
      const auto run_end = std::partition_point(
          run, docs_.end(), [&](const Doc& doc) { return epoch_of(*doc) == epoch; });
      const auto first_kept =
          std::partition_point(run, run_end, [&](const Doc& doc) { return seq_of(*doc) < floor; });
      if (first_kept != run) needed = first_kept - docs_.begin();
      run = run_end;
    }
    if (needed == count) return count;
    count = needed;
  }
}

uint64_t Tail::seq_end(size_t count) const {
  uint64_t end = 0;
  for (const Doc& doc : docs_.first(count)) end = std::max(end, seq_of(*doc) + 1);
  return end;
}

}  // namespace korvel::server
