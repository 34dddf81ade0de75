/*
 * Packs sorted entries into blocks and appends each full block to the key file, while the index
 * grows in memory. add() puts a long value into the value log first, then encodes the entry, with
 * the value's offset, into block_. flush_block() seals the block, writes or queues it, and adds
 * its index entry. finish() appends the Bloom filter, the index and a footer that locates both.
 * Queued blocks belong to the last entries of index_, in the same order, and the order of steps
 * here keeps that true.
 */
#include "peladb/table/table_writer.h"

#include <algorithm>
#include <utility>

#include <fcntl.h>
#include <fmt/format.h>

#include "base/bytes.h"
#include "base/fork_join.h"
#include "base/hash.h"
#include "base/result.h"
#include "peladb/common/length_prefixed.h"
#include "peladb/table/block_frame.h"
#include "peladb/table/bloom.h"
#include "peladb/table/codec.h"
#include "peladb/table/table_entry.h"

namespace peladb {

namespace {

namespace base = korvel::base;

constexpr size_t OUTPUT_BUFFER_BYTES = 256 * 1024;
constexpr uint64_t WRITEBACK_BYTES = 1 << 20;
constexpr uint64_t WAITING_BYTES_MAX = 512 * 1024;
constexpr uint64_t DEFAULT_SEPARATION_THRESHOLD = 512;
constexpr uint64_t DEFAULT_BLOCK_SIZE = 16384;
constexpr uint64_t KEY_HASHES_RESERVED_MIN = 1024;
constexpr uint64_t KEY_HASHES_RESERVED_MAX = 1 << 20;
constexpr int FILE_MODE = 0666;  // before the process umask

// Runs before the options become const in the writer. A block size of 0 must not get through,
// because flush_block() divides by it.
TableWriterOptions with_defaults(TableWriterOptions options) {
  if (options.separation_threshold == 0) {
    options.separation_threshold = DEFAULT_SEPARATION_THRESHOLD;
  }
  if (options.block_size == 0) options.block_size = DEFAULT_BLOCK_SIZE;
  return options;
}

// A short key at or after `last` and before `next`, which is greater than `last` in the order of
// bytes; none when only `last` itself will do.
std::optional<std::string> shortened_separator(std::string_view last, std::string_view next) {
  // "abcd" before "abxy" differs at 'c' and 'x', so "abd" comes out. If an end is reached first,
  // as with two versions of one key, there is no differing byte to raise.
  const auto [at, next_at] = std::ranges::mismatch(last, next);
  if (at == last.end() || next_at == next.end()) return std::nullopt;
  const auto byte = static_cast<uint8_t>(*at);
  const auto next_byte = static_cast<uint8_t>(*next_at);
  if (byte == 0xFF) return std::nullopt;
  const size_t length = static_cast<size_t>(at - last.begin()) + 1;
  // A raised byte equal to the one in `next` will do only if `next` goes on after it: "apple" and
  // "banana" give "b", but "apple" and "b" give none.
  const bool fits = byte + 1 < next_byte || (byte + 1 == next_byte && next.size() > length);
  if (!fits) return std::nullopt;
  std::string separator(last.substr(0, length));
  separator.back() = static_cast<char>(byte + 1);
  return separator;
}

Result<size_t> append_block_frame(std::string& out, Compression codec, std::string_view block) {
  if (block.size() > UINT32_MAX) {
    return std::unexpected(DbError::too_large(
        fmt::format("table block is {} bytes; {} is the maximum", block.size(), UINT32_MAX)));
  }
  return encode_block_frame(out, codec, block);
}

}  // namespace

TableWriterOptions TableWriterOptions::from_config(const ColumnFamilyConfig& config,
                                                   std::shared_ptr<const Comparator> comparator,
                                                   uint32_t level, uint64_t expected_entries) {
  TableWriterOptions options;
  options.comparator = std::move(comparator);
  options.compression = config.compression_at(level);
  options.codec_overrides = config.prefix_compression;
  options.separation_threshold = config.value_log_threshold;
  options.block_size = config.data_block_size;
  options.expected_entries = expected_entries;
  options.bloom = config.bloom_filter;
  options.bloom_fp_rate = config.bloom_fpr;
  options.partitioned_index = config.btree_index;
  return options;
}

TableWriter::Output::Output(base::File file) : file_(std::move(file)) {
  // A flush comes after the append that reaches the limit, so the buffer overshoots; the extra
  // quarter leaves room for that.
  buffer_.reserve(OUTPUT_BUFFER_BYTES + OUTPUT_BUFFER_BYTES / 4);
}

Result<std::unique_ptr<TableWriter::Output>> TableWriter::Output::create(const std::string& path) {
  KORVEL_TRY(file, base::File::open(path, O_WRONLY | O_CREAT | O_TRUNC, FILE_MODE));
  return std::unique_ptr<Output>(new Output(std::move(file)));
}

// Leaves offset() as it was: with nothing flushed and 300000 bytes in the buffer, it is 0 + 300000
// before and 300000 + 0 after.
Status TableWriter::Output::flush() {
  KORVEL_TRY_VOID(file_.write(buffer_));
  flushed_bytes_ += buffer_.size();
  buffer_.clear();
  // Let the disk begin early: the final sync is shorter, and a large table doesn't arrive in one
  // burst beside other threads' synced commits. Only a hint, so its result means nothing.
  if (const uint64_t waiting = flushed_bytes_ - writeback_bytes_; waiting >= WRITEBACK_BYTES) {
    ::sync_file_range(file_.fd(), static_cast<off64_t>(writeback_bytes_),
                      static_cast<off64_t>(waiting), SYNC_FILE_RANGE_WRITE);
    writeback_bytes_ = flushed_bytes_;
  }
  return {};
}

Status TableWriter::Output::flush_if_full() {
  return buffer_.size() < OUTPUT_BUFFER_BYTES ? Status() : flush();
}

Result<uint64_t> TableWriter::Output::finish() {
  KORVEL_TRY_VOID(flush());
  KORVEL_TRY_VOID(file_.sync());
  return flushed_bytes_;
}

TableWriter::TableWriter(std::string path, TableWriterOptions options,
                         std::unique_ptr<Output> key_file)
    : path_(std::move(path)),
      options_(std::move(options)),
      key_file_(std::move(key_file)),
      block_codec_(options_.compression) {
  block_.reserve(options_.block_size + options_.block_size / 4);
  if (options_.bloom) {
    // The hint may be far off, so it is clamped: 0 reserves 1024 hashes, five million reserves
    // 1048576.
    key_hashes_.reserve(
        std::clamp(options_.expected_entries, KEY_HASHES_RESERVED_MIN, KEY_HASHES_RESERVED_MAX));
  }
}

Result<std::unique_ptr<TableWriter>> TableWriter::create(const std::string& path,
                                                         TableWriterOptions options) {
  KORVEL_TRY(key_file, Output::create(path));
  return std::unique_ptr<TableWriter>(
      new TableWriter(path, with_defaults(std::move(options)), std::move(key_file)));
}

Compression TableWriter::codec_of(std::string_view key) const {
  Compression codec = options_.compression;
  size_t longest = 0;
  for (const PrefixCompression& rule : options_.codec_overrides) {
    // The >= lets a later rule of equal length win, and lets an empty prefix replace the table's
    // own codec. With rules for "us" and "user:", the key "user:7" takes the second in either
    // order.
    if (rule.prefix.size() >= longest && key.starts_with(rule.prefix)) {
      longest = rule.prefix.size();
      codec = rule.compression;
    }
  }
  return codec;
}

Status TableWriter::add(const WriteRecord& record) {
  const Compression codec = codec_of(record.key);
  // A block has one codec, so a key with another closes the block early, however small it is. This
  // and shorten_separator() must run before last_key_ changes below: both need the last key of the
  // block before.
  if (entries_in_block_ != 0 && codec != block_codec_) KORVEL_TRY_VOID(flush_block());
  if (entries_in_block_ == 0) {
    shorten_separator(record.key);
    block_codec_ = codec;
  }
  if (entry_count_ == 0) first_key_ = record.key;
  // A tombstone's key is added too: a filter that denied it would let a lookup pass by the
  // deletion.
  if (options_.bloom) key_hashes_.push_back(bloom_hash(record.key));

  std::optional<uint64_t> value_reference;
  if (record.value.size() >= options_.separation_threshold && !record.tombstone) {
    KORVEL_TRY_ASSIGN(value_reference, separate_value(record.value, codec));
  }
  // With an interval of 8, entries 0, 8, 16 and so on get a restart point. The offset is taken
  // before encoding, so it names the entry's first byte.
  if (options_.restart_interval != 0 && entries_in_block_ % options_.restart_interval == 0) {
    restarts_.push_back(static_cast<uint32_t>(block_.size()));
  }
  encode_table_entry(block_, record, value_reference);

  ++entries_in_block_;
  ++entry_count_;
  tombstone_count_ += record.tombstone ? 1 : 0;
  max_sequence_ = std::max(max_sequence_, record.sequence);
  last_key_ = record.key;
  last_sequence_ = record.sequence;
  // Tested once the entry is in, so a block may grow past block_size by part of an entry.
  return block_.size() >= options_.block_size ? flush_block() : Status();
}

Result<uint64_t> TableWriter::separate_value(std::string_view value, Compression codec) {
  if (value_log_ == nullptr) {
    KORVEL_TRY_ASSIGN(value_log_, Output::create(value_log_path(path_)));
  }
  std::string compressed;
  std::string_view payload = value;
  if (codec != Compression::None) {
    KORVEL_TRY_ASSIGN(compressed, codec::compress(codec, value));
    // Compression that saves nothing is dropped and the record marked as plain. ValueLogReader
    // counts on this: it takes a payload longer than its value for damage.
    if (compressed.size() < value.size()) {
      payload = compressed;
    } else {
      codec = Compression::None;
    }
  }
  if (payload.size() > UINT32_MAX) {
    return std::unexpected(DbError::too_large(
        fmt::format("vlog frame payload is {} bytes; the frame header stores it in a u32, so {} is "
                    "the maximum",
                    payload.size(), UINT32_MAX)));
  }
  // Taken before the append, so it points at the record's header: 4 bytes of checksum, 1 of codec,
  // 4 of length. A 600-byte payload moves the offset on by 609.
  const uint64_t reference = value_log_->offset();
  std::string& out = value_log_->buffer();
  base::put_le32(out, base::crc32(payload));
  base::put_u8(out, static_cast<uint8_t>(codec));
  base::put_le32(out, static_cast<uint32_t>(payload.size()));
  out.append(payload);
  KORVEL_TRY_VOID(value_log_->flush_if_full());
  return reference;
}

Status TableWriter::flush_block() {
  if (entries_in_block_ == 0) return {};
  if (options_.restart_interval != 0) {
    // The offsets go behind the entries and their count last, where it can be found from the
    // block's end. Twenty entries at an interval of 8 add three offsets and the count, 16 bytes.
    for (const uint32_t offset : restarts_) base::put_le32(block_, offset);
    base::put_le32(block_, static_cast<uint32_t>(restarts_.size()));
    restarts_.clear();
  }
  // Stays zero for a queued block until write_waiting_blocks() fills it in.
  BlockSpan span{};
  if (compresses_on_pool_ && block_codec_ != Compression::None) {
    waiting_.push_back({block_, block_codec_});
  } else {
    // Earlier blocks go out first, to keep the file in key order. It must also happen before the
    // push below: with this block's entry already in index_, the queued blocks would be matched
    // with the wrong entries.
    KORVEL_TRY_VOID(write_waiting_blocks());
    KORVEL_TRY_ASSIGN(span, write_block(block_, block_codec_));
  }
  index_.push_back({last_key_, last_sequence_, span});
  block_.clear();
  entries_in_block_ = 0;
  // With blocks of 16384 bytes the queue is due at 32. A block size above 512 KiB gives 0, so it
  // is due each time; on an empty queue the call does nothing.
  const bool is_due = waiting_.size() >= WAITING_BYTES_MAX / options_.block_size;
  return is_due ? write_waiting_blocks() : Status();
}

Status TableWriter::write_waiting_blocks() {
  if (waiting_.empty()) return {};
  std::vector<std::string> frames(waiting_.size());
  std::vector<Result<size_t>> lengths(waiting_.size());
  // Each task touches only its own slots, so no lock is needed. Appending is left to the loop
  // below, because a frame's offset is known only once those before it are in the buffer.
  base::parallel_for(waiting_.size(), [&](size_t i) {
    lengths[i] = append_block_frame(frames[i], waiting_[i].codec, waiting_[i].bytes);
  });
  waiting_.clear();
  // Three frames and ten index entries fill in entries 7, 8 and 9, counted from 0.
  const std::span<IndexEntry> entries = std::span(index_).last(frames.size());
  for (size_t i = 0; i < frames.size(); ++i) {
    KORVEL_TRY(length, lengths[i]);
    entries[i].block = {key_file_->offset(), length};
    key_file_->buffer().append(frames[i]);
    KORVEL_TRY_VOID(key_file_->flush_if_full());
  }
  return {};
}

// The shortened key lies between its neighbours in byte order only, so under another comparator
// the full last key stays. It also stays for the table's last block, which no key follows. The
// block may still be queued, but its span is not touched here.
void TableWriter::shorten_separator(std::string_view next_key) {
  if (index_.empty() || !options_.comparator->is_bytewise()) return;
  if (auto shortened = shortened_separator(last_key_, next_key)) {
    index_.back().separator = std::move(*shortened);
    // Sequence 0 is the last place of a key in table order: nothing of the block lies behind it.
    index_.back().sequence = 0;
  }
}

Result<BlockSpan> TableWriter::write_block(std::string_view block, Compression codec) {
  const uint64_t offset = key_file_->offset();
  KORVEL_TRY(length, append_block_frame(key_file_->buffer(), codec, block));
  KORVEL_TRY_VOID(key_file_->flush_if_full());
  return BlockSpan{offset, length};
}

void TableWriter::put_index_entries(std::string& out, std::span<const IndexEntry> entries) {
  base::put_varint(out, entries.size());
  for (const IndexEntry& entry : entries) {
    put_length_prefixed(out, entry.separator);
    base::put_varint(out, entry.sequence);
    base::put_varint(out, entry.block.offset);
    base::put_varint(out, entry.block.length);
  }
}

Result<BlockSpan> TableWriter::write_index() {
  if (options_.partitioned_index) return write_partitioned_index();
  std::string payload;
  // The index entries give only the upper end of each block, so the table's lower end is stored
  // beside them.
  put_length_prefixed(payload, first_key_);
  put_index_entries(payload, index_);
  return write_block(payload, Compression::None);
}

Result<BlockSpan> TableWriter::write_partitioned_index() {
  struct Child {
    // A view into index_, whose strings stay in place while the tree is written, so upper levels
    // need no copies.
    std::string_view last_key;
    BlockSpan node;
  };
  std::vector<Child> level;
  std::span<const IndexEntry> rest = index_;
  do {  // an empty table has one empty leaf
    const auto entries = rest.first(std::min(INDEX_NODE_ENTRIES_MAX, rest.size()));
    rest = rest.subspan(entries.size());
    std::string payload;
    base::put_u8(payload, INDEX_NODE_LEAF);
    put_index_entries(payload, entries);
    KORVEL_TRY(node, write_block(payload, Compression::None));
    level.push_back({entries.empty() ? std::string_view() : entries.back().separator, node});
  } while (!rest.empty());

  const auto write_internal = [&](std::span<const Child> children, bool is_root) {
    std::string payload;
    base::put_u8(payload, INDEX_NODE_INTERNAL);
    if (is_root) put_length_prefixed(payload, first_key_);
    base::put_varint(payload, children.size());
    for (const Child& child : children) {
      put_length_prefixed(payload, child.last_key);
      base::put_varint(payload, child.node.offset);
      base::put_varint(payload, child.node.length);
    }
    return write_block(payload, Compression::None);
  };
  // Children are written before their parents, which need their spans. If a node held at most 100
  // entries, 25000 index entries would give 250 leaves, then 3 internal nodes, then the root.
  while (level.size() > INDEX_NODE_ENTRIES_MAX) {
    std::vector<Child> parents;
    for (size_t at = 0; at < level.size(); at += INDEX_NODE_ENTRIES_MAX) {
      const size_t count = std::min(INDEX_NODE_ENTRIES_MAX, level.size() - at);
      const std::span<const Child> children = std::span(level).subspan(at, count);
      KORVEL_TRY(node, write_internal(children, false));
      parents.push_back({children.back().last_key, node});
    }
    level = std::move(parents);
  }
  // Written even above a single leaf, so the span returned is that of an internal node in either
  // case.
  return write_internal(level, true);
}

Result<TableSummary> TableWriter::finish() {
  // This may queue the last block, so the queue is written after it. Both come before the index,
  // which needs the span of each block.
  KORVEL_TRY_VOID(flush_block());
  KORVEL_TRY_VOID(write_waiting_blocks());

  TableFooter footer;
  footer.entry_count = entry_count_;
  footer.max_sequence = max_sequence_;
  footer.flags = FLAG_FRAMED_VALUES;
  if (options_.restart_interval != 0) footer.flags |= FLAG_RESTARTS;
  if (options_.bloom) {
    const BloomFilter bloom = BloomFilter::build(key_hashes_, options_.bloom_fp_rate);
    KORVEL_TRY(block, write_block(bloom.encode(), Compression::None));
    footer.bloom_offset = block.offset;
    footer.bloom_length = block.length;
    footer.flags |= FLAG_BLOOM;
  }
  KORVEL_TRY(index, write_index());
  footer.index_offset = index.offset;
  footer.index_length = index.length;
  if (options_.partitioned_index) footer.flags |= FLAG_PARTITIONED_INDEX;
  key_file_->buffer().append(footer.encode());

  TableSummary summary;
  KORVEL_TRY_ASSIGN(summary.key_file_size, key_file_->finish());
  if (value_log_ != nullptr) {
    KORVEL_TRY_ASSIGN(summary.value_log_size, value_log_->finish());
  }
  // Syncing a file does not make its name durable, so the directory is synced as well, after both
  // files.
  KORVEL_TRY_VOID(base::sync_directory(base::parent_directory(path_)));
  summary.first_key = std::move(first_key_);
  summary.last_key = std::move(last_key_);
  summary.entry_count = entry_count_;
  summary.tombstone_count = tombstone_count_;
  summary.max_sequence = max_sequence_;
  return summary;
}

}  // namespace peladb
