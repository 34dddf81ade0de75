/*
 * Maps a document number to the compressed frame that holds its text and to the text's place
 * within it. Only frame positions and text lengths are kept; offsets inside a frame are summed up
 * when asked for, over at most DOCS_PER_TEXT_FRAME lengths. The encoder writes each table behind
 * its count, and the decoder insists that the two counts agree, so that locate() finds a frame for
 * each document of a decoded index.
 */
#include "storage/format/text_index.h"

#include <algorithm>
#include <numeric>
#include <span>

#include "base/bytes.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"
#include "storage/format/word_arrays.h"

namespace korvel::storage {
namespace {

// An offset of 8 bytes and a compressed length of 4.
constexpr uint64_t FRAME_BYTES = 12;
constexpr uint64_t LENGTH_BYTES = 4;

uint64_t sum(std::span<const uint32_t> lengths) {
  // The 64-bit start value makes the whole sum 64 bits wide; a plain 0 would add up in int.
  return std::accumulate(lengths.begin(), lengths.end(), uint64_t{0});
}

}  // namespace

std::optional<TextLocation> TextIndex::locate(uint32_t docno) const {
  const size_t frame = docno / DOCS_PER_TEXT_FRAME;
  // The second test matters for an index that was filled by hand with too few frames. Both must
  // pass before the subtraction and the subspan below.
  if (docno >= doc_count() || frame >= frames.size()) return std::nullopt;
  const size_t first = frame * DOCS_PER_TEXT_FRAME;
  // The last frame may be short. With 100 documents, docno 70 lies in frame 1, which starts at
  // document 64 and has 36 lengths; its offset is the sum of the lengths of 64 to 69.
  const auto in_frame =
      std::span(lengths).subspan(first, std::min<size_t>(DOCS_PER_TEXT_FRAME, doc_count() - first));
  return TextLocation{.frame_offset = frames[frame].offset,
                      .frame_compressed_len = frames[frame].compressed_len,
                      .frame_len = sum(in_frame),
                      .offset_in_frame = sum(in_frame.first(docno - first)),
                      .length = lengths[docno]};
}

namespace textobj {

void put_frame_table(std::string& out, const TextIndex& index) {
  for (const TextFrame& frame : index.frames) {
    base::put_be64(out, frame.offset);
    base::put_be32(out, frame.compressed_len);
  }
}

void put_length_table(std::string& out, const TextIndex& index) {
  swap_words(index.lengths.data(), index.doc_count(),
             extend(out, index.doc_count() * LENGTH_BYTES));
}

std::string encode_text_index(const TextIndex& index) {
  std::string value;
  // The 8 is for the two 32-bit counts.
  value.reserve(8 + index.frames.size() * FRAME_BYTES + index.doc_count() * LENGTH_BYTES);
  base::put_be32(value, static_cast<uint32_t>(index.frames.size()));
  put_frame_table(value, index);
  base::put_be32(value, static_cast<uint32_t>(index.doc_count()));
  put_length_table(value, index);
  return value;
}

Result<TextIndex> decode_text_index(std::string_view value, const DecodeLimits& limits) {
  ValueReader reader(value, "s_pass/text_index");
  TextIndex index;

  // An entry size of 0 turns off the room check in read_count(), so that a short table gets the
  // more telling message below. The read still comes before the reserve, which keeps the
  // allocation within the size of the value.
  KORVEL_TRY(frame_count, reader.read_count("frames", limits.max_elements, 0));
  std::string_view table;
  if (!reader.read_bytes(frame_count * FRAME_BYTES, table)) {
    return reader.malformed("truncated frame table");
  }
  index.frames.reserve(frame_count);
  for (size_t at = 0; at < table.size(); at += FRAME_BYTES) {
    index.frames.push_back({.offset = base::load_be64(&table[at]),
                            .compressed_len = base::load_be32(&table[at + sizeof(uint64_t)])});
  }

  KORVEL_TRY(doc_count, reader.read_count("documents", limits.max_elements, 0));
  // Being an exact match, this refuses both missing and surplus bytes and takes the place of
  // finish().
  if (reader.remaining() != doc_count * LENGTH_BYTES) {
    return reader.malformed("length table does not fill the value");
  }
  // Rounds up: 64 documents need 1 frame, 65 need 2, none need 0. The sum is 64 bits wide so that
  // a count near the 32-bit maximum does not wrap.
  if (frame_count != (uint64_t{doc_count} + DOCS_PER_TEXT_FRAME - 1) / DOCS_PER_TEXT_FRAME) {
    return reader.malformed("frame count does not follow from the document count");
  }
  index.lengths.resize(doc_count);
  swap_words(reader.rest().data(), doc_count, index.lengths.data());
  return index;
}

}  // namespace textobj

}  // namespace korvel::storage
