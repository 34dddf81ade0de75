// What queries read of a segment: its terms, postings and structure.
#include <algorithm>
#include <array>
#include <utility>

#include "base/result.h"
#include "base/utf8.h"
#include "storage/database/range_scan.h"
#include "storage/format/pass_values.h"
#include "storage/format/segment_statistics.h"
#include "storage/format/structure_value.h"
#include "storage/format/term_filter.h"
#include "storage/read/kept_postings_cursor.h"
#include "storage/read/segment_reader.h"
#include "storage/read/stored_postings_cursor.h"
#include "storage/read/stored_streams.h"

namespace korvel::storage {

using index::IndexError;

namespace {

// A term of a query's text can be megabytes long, and each thread and segment would remember it.
constexpr size_t REMEMBERED_BYTES_MAX = 64;

// A query asks every segment for the same few terms.
FilterHash hash_once(std::string_view term) {
  if (term.size() > REMEMBERED_BYTES_MAX) return term_hash(term);
  struct Remembered {
    std::string term;
    std::optional<FilterHash> hash;
  };
  // With slots of its own each thread needs no lock. A hash depends on the term alone, so what was
  // worked out for one segment serves the next. Terms that fall on the same slot push each other
  // out.
  thread_local std::array<Remembered, 64> recent;
  Remembered& slot = recent[std::hash<std::string_view>{}(term) % recent.size()];
  // The text is compared too, since different terms share slots. The optional tells a fresh slot,
  // whose term is empty, from one that holds the empty term.
  if (!slot.hash || slot.term != term) {
    slot.term = term;
    slot.hash = term_hash(term);
  }
  return *slot.hash;
}

enum class LastSentences : uint8_t { Read, Skip };

Status read_structures(const StorageDb& db, const std::string& key, LastSentences last_sentences,
                       std::vector<index::StructureSpan>& spans) {
  std::string value;
  KORVEL_TRY_VOID(db.engine().get(db.cf().s_struct, key, value));
  if (last_sentences == LastSentences::Skip) cut_last_sentences(value);
  return decode_structures_unlabelled(value, spans);
}

}  // namespace

// Asks the cheap sources first: the terms shared through base_, the filter and this reader's own
// list. Then the dictionary gives an id, and the statistics under that id the frequency. An entry
// marked absent becomes None here, so callers don't test for it.
Result<std::optional<TermEntry>> SegmentReader::find_term(std::string_view term,
                                                          TermPart wanted) const {
  // `wanted` is asked of the shared terms alone. An entry from elsewhere may come without that
  // part, so the caller looks whether it is there and reads it if not.
  if (auto known = terms_->find(term, wanted)) {
    if (known->absent) return std::nullopt;
    return known;
  }
  // A no from the filter is final and costs no read of the store; a yes may be wrong and is
  // settled by the dictionary. Without a filter the dictionary decides alone.
  if (base_->term_filter && !base_->term_filter->may_contain(hash_once(term))) return std::nullopt;
  if (const auto known = find_own(term)) {
    if (known->absent) return std::nullopt;
    return known;
  }

  terms_->count_miss();
  KORVEL_TRY(value, db_.read(db_.cf().t_post, keys::dictionary_key(key_prefix(), term)));
  if (!value) {
    // Absence is remembered too, or a term the filter lets through by mistake would be looked up
    // in the dictionary again and again.
    learn(term, {.absent = true});
    return std::nullopt;
  }
  TermEntry entry;
  KORVEL_TRY_ASSIGN(entry.term_id, decode_term_id(*value));

  terms_->count_miss();
  KORVEL_TRY_ASSIGN(value, db_.read(db_.cf().t_stat, keys::id_key(key_prefix(), entry.term_id)));
  // A term with an id but no frequency is damage. Taking it as a frequency of 0 would let a query
  // go on as if the term were absent.
  if (!value) {
    return corrupt(BaseLane::Statistics, "a dictionary term has no document-frequency entry");
  }
  KORVEL_TRY_ASSIGN(entry.document_frequency, decode_document_frequency(*value));
  learn(term, entry);
  return entry;
}

// Returns a copy made under the lock, as another thread's learn() can move the entries when the
// list grows. At most 16 are compared one by one.
std::optional<TermEntry> SegmentReader::find_own(std::string_view term) const {
  const std::lock_guard lock(own_terms_mutex_);
  for (const auto& [own, entry] : own_terms_) {
    if (own == term) return entry;
  }
  return std::nullopt;
}

void SegmentReader::learn(std::string_view term, const TermEntry& entry) const {
  if (terms_->learn(term, entry) || term.size() > REMEMBERED_BYTES_MAX) return;
  const std::lock_guard lock(own_terms_mutex_);
  if (own_terms_.size() < OWN_TERMS_MAX) own_terms_.emplace_back(term, entry);
}

Result<SegmentReader::BoundBlocks> SegmentReader::read_bound_blocks(std::string_view term) const {
  KORVEL_TRY(known, find_term(term, TermPart::BoundBlocks));
  if (!known) return nullptr;
  // `known` is this call's own copy, so the pointer can be moved out of it. The flag and not the
  // pointer is tested: nullptr may also mean that the blocks were looked for and none are stored.
  if (known->bound_blocks_read) return std::move(known->bound_blocks);

  terms_->count_miss();
  KORVEL_TRY(value,
             db_.read(db_.cf().s_pass, keys::bound_blocks_key(key_prefix(), known->term_id)));
  BoundBlocks blocks;
  if (value) {
    KORVEL_TRY(decoded, decode_bound_blocks(*value));
    blocks = std::make_shared<const std::vector<index::BoundBlock>>(std::move(decoded));
  }
  // The flag is set though nothing was found, which saves the next caller the same read. Entry and
  // caller share one vector.
  terms_->extend(term, [&](TermEntry& entry) {
    entry.bound_blocks_read = true;
    entry.bound_blocks = blocks;
  });
  return blocks;
}

Result<std::shared_ptr<const KeptPostings>> SegmentReader::keep_postings(
    std::string_view term, const TermEntry& known) const {
  // Judged by the frequency before anything is read, so a term with too many postings costs
  // nothing here; cursor() then reads its frames from the store as it goes.
  if (known.document_frequency > KeptPostings::POSTINGS_MAX) return nullptr;
  terms_->count_miss();
  KORVEL_TRY(postings, read_kept_postings(*this, known.term_id, known.document_frequency));
  terms_->extend(term, [&](TermEntry& entry) { entry.postings = postings; });
  return postings;
}

index::IndexSegmentStats SegmentReader::stats() const {
  return {.doc_count = doc_count(),
          .total_len = base_->summary.total_doc_length,
          .sections = base_->sections};
}

std::optional<index::DocVersionId> SegmentReader::identity(uint32_t docno) const {
  if (docno >= doc_count()) return std::nullopt;
  return base_->identities[docno];
}

uint32_t SegmentReader::doc_len(uint32_t docno) const {
  return docno < doc_count() ? base_->lengths[docno] : 0;
}

uint32_t SegmentReader::min_span_len(uint32_t docno) const {
  return docno < base_->min_regions.size() ? base_->min_regions[docno] : 0;
}

std::expected<bool, IndexError> SegmentReader::has_term(std::string_view term) const {
  KORVEL_TRY(known, to_index_result(find_term(term)));
  return known.has_value();
}

std::expected<uint64_t, IndexError> SegmentReader::doc_freq(std::string_view term) const {
  KORVEL_TRY(known, to_index_result(find_term(term)));
  return known ? known->document_frequency : 0;
}

std::expected<std::optional<std::vector<index::BoundBlock>>, IndexError>
SegmentReader::bound_blocks(std::string_view term) const {
  KORVEL_TRY(blocks, to_index_result(read_bound_blocks(term)));
  if (blocks == nullptr) return std::nullopt;
  return *blocks;
}

std::expected<uint32_t, IndexError> SegmentReader::freq(std::string_view term,
                                                        uint32_t docno) const {
  KORVEL_TRY(known, to_index_result(find_term(term)));
  if (!known) return 0;
  return StoredPostingsCursor(*this, known->term_id).freq_at(docno);
}

// The positions come from a cursor that ends with this call, so they are copied to the caller's
// buffer. The span is good until that buffer changes; for an absent term it is empty.
std::expected<std::span<const uint32_t>, IndexError> SegmentReader::positions(
    std::string_view term, uint32_t docno, std::vector<uint32_t>& buffer) const {
  buffer.clear();
  KORVEL_TRY(known, to_index_result(find_term(term)));
  if (!known) return buffer;
  StoredPostingsCursor cursor(*this, known->term_id);
  KORVEL_TRY(positions, cursor.positions_at(docno));
  buffer.assign(positions.begin(), positions.end());
  return buffer;
}

std::expected<std::vector<uint32_t>, IndexError> SegmentReader::docnos(
    std::string_view term) const {
  const auto read = [&]() -> Result<std::vector<uint32_t>> {
    std::vector<uint32_t> docnos;
    KORVEL_TRY(known, find_term(term));
    if (!known) return docnos;
    TermFrames frames(*this, known->term_id);
    KORVEL_TRY(found, frames.seek(0));
    while (found) {
      docnos.insert(docnos.end(), frames.docnos().begin(), frames.docnos().end());
      // One past the last docno read leads to the next frame: after a frame that ends at 299 the
      // seek is to 300.
      KORVEL_TRY(more, frames.seek(docnos.back() + 1));
      found = more;
    }
    return docnos;
  };
  return to_index_result(read());
}

std::expected<std::unique_ptr<index::PostingsCursor>, IndexError> SegmentReader::cursor(
    std::string_view term) const {
  KORVEL_TRY(known, to_index_result(find_term(term, TermPart::Postings)));
  if (!known) return std::make_unique<index::MemPostingsCursor>(algebra::PostingList());
  if (known->postings == nullptr) {
    KORVEL_TRY_ASSIGN(known->postings, to_index_result(keep_postings(term, *known)));
  }
  std::unique_ptr<index::PostingsCursor> cursor;
  if (known->postings != nullptr) {
    cursor = std::make_unique<KeptPostingsCursor>(*this, term, known->term_id,
                                                  std::move(known->postings));
  } else {
    cursor = std::make_unique<StoredPostingsCursor>(*this, known->term_id);
  }
  // Puts the cursor on its first document, so doc() can be asked at once, and damage met there is
  // returned here.
  KORVEL_TRY_VOID(cursor->seek(0));
  return cursor;
}

std::expected<std::unique_ptr<algebra::WindowStream>, IndexError> SegmentReader::position_stream(
    std::string_view term) const {
  KORVEL_TRY(frequency, doc_freq(term));
  auto postings = cursor(term);
  if (!postings) {
    // A cursor that can't be opened is noted for stream_status() and replaced by an empty one. The
    // query sees a term without matches, so it must ask stream_status() before it relies on its
    // result.
    fail_streams(std::move(postings).error());
    postings = std::make_unique<index::MemPostingsCursor>(algebra::PostingList());
  }
  return std::make_unique<StoredPositionStream>(*this, *std::move(postings), frequency);
}

std::expected<void, IndexError> SegmentReader::visit_terms(
    std::string_view from, base::FunctionRef<bool(std::string_view)> visit) const {
  const auto read = [&]() -> Status {
    const size_t term_at = key_prefix().bytes().size() + 1;
    // Starts at `from` itself and stops at the end of the dictionary keys; posting frames are in
    // the same column family and must not be taken for terms.
    peladb::DbIterator scan = scan_range(
        db_, db_.cf().t_post,
        {keys::dictionary_key(key_prefix(), from), keys::dictionary_range(key_prefix()).end});
    for (; scan.valid(); scan.next()) {
      const std::string_view term = scan.key().substr(term_at);
      if (!base::is_valid_utf8(term)) {
        return std::unexpected<StorageError>(StorageError::ValueDecode{
            .cf = "t_post", .what = "dictionary term is not valid UTF-8"});
      }
      // The view is on the scan's current key: a visitor that keeps the term must copy it. False
      // from the visitor ends the call with success.
      if (!visit(term)) return {};
    }
    // A scan that fails stops being valid just as one that is done, so the status is asked before
    // the list of terms passes for complete.
    return check_scan_complete(scan.status());
  };
  return to_index_result(read());
}

std::expected<std::span<const index::StructureSpan>, IndexError> SegmentReader::spans_of(
    uint32_t docno, std::vector<index::StructureSpan>& buffer) const {
  if (docno >= doc_count()) return std::span<const index::StructureSpan>();
  const std::string key = keys::structure_key(key_prefix(), docno);
  KORVEL_TRY_VOID(to_index_result(read_structures(db_, key, LastSentences::Read, buffer)));
  return buffer;
}

std::expected<std::span<const index::StructureSpan>, IndexError> SegmentReader::sections_of(
    uint32_t docno, std::vector<index::StructureSpan>& buffer) const {
  if (docno >= doc_count()) return std::span<const index::StructureSpan>();
  const std::string key = keys::structure_key(key_prefix(), docno);
  KORVEL_TRY_VOID(to_index_result(read_structures(db_, key, LastSentences::Skip, buffer)));
  return buffer;
}

std::expected<std::unique_ptr<algebra::WindowStream>, algebra::AlgebraError>
SegmentReader::structure_starts(uint16_t kind) const {
  return std::make_unique<StoredStructureStream>(*this, kind);
}

std::expected<void, IndexError> SegmentReader::stream_status() const {
  const std::lock_guard lock(failure_mutex_);
  if (stream_failure_) return std::unexpected(*stream_failure_);
  return {};
}

void SegmentReader::fail_streams(IndexError error) const {
  const std::lock_guard lock(failure_mutex_);
  // A new stream doesn't clear the failure: after one, the reader reports it for its later streams
  // as well.
  if (!stream_failure_) stream_failure_ = std::move(error);
}

}  // namespace korvel::storage
