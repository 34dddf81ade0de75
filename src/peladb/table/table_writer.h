// Turns a stream of entries, already in table order, into the two files of one sorted table: the
// key file, and a value log for values too long to stand beside their keys. Flushes, ingestions and
// compactions write through it.
//
// A writer belongs to one thread at a time. One that is dropped before finish() succeeded leaves
// its files behind, and so does a failed one: removing them (`path` and value_log_path(path)) is
// the caller's business.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/file.h"
#include "peladb/common/comparator.h"
#include "peladb/common/db_error.h"
#include "peladb/common/options.h"
#include "peladb/common/write_record.h"
#include "peladb/table/table_format.h"

namespace peladb {

struct TableWriterOptions {
  std::shared_ptr<const Comparator> comparator;
  Compression compression = Compression::None;
  std::vector<PrefixCompression>
      codec_overrides;                  // the longest matching prefix wins, then the later
  uint64_t separation_threshold = 512;  // values this long go to the value log; 0 acts as 512
  uint64_t block_size = 16384;          // 0 acts as 16384
  uint64_t expected_entries = 0;        // a hint
  uint32_t restart_interval = 8;        // 0 writes no restart points
  bool bloom = true;
  double bloom_fp_rate = 0.01;
  bool partitioned_index = false;

  // What a family's configuration asks of a table at `level`.
  static TableWriterOptions from_config(const ColumnFamilyConfig& config,
                                        std::shared_ptr<const Comparator> comparator,
                                        uint32_t level, uint64_t expected_entries);
};

struct TableSummary {
  std::string first_key;
  std::string last_key;
  uint64_t entry_count = 0;
  uint64_t tombstone_count = 0;
  uint64_t max_sequence = 0;
  uint64_t key_file_size = 0;
  uint64_t value_log_size = 0;  // 0 without a value log
};

class TableWriter {
 public:
  static Result<std::unique_ptr<TableWriter>> create(const std::string& path,
                                                     TableWriterOptions options);

  // From now on blocks are gathered and compressed side by side on the fork-join pool. The files
  // get the same bytes.
  void compress_on_pool() { compresses_on_pool_ = true; }

  // Keys ascend under the comparator, the versions of one key from the newest to the oldest. After
  // an error the writer is of no further use.
  Status add(const WriteRecord& record);

  // Completes the table; when it returns, both files and their names are on disk. The last call.
  Result<TableSummary> finish();

 private:
  // A file written front to back through a buffer.
  class Output {
   public:
    static Result<std::unique_ptr<Output>> create(const std::string& path);

    // Where the next byte appended to buffer() will stand in the file.
    uint64_t offset() const { return flushed_bytes_ + buffer_.size(); }
    // Append here, then call flush_if_full().
    std::string& buffer() { return buffer_; }
    Status flush_if_full();
    // Writes the rest and syncs; returns the file's length.
    Result<uint64_t> finish();

   private:
    explicit Output(korvel::base::File file);
    Status flush();

    korvel::base::File file_;
    std::string buffer_;
    uint64_t flushed_bytes_ = 0;
    uint64_t writeback_bytes_ = 0;  // how much of that the disk has been told to write
  };

  struct IndexEntry {
    std::string separator;
    uint64_t sequence;
    BlockSpan block;
  };

  // A full block that has yet to be compressed and written.
  struct WaitingBlock {
    std::string bytes;
    Compression codec;
  };

  TableWriter(std::string path, TableWriterOptions options, std::unique_ptr<Output> key_file);

  Compression codec_of(std::string_view key) const;
  Result<uint64_t> separate_value(std::string_view value, Compression codec);
  Status flush_block();
  Status write_waiting_blocks();
  // Of the last full block, now that the key after it is known.
  void shorten_separator(std::string_view next_key);
  static void put_index_entries(std::string& out, std::span<const IndexEntry> entries);
  Result<BlockSpan> write_block(std::string_view block, Compression codec);
  Result<BlockSpan> write_index();
  Result<BlockSpan> write_partitioned_index();

  const std::string path_;
  const TableWriterOptions options_;
  std::unique_ptr<Output> key_file_;
  std::unique_ptr<Output> value_log_;  // from the first separated value on

  std::string block_;
  std::vector<uint32_t> restarts_;
  uint64_t entries_in_block_ = 0;
  Compression block_codec_;

  bool compresses_on_pool_ = false;
  std::vector<WaitingBlock> waiting_;  // those of the last index entries, which lack their spans

  std::vector<IndexEntry> index_;
  std::string first_key_;
  std::string last_key_;
  uint64_t last_sequence_ = 0;
  std::vector<uint64_t> key_hashes_;

  uint64_t entry_count_ = 0;
  uint64_t tombstone_count_ = 0;
  uint64_t max_sequence_ = 0;
};

}  // namespace peladb
