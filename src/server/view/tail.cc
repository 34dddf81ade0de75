#include "server/view/tail.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "base/assert.h"
#include "server/view/tail_cells.h"

namespace korvel::server {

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
    next.slots_->docs[slot++] = std::make_shared<const TailDoc>(std::move(doc));
  }
  next.docs_ = {next.docs_.data(), size() + docs.size()};
  next.cells_ = std::make_shared<TailCells>();
  return next;
}

Tail Tail::without_first(size_t count) const {
  KORVEL_ASSERT(count <= size(), "more documents than the tail holds");
  if (count == size()) return {};
  Tail next = *this;
  for (const Doc& doc : docs_.first(count)) next.text_bytes_ -= doc->text.size();
  next.docs_ = docs_.subspan(count);
  // The slots in front of the window keep their documents alive: at most a quarter as many again.
  if (next.end_slot() > next.size() + next.size() / 4) next.move_to_new_slots(2 * next.size());
  next.cells_ = std::make_shared<TailCells>();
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
