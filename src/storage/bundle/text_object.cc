/*
 * Packs texts into an object of header, compressed frames and trailer, and reads single texts
 * back. Texts gather in one buffer beside a list of where each frame ends; a flush compresses the
 * waiting frames in parallel, then writes them in order. The running byte count ties the steps
 * together: zero means that the header is still due, and later it gives each frame its offset and
 * the trailer its start. finish() must come last, since it closes a partial frame and hands the
 * index away.
 */
#include "storage/bundle/text_object.h"

#include <limits>
#include <utility>

#include "base/bytes.h"
#include "base/fork_join.h"
#include "base/result.h"
#include "base/utf8.h"
#include "peladb/table/codec.h"

namespace korvel::storage {
namespace {

constexpr std::string_view FORMAT = "cas/segments (text object)";
constexpr std::string_view MAGIC = "QXTX";
constexpr uint32_t VERSION = 1;
constexpr uint64_t LENGTH_MAX = std::numeric_limits<uint32_t>::max();

// Whole frames are gathered until they hold this much: work for all threads of the pool.
constexpr size_t PENDING_BYTES_MAX = 2 << 20;

// Sixteen bytes, so the first frame starts at offset 16.
std::string header() {
  std::string bytes(MAGIC);
  base::put_be32(bytes, VERSION);
  base::put_be32(bytes, 0);  // reserved
  base::put_be32(bytes, DOCS_PER_TEXT_FRAME);
  return bytes;
}

std::unexpected<StorageError> failed(std::string_view doing, const peladb::DbError& cause) {
  return std::unexpected<StorageError>(
      StorageError::Corrupt{"text object: " + std::string(doing) + cause.to_string()});
}

std::unexpected<StorageError> malformed(std::string_view what) {
  return std::unexpected<StorageError>(StorageError::ValueDecode{.cf = FORMAT, .what = what});
}

Result<uint32_t> stored_length(std::string_view field, std::string_view bytes) {
  if (bytes.size() <= LENGTH_MAX) return static_cast<uint32_t>(bytes.size());
  return std::unexpected<StorageError>(StorageError::LimitExceeded{
      .format = FORMAT, .field = field, .limit = LENGTH_MAX, .actual = bytes.size()});
}

Result<std::string> compress_frame(std::string_view texts) {
  auto frame = peladb::codec::compress(peladb::Compression::Zstd, texts);
  if (!frame) return failed("compressing a frame: ", frame.error());
  return *std::move(frame);
}

}  // namespace

TextObjectWriter::TextObjectWriter(Sink sink) : sink_(std::move(sink)) {}

Status TextObjectWriter::push_document(std::string_view text) {
  KORVEL_TRY(length, stored_length("document bytes", text));
  index_.lengths.push_back(length);
  pending_.append(text);
  // After 63 documents the text merely waits; the 64th closes the frame. The byte limit is thus
  // tested between frames, and the buffer can outgrow it by up to one frame.
  if (index_.doc_count() % DOCS_PER_TEXT_FRAME != 0) return {};
  pending_ends_.push_back(pending_.size());
  return pending_.size() >= PENDING_BYTES_MAX ? flush_frames() : Status();
}

Result<TextIndex> TextObjectWriter::finish() {
  // 65 documents leave a remainder of 1, so the second frame is closed here; 64 leave 0 and no
  // empty frame is added.
  if (index_.doc_count() % DOCS_PER_TEXT_FRAME != 0) pending_ends_.push_back(pending_.size());
  KORVEL_TRY_VOID(flush_frames());

  std::string trailer;
  textobj::put_frame_table(trailer, index_);
  textobj::put_length_table(trailer, index_);
  // Nothing of the trailer is written yet, so this is the offset at which it starts.
  base::put_be64(trailer, bytes_written_);
  trailer.append(MAGIC);
  KORVEL_TRY_VOID(write(trailer));
  return std::move(index_);
}

Status TextObjectWriter::write(std::string_view bytes) {
  if (const peladb::Status written = sink_(bytes); !written) return failed("", written.error());
  bytes_written_ += bytes.size();
  return {};
}

Status TextObjectWriter::flush_frames() {
  // finish() gets here even with no frames, so an empty object has its header too.
  if (bytes_written_ == 0) KORVEL_TRY_VOID(write(header()));

  std::vector<Result<std::string>> frames(pending_ends_.size());
  base::parallel_for(frames.size(), [&](size_t i) {
    // With ends {300, 500}, frame 1 starts at 300 and has 200 bytes.
    const size_t begin = i == 0 ? 0 : pending_ends_[i - 1];
    frames[i] = compress_frame(std::string_view(pending_).substr(begin, pending_ends_[i] - begin));
  });
  pending_.clear();
  pending_ends_.clear();

  for (const Result<std::string>& frame : frames) {
    if (!frame) return std::unexpected(frame.error());
    KORVEL_TRY(length, stored_length("frame bytes", *frame));
    // The offset is taken before the write, which moves the count past this frame.
    index_.frames.push_back({.offset = bytes_written_, .compressed_len = length});
    KORVEL_TRY_VOID(write(*frame));
  }
  return {};
}

namespace textobj {

Result<std::string> decompress_frame(std::string_view compressed, uint64_t frame_len) {
  auto frame = peladb::codec::decompress(peladb::Compression::Zstd, compressed, frame_len);
  if (!frame) return failed("decompressing a frame: ", frame.error());
  // A frame of 5 bytes asked for as 6 decompresses without an error; this check tells.
  if (frame->size() != frame_len) {
    return malformed("frame decompressed to a size the index does not predict");
  }
  return *std::move(frame);
}

Result<std::string> document_text(std::string_view frame, const TextLocation& location) {
  base::ByteReader reader(frame);
  std::string_view text;
  if (!reader.skip(location.offset_in_frame) || !reader.read_bytes(location.length, text)) {
    return malformed("document slice runs past its frame");
  }
  // An offset that splits a character passes the range check but not this one.
  if (!base::is_valid_utf8(text)) return malformed("document text is not UTF-8");
  return std::string(text);
}

}  // namespace textobj

}  // namespace korvel::storage
