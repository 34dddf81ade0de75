/*
 * Opens a table and serves point reads, iterators and value reads from it. open() reads the
 * footer, then the filter and the index it points to, and maps the file if the tier allows that.
 * Later reads go from the index to search_block() and read_block(), which takes a block from the
 * mapping, the block cache or the file. The reader is shared as const; what changes after open()
 * is per-block state, the search hints and the request's damage flag.
 */
#include "peladb/table/table_reader.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>
#include <system_error>
#include <utility>

#include "base/assert.h"
#include "base/file.h"
#include "base/log.h"
#include "base/result.h"
#include "peladb/common/length_prefixed.h"
#include "peladb/table/block_frame.h"

namespace peladb {

namespace {

namespace base = korvel::base;

// Nodes hold 256 entries: no writer reaches this depth.
constexpr size_t INDEX_DEPTH_MAX = 8;
// Separator length, sequence, block offset and block length are varints of at least one byte each.
constexpr size_t INDEX_ENTRY_BYTES_MIN = 4;

std::unexpected<DbError> corruption() { return std::unexpected(corrupt_table()); }

// Subtracting instead of adding avoids a wrapped sum: in a file of 100 bytes a block of 30 may
// start at 70 at most, and an offset close to 2^64 is refused.
bool is_inside(uint64_t offset, uint64_t length, uint64_t file_length) {
  return length <= file_length && offset <= file_length - length;
}

Result<std::string> read_framed_block(const TierReader& file, uint64_t file_length, uint64_t offset,
                                      uint64_t length) {
  // This comes before the allocation, so a damaged length cannot ask for more memory than the file
  // has bytes.
  if (!is_inside(offset, length, file_length)) return corruption();
  std::string frame(length, '\0');
  KORVEL_TRY_VOID(file.read_exact_at(frame, offset));
  KORVEL_TRY(decoded, decode_block_frame(frame));
  if (decoded.consumed != length) return corruption();
  return std::move(decoded.block);
}

Result<TableFooter> read_footer(const TierReader& file, uint64_t file_length) {
  // Without this the offset below would wrap around for a short file.
  if (file_length < TABLE_FOOTER_BYTES) return corruption();
  char bytes[TABLE_FOOTER_BYTES];
  KORVEL_TRY_VOID(file.read_exact_at(bytes, file_length - TABLE_FOOTER_BYTES));
  return TableFooter::decode({bytes, TABLE_FOOTER_BYTES});
}

// The frame has to fill the span exactly; leftover bytes mean that the index and the block
// disagree. The result still points into `bytes`.
Result<BlockFrame> verified_frame(std::string_view bytes) {
  KORVEL_TRY(frame, parse_block_frame(bytes));
  if (frame.consumed() != bytes.size()) return corruption();
  return frame;
}

// The braces evaluate from left to right, so the view is taken before the block is moved away.
BlockHandle handle_of(HeldBlock block) { return BlockHandle{block.view(), std::move(block)}; }

}  // namespace

// Marks the table as damaged when its content is corrupt or its file is gone. Other errors, such
// as a failed read that may work next time, leave the flag alone.
void TableOpenRequest::note(const DbError& failure) const {
  std::error_code ignored;
  // A missing file counts only while its directory is there; otherwise the whole location may be
  // absent, which says nothing about this table.
  const bool is_gone = failure.error_number() == ENOENT &&
                       std::filesystem::exists(base::parent_directory(klog_path), ignored);
  if (!is_gone && !failure.is(DbError::Kind::Corruption)) return;
  // The exchange lets one caller through, so the warning is logged once however many reads fail.
  if (damaged->exchange(true)) return;
  base::log_warn("peladb", "table {} is damaged: {}", klog_path, failure.message());
}

TableReader::TableReader(TableOpenRequest request)
    : request_(std::move(request)),
      order_(*request_.comparator),
      key_file_(request_.storage, request_.klog_path),
      index_(*request_.comparator) {}

// The steps depend on each other: the footer's flags decide how values and index are read, the
// block states need the size of the index, and the final check reads a block through all of these.
// When a step fails, the unfinished reader is dropped and the caller gets the error.
Result<std::shared_ptr<const TableReader>> TableReader::open(const TableOpenRequest& request) {
  TableOpenRequest own_request = request;
  own_request.slot = nullptr;  // it may hold this reader
  const std::shared_ptr<TableReader> reader(new TableReader(std::move(own_request)));
  KORVEL_TRY(file, reader->key_file_.reader());
  KORVEL_TRY(file_length, file->len());
  KORVEL_TRY_ASSIGN(reader->footer_, read_footer(*file, file_length));
  reader->value_log_.emplace(value_log_path(request.klog_path), request.storage,
                             (reader->footer_.flags & FLAG_FRAMED_VALUES) != 0);
  KORVEL_TRY_VOID(reader->load(*file, file_length));
  // Without a mapping block_states_ stays null, and that is how read_block() knows to read from
  // the file.
  if (request.storage->supports_mmap()) {
    const std::optional<int> fd = file->local_file();
    KORVEL_ASSERT(fd, "a tier reporting supports_mmap() must back reads with a local file");
    KORVEL_TRY_ASSIGN(reader->map_, MappedFile::map(*fd, file_length));
    reader->block_states_ = std::make_unique<std::atomic<BlockState>[]>(reader->index_.size());
  }
  KORVEL_TRY_VOID(reader->check_restart_flag());
  return reader;
}

// No checksum covers the flags. If the one for restart arrays were lost, the arrays would read as
// entries with strange keys: at the end of the first block they are out of order.
Status TableReader::check_restart_flag() const {
  if (has_restarts() || index_.empty()) return {};
  TableAccess access;
  KORVEL_TRY(handle, read_block(0, access));
  const char* const end = handle.bytes.data() + handle.bytes.size();
  TableEntry entry;
  std::string_view last_key = first_key_;
  // Starting with the first key from the index means that the first entry is checked too. Equal
  // keys pass, since versions of one key follow each other.
  for (const char* at = handle.bytes.data(); at != end; last_key = entry.key) {
    at = decode_table_entry(at, end, entry);
    if (at == nullptr || order_.less(entry.key, last_key)) return corruption();
  }
  return {};
}

Status TableReader::load(const TierReader& file, uint64_t file_length) {
  // Keys that are equal to the comparator but differ in their bytes have different hashes: the
  // filter would deny keys that are there.
  if ((footer_.flags & FLAG_BLOOM) != 0 && footer_.bloom_length != 0 &&
      comparator().equal_means_identical()) {
    KORVEL_TRY(section,
               read_framed_block(file, file_length, footer_.bloom_offset, footer_.bloom_length));
    KORVEL_TRY_ASSIGN(bloom_, BloomFilter::decode(section));
  }
  if ((footer_.flags & FLAG_PARTITIONED_INDEX) != 0) {
    // For each depth, the lowest offset at which its next node may start.
    std::array<uint64_t, INDEX_DEPTH_MAX> next_offsets{};
    KORVEL_TRY_VOID(load_index_node(file, file_length, footer_.index_offset, footer_.index_length,
                                    0, next_offsets));
  } else {
    KORVEL_TRY(payload,
               read_framed_block(file, file_length, footer_.index_offset, footer_.index_length));
    base::ByteReader reader(payload);
    if (!read_length_prefixed(reader, first_key_)) return corruption();
    KORVEL_TRY_VOID(load_index_entries(reader, file_length));
  }
  index_.finish();
  // Hints are built from the bytes that neighbouring separators share, which is meaningful only in
  // a bytewise order. Their number is known only now that all entries are loaded.
  if (order_.bytewise() && has_restarts()) hints_ = std::make_unique<BlockHint[]>(index_.size());
  return {};
}

Status TableReader::load_index_entries(base::ByteReader& reader, uint64_t file_length) {
  uint64_t count = 0;
  // The count is checked against the bytes that are left: with 400 bytes there can be 100 entries
  // at most.
  if (!reader.read_varint(count) || count > reader.remaining() / INDEX_ENTRY_BYTES_MIN) {
    return corruption();
  }
  for (; count != 0; --count) {
    TableIndex::Entry entry{};
    // read_mapped_block() relies on these checks: it cuts the span out of the mapping and drops
    // the frame header without looking at the lengths again.
    if (!read_length_prefixed(reader, entry.separator) || !reader.read_varint(entry.sequence) ||
        !reader.read_varint(entry.block.offset) || !reader.read_varint(entry.block.length) ||
        entry.block.length < BLOCK_FRAME_HEADER_BYTES ||
        !is_inside(entry.block.offset, entry.block.length, file_length)) {
      return corruption();
    }
    // The separator points into the caller's payload, and add() copies it before that is freed.
    index_.add(entry);
  }
  return {};
}

// The nodes of one depth lie one behind the other in the file. Holding a damaged tree to that keeps
// it from leading in circles.
Status TableReader::load_index_node(const TierReader& file, uint64_t file_length, uint64_t offset,
                                    uint64_t length, size_t depth,
                                    std::span<uint64_t> next_offsets) {
  if (depth >= next_offsets.size() || offset < next_offsets[depth]) return corruption();
  KORVEL_TRY(payload, read_framed_block(file, file_length, offset, length));
  // Set before the children are visited. After a node at offset 100 with 50 bytes, the next one of
  // this depth must start at 150 or later, so a second reference to the same node is refused.
  next_offsets[depth] = offset + length;

  base::ByteReader reader(payload);
  uint8_t kind = 0;
  if (!reader.read_u8(kind) || kind > INDEX_NODE_LEAF) return corruption();
  // Only the root carries the table's first key.
  if (depth == 0) {
    if (!read_length_prefixed(reader, first_key_)) return corruption();
  }
  if (kind == INDEX_NODE_LEAF) return load_index_entries(reader, file_length);

  uint64_t count = 0;
  // This count needs no limit of its own, because each round consumes payload and the reads fail
  // once that runs out.
  if (!reader.read_varint(count)) return corruption();
  for (; count != 0; --count) {
    // Read only to get past it; the separators come from the leaves.
    std::string_view key;
    uint64_t child_offset = 0;
    uint64_t child_length = 0;
    if (!read_length_prefixed(reader, key) || !reader.read_varint(child_offset) ||
        !reader.read_varint(child_length)) {
      return corruption();
    }
    KORVEL_TRY_VOID(
        load_index_node(file, file_length, child_offset, child_length, depth + 1, next_offsets));
  }
  return {};
}

// The view belongs to the reader. It is the last block's separator, or the first key when the
// table has no blocks.
std::string_view TableReader::last_key() const {
  return index_.empty() ? std::string_view(first_key_) : index_[index_.size() - 1].separator;
}

// Counts the index, hints and filter, not the mapping or cached blocks. One block with a 64-byte
// hint, an 18-byte separator and one filter word make 48 + 64 + 18 + 8 = 138.
uint64_t TableReader::resident_bytes() const {
  constexpr uint64_t INDEX_ENTRY_BYTES = 48;
  const uint64_t block_bytes = INDEX_ENTRY_BYTES + (hints_ == nullptr ? 0 : sizeof(BlockHint));
  return block_bytes * index_.size() + index_.separator_bytes() +
         (bloom_ ? 8 * bloom_->words().size() : 0);
}

// Finds the newest version that read_sequence may see. With the versions 9, 5 and 2 of a key, a
// read at 6 lands on 5, the first entry at or behind (key, 6).
Result<TableLookup> TableReader::find(std::string_view key, uint64_t read_sequence,
                                      int64_t now) const {
  TableLookup lookup;
  const size_t block = index_.find(key, read_sequence);
  if (block == index_.size()) return lookup;
  BlockSearch search;
  TableAccess access;
  KORVEL_TRY_VOID(search_block(block, key, read_sequence, search, access));
  const TableEntry& entry = search.entry;
  // The search stops at the next entry in order, which can belong to a later key.
  if (!search.found || order_.compare(entry.key, key) != 0) return lookup;
  lookup.found = true;
  lookup.sequence = entry.sequence;
  // A deleted or expired version still counts as found, so the caller can tell it from a key that
  // the table does not have.
  lookup.deleted = (entry.flags & ENTRY_TOMBSTONE) != 0 || is_expired(entry.expiry, now);
  if (!lookup.deleted) {
    lookup.separated = entry.is_separated();
    lookup.value_reference = entry.value_reference;
    lookup.value_length = entry.value_length;
    lookup.value = entry.value;
    // The value points into this block, so its owner goes along. For a block in the mapping the
    // owner is empty, and the reader itself has to outlive the value.
    lookup.block = std::move(search.handle.owner);
  }
  return lookup;
}

// Reads the block and places `search` at the first entry at or behind (key, sequence). A miss is
// no error: the status is fine and search.found is false.
Status TableReader::search_block(size_t block, std::string_view key, uint64_t sequence,
                                 BlockSearch& search, TableAccess& access) const {
  KORVEL_TRY_ASSIGN(search.handle, read_block(block, access));
  const std::string_view bytes = search.handle.bytes;
  BlockHint* const hint = hints_ == nullptr ? nullptr : &hints_[block];
  TableBlock::Found found;
  if (hint != nullptr && hint->is_filled()) {
    // The hint gets the block's address on each use, because the same block may lie elsewhere in
    // memory after it has been read again.
    search.entries = hint->entries(bytes.data());
    found = hint->seek(bytes.data(), order_, key, sequence, search.entry, search.next);
  } else {
    const std::optional<TableBlock> entries = TableBlock::parse(bytes, has_restarts());
    if (!entries) return corruption();
    search.entries = *entries;
    // Filled on the first search of the block for later ones; this search still uses the parsed
    // entries.
    if (hint != nullptr) hint->fill(*entries, index_.shared_bytes(block));
    found = entries->seek(order_, key, sequence, search.entry, search.next);
  }
  if (found == TableBlock::Found::Malformed) return std::unexpected(malformed_table_entry());
  search.found = found == TableBlock::Found::Entry;
  return {};
}

Status TableReader::append_value(const TableLookup& lookup, std::string& out) const {
  if (lookup.separated) {
    TableAccess access;
    return read_value_into(lookup.value_reference, lookup.value_length, out, access);
  }
  out.append(lookup.value);
  return {};
}

Result<TableLookup> TableReader::get(std::string_view key, uint64_t read_sequence, int64_t now,
                                     std::string& value) const {
  KORVEL_TRY(lookup, find(key, read_sequence, now));
  if (lookup.found && !lookup.deleted) {
    // Cleared only for a live value. When the key is missing or deleted, the caller's string stays
    // as it was.
    value.clear();
    KORVEL_TRY_VOID(append_value(lookup, value));
  }
  return lookup;
}

Result<BlockHandle> TableReader::read_block(size_t block, TableAccess& access) const {
  const BlockSpan& span = index_.span(block);
  // Both paths report failures through note() below, so damage is noticed whichever read comes
  // across it.
  Result<BlockHandle> handle = block_states_ != nullptr
                                   ? read_mapped_block(block, span, access.cache_use)
                                   : read_unmapped_block(span, access);
  if (!handle) [[unlikely]]
    request_.note(handle.error());
  return handle;
}

Status TableReader::read_value_into(uint64_t reference, uint64_t length, std::string& out,
                                    TableAccess& access) const {
  Status read = value_log_->append(reference, length, access, out);
  if (!read) [[unlikely]]
    request_.note(read.error());
  return read;
}

Result<BlockHandle> TableReader::decompress(const BlockSpan& span, const BlockFrame& frame,
                                            CacheUse use) const {
  BlockCache& cache = *request_.block_cache;
  const bool is_kept = use == CacheUse::Fill;
  // With CacheUse::Bypass the block gets memory of its own and leaves the cache as it is, so a
  // long scan does not push out what point reads use.
  const auto allocate = [&](uint32_t size) {
    return is_kept ? cache.allocate(request_.id, span.offset, size) : Block::allocate(size);
  };
  KORVEL_TRY(raw, decompress_block_frame(frame, allocate));
  // insert() returns the block to use, which can be a copy that another thread inserted first.
  return handle_of(is_kept ? cache.insert(request_.id, span.offset, std::move(raw))
                           : HeldBlock(std::move(raw)));
}

Result<BlockHandle> TableReader::read_mapped_block(size_t block, const BlockSpan& span,
                                                   CacheUse use) const {
  std::atomic<BlockState>& state = block_states_[block];
  const std::string_view bytes = map_.bytes().substr(span.offset, span.length);
  // Relaxed order is enough, since the state publishes no other data. A thread that still sees
  // Unknown verifies the block once more and stores the same answer.
  const BlockState known = state.load(std::memory_order_relaxed);
  // A plain block that was verified before is served straight from the mapping. With Bypass it
  // falls through and is verified again.
  if (known == BlockState::Plain && use == CacheUse::Fill) {
    return BlockHandle{bytes.substr(BLOCK_FRAME_HEADER_BYTES), {}};
  }
  if (known == BlockState::Compressed) {
    if (HeldBlock cached = request_.block_cache->get(request_.id, span.offset)) {
      return handle_of(std::move(cached));
    }
  }
  // A compressed block is verified every time: compactions trust what they find in the cache.
  KORVEL_TRY(frame, verified_frame(bytes));
  // Only when the stored bytes are the block itself can a view of the mapping replace a copy.
  const bool is_plain =
      frame.algorithm == Compression::None && frame.raw_len == frame.stored.size();
  if (known == BlockState::Unknown) {
    state.store(is_plain ? BlockState::Plain : BlockState::Compressed, std::memory_order_relaxed);
  }
  if (is_plain) return BlockHandle{frame.stored, {}};
  return decompress(span, frame, use);
}

// Looks in the cache first and reads the file otherwise. Even an uncompressed block goes through
// decompress(), which gives the handle memory of its own instead of a view of the bytes just read.
Result<BlockHandle> TableReader::read_unmapped_block(const BlockSpan& span,
                                                     TableAccess& access) const {
  if (HeldBlock cached = request_.block_cache->get(request_.id, span.offset)) {
    return handle_of(std::move(cached));
  }
  KORVEL_TRY(file, key_file_.reader());
  // The last span ends where the data blocks end; behind it lie the filter and the index, which
  // block reads have no use for.
  const BlockSpan& last = index_.span(index_.size() - 1);
  KORVEL_TRY(bytes,
             access.key_file.read(*file, span.offset, span.length, last.offset + last.length));
  KORVEL_TRY(frame, verified_frame(bytes));
  return decompress(span, frame, access.cache_use);
}

}  // namespace peladb
