/*
 * Writes and reads the list of structure spans of a document as one value: a count, then spans of
 * varying length, each ending in its label. As nothing tells where a span begins, readers walk
 * from the front, and they share read_span() for the part before the label. The full decoder
 * checks labels, while the other two walks step over them by their length. structure_bytes()
 * computes the size without encoding, so it has to change together with put_structures().
 */
#include "storage/format/structure_value.h"

#include <optional>

#include "base/bytes.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"

namespace korvel::storage {
namespace {

// Kind 2, level 1, one tag each for heading, body and parent, and 4 for the length of the label:
// 10 bytes for a span with nothing optional in it.
constexpr uint64_t SPAN_BYTES_MIN = 10;
constexpr uint64_t RANGE_BYTES = 8;
constexpr uint64_t PARENT_BYTES = 4;

// What is absent takes one byte; so does what an unknown tag announces.
constexpr uint8_t PRESENT = 1;

void put_range(std::string& out, const std::optional<index::PositionRange>& range) {
  base::put_u8(out, range ? PRESENT : 0);
  if (!range) return;
  base::put_be32(out, range->first);
  base::put_be32(out, range->last);
}

bool read_range(ValueReader& reader, std::optional<index::PositionRange>& out) {
  // Callers pass spans that were used before, so a range left from an earlier read has to go even
  // when this one is absent.
  out.reset();
  uint8_t tag = 0;
  if (!reader.read_u8(tag)) return false;
  if (tag != PRESENT) return true;
  out.emplace();
  return reader.read_be32(out->first) && reader.read_be32(out->last);
}

bool read_parent(ValueReader& reader, std::optional<uint32_t>& out) {
  out.reset();
  uint8_t tag = 0;
  if (!reader.read_u8(tag)) return false;
  return tag != PRESENT || reader.read_be32(out.emplace());
}

// Everything but the label, which comes last.
bool read_span(ValueReader& reader, index::StructureSpan& span) {
  // The order is that in which put_structures() writes, and && stops at the first field that does
  // not fit.
  return reader.read_be16(span.kind) && reader.read_u8(span.level) &&
         read_range(reader, span.heading) && read_range(reader, span.body) &&
         read_parent(reader, span.parent);
}

}  // namespace

void put_structures(std::string& out, std::span<const index::StructureSpan> spans) {
  base::put_be32(out, static_cast<uint32_t>(spans.size()));
  for (const index::StructureSpan& span : spans) {
    base::put_be16(out, span.kind);
    base::put_u8(out, span.level);
    put_range(out, span.heading);
    put_range(out, span.body);
    base::put_u8(out, span.parent ? PRESENT : 0);
    if (span.parent) base::put_be32(out, *span.parent);
    put_string(out, span.label);
  }
}

uint64_t structure_bytes(const index::StructureList& spans) {
  // Sentences are not walked but charged a flat 10 + 8 + 4 = 22 bytes, which is right for a
  // sentence with one range, a parent and an empty label. A list of just one takes 4 + 22 = 26.
  const uint64_t sentences = spans.size() - spans.sections().size();
  uint64_t bytes = sizeof(uint32_t) + sentences * (SPAN_BYTES_MIN + RANGE_BYTES + PARENT_BYTES);
  for (const index::StructureSpan& span : spans.sections()) {
    bytes += SPAN_BYTES_MIN + span.label.size() + (span.heading ? RANGE_BYTES : 0) +
             (span.body ? RANGE_BYTES : 0) + (span.parent ? PARENT_BYTES : 0);
  }
  return bytes;
}

// Walks the whole value first and remembers where the last span that is no sentence ends; the
// string is changed only after that. For section, sentence, section, sentence, sentence the count
// goes from 5 to 3, and the sentence in the middle stays.
void cut_last_sentences(std::string& value) {
  ValueReader reader(value, "s_struct");
  uint32_t count = 0;
  if (!reader.read_be32(count)) return;
  uint32_t kept = 0;
  // With nothing but sentences this stays at the four bytes of the count, and the result is an
  // empty list.
  size_t kept_bytes = sizeof(count);
  index::StructureSpan span;
  for (uint32_t i = 0; i < count; ++i) {
    uint32_t label_bytes = 0;
    if (!read_span(reader, span) || !reader.read_be32(label_bytes) || !reader.skip(label_bytes))
      return;
    if (span.is(index::StructureKind::Sentence)) continue;
    kept = i + 1;
    kept_bytes = value.size() - reader.remaining();
  }
  if (reader.remaining() != 0) return;
  value.resize(kept_bytes);
  base::store_be32(value.data(), kept);
}

Result<std::vector<index::StructureSpan>> decode_structures(std::string_view value,
                                                            const DecodeLimits& limits) {
  ValueReader reader(value, "s_struct");
  KORVEL_TRY(count, reader.read_count("structure instances", limits.max_elements, SPAN_BYTES_MIN));
  // The count is already held against the bytes left, so a small value cannot ask for a large
  // vector: 40 bytes allow at most 4 spans.
  std::vector<index::StructureSpan> spans(count);
  for (index::StructureSpan& span : spans) {
    if (!read_span(reader, span)) return reader.truncated();
    KORVEL_TRY(label, reader.read_string());
    span.label = label;
  }
  KORVEL_TRY_VOID(reader.finish());
  return spans;
}

Status decode_structures_unlabelled(std::string_view value,
                                    std::vector<index::StructureSpan>& out) {
  ValueReader reader(value, "s_struct");
  KORVEL_TRY(count,
             reader.read_count("structure instances", DecodeLimits{}.max_elements, SPAN_BYTES_MIN));
  out.resize(count);
  for (index::StructureSpan& span : out) {
    // resize() keeps elements that were there before, with their old labels.
    span.label.clear();
    uint32_t label_bytes = 0;
    if (!read_span(reader, span) || !reader.read_be32(label_bytes) || !reader.skip(label_bytes))
      return reader.truncated();
  }
  return reader.finish();
}

}  // namespace korvel::storage
