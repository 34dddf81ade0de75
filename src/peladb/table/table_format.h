// The parts of a table's files that its writer and its reader must agree on: the footer, the flags
// in it, the value records and the names of the two files.
//
// A key file is: data blocks, the bloom block, the index block (or a tree of index nodes, the root
// last), the footer. Everything but the footer is framed (block_frame.h). docs/storage-engine.md
// shows every byte.
#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "peladb/common/db_error.h"

namespace peladb {

inline constexpr size_t TABLE_FOOTER_BYTES = 64;
inline constexpr uint64_t TABLE_MAGIC = 0x4B454C5053535431;  // "KELPSST1" read as big-endian

inline constexpr uint8_t FLAG_BLOOM = 1;
inline constexpr uint8_t FLAG_PARTITIONED_INDEX = 2;
inline constexpr uint8_t FLAG_RESTARTS = 4;
inline constexpr uint8_t FLAG_FRAMED_VALUES = 8;

inline constexpr size_t INDEX_NODE_ENTRIES_MAX = 256;
inline constexpr uint8_t INDEX_NODE_INTERNAL = 0;
inline constexpr uint8_t INDEX_NODE_LEAF = 1;

// Before a value in the value log: CRC-32 of the payload, codec, payload length.
inline constexpr size_t VALUE_RECORD_HEADER_BYTES = 9;

// Where a framed block lies in the key file.
struct BlockSpan {
  uint64_t offset;
  uint64_t length;
};

struct TableFooter {
  uint64_t index_offset = 0;
  uint64_t index_length = 0;
  uint64_t bloom_offset = 0;
  uint64_t bloom_length = 0;
  uint64_t entry_count = 0;
  uint64_t max_sequence = 0;
  uint8_t flags = 0;

  std::string encode() const;
  static std::expected<TableFooter, DbError> decode(std::string_view bytes);
};

// "5.vlog" beside "5.klog".
std::string value_log_path(std::string_view key_file_path);

// The error of any table whose structure does not hold together.
DbError corrupt_table();

}  // namespace peladb
