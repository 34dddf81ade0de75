// The texts of a segment as one object in the bucket, in compressed frames of 64 documents. It is
// published beside the segment's bundle and serves nodes that keep no texts of their own. To get
// one text: TextIndex::locate(), a ranged read, decompress_frame(), document_text().
//
// Threads: a writer belongs to one and compresses on the fork-join pool; any may call the
// functions.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "peladb/common/db_error.h"
#include "storage/format/storage_error.h"
#include "storage/format/text_index.h"

namespace korvel::storage {

// The same texts give the same bytes, given the same release of zstd. After an error the writer and
// what it has written are of no use.
class TextObjectWriter {
 public:
  using Sink = std::function<peladb::Status(std::string_view)>;

  explicit TextObjectWriter(Sink sink);

  // In docno order.
  Status push_document(std::string_view text);
  // The last call but for bytes_written().
  Result<TextIndex> finish();

  uint64_t bytes_written() const { return bytes_written_; }

 private:
  Status write(std::string_view bytes);
  Status flush_frames();

  const Sink sink_;
  TextIndex index_;
  uint64_t bytes_written_ = 0;
  // The frames that wait to be compressed side by side, and where each ends.
  std::string pending_;
  std::vector<size_t> pending_ends_;
};

namespace textobj {

// `frame_len` is that of the TextLocation.
Result<std::string> decompress_frame(std::string_view compressed, uint64_t frame_len);
Result<std::string> document_text(std::string_view frame, const TextLocation& location);

}  // namespace textobj

}  // namespace korvel::storage
