/*
 * Writes the segment summary and decodes it, the dictionary's term ids and the document
 * frequencies. The values are big-endian integers of fixed width without field names, so their
 * order alone tells the fields apart. Each decoder reads its fields through a ValueReader and
 * calls finish() before it hands out a result.
 */
#include "storage/format/segment_statistics.h"

#include "base/bytes.h"
#include "storage/format/value_reader.h"

namespace korvel::storage {

// Version 0 marks legacy records, which have no base descriptor, and is refused here.
constexpr uint32_t OLDEST_FORMAT_VERSION = 1;

void put_segment_summary(std::string& out, const SegmentSummary& summary) {
  base::put_be32(out, summary.format_version);
  base::put_be32(out, summary.analyzer_version);
  base::put_be64(out, summary.doc_count);
  base::put_be64(out, summary.total_doc_length);
  base::put_be32(out, summary.term_count);
}

Result<SegmentSummary> decode_segment_summary(std::string_view value) {
  ValueReader reader(value, "t_stat/summary");
  SegmentSummary summary;
  // The same order and widths as in put_segment_summary(): 4 + 4 + 8 + 8 + 4 = 28 bytes. Change
  // both together.
  if (!reader.read_be32(summary.format_version) || !reader.read_be32(summary.analyzer_version) ||
      !reader.read_be64(summary.doc_count) || !reader.read_be64(summary.total_doc_length) ||
      !reader.read_be32(summary.term_count)) {
    return reader.truncated();
  }
  KORVEL_TRY_VOID(reader.finish());
  // Checked after all fields are read, so a short value counts as truncated whatever version it
  // names.
  if (summary.format_version < OLDEST_FORMAT_VERSION ||
      summary.format_version > SEGMENT_FORMAT_VERSION) {
    return std::unexpected(StorageError::FormatVersion{.found = summary.format_version,
                                                       .expected = SEGMENT_FORMAT_VERSION});
  }
  return summary;
}

Result<uint32_t> decode_term_id(std::string_view value) {
  ValueReader reader(value, "t_post/dict");
  uint32_t term_id = 0;
  if (!reader.read_be32(term_id)) return reader.truncated();
  KORVEL_TRY_VOID(reader.finish());
  return term_id;
}

Result<uint64_t> decode_document_frequency(std::string_view value) {
  ValueReader reader(value, "t_stat/df");
  uint64_t frequency = 0;
  if (!reader.read_be64(frequency)) return reader.truncated();
  KORVEL_TRY_VOID(reader.finish());
  return frequency;
}

}  // namespace korvel::storage
