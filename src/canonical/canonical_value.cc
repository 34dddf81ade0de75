/*
 * Turns a tree of typed values into its one canonical byte string and back, and hashes that string
 * under a domain and a version. Encoding walks the tree through Encoder, which writes a tag and
 * then the payload of the active alternative into a string or a hasher. Decoding mirrors this:
 * decode_value reads a tag and hands containers to helpers that call it again for their items.
 * Both directions carry the depth down and stop at MAX_DEPTH. The decoder refuses spellings the
 * encoder would not write, so accepted bytes encode to themselves again.
 */
#include "canonical/canonical_value.h"

#include <algorithm>
#include <limits>
#include <utility>

#include <fmt/format.h>

#include "base/hash.h"
#include "base/result.h"
#include "base/utf8.h"

namespace korvel::canonical {

namespace {

// Zero is no tag, so a zero byte where a value should begin is an unknown tag. The numbers enter
// the digests: a new kind takes a new number, together with a write_payload overload and a case in
// decode_value.
enum Tag : uint8_t {
  TAG_BOOL = 0x01,
  TAG_U64 = 0x02,
  TAG_I64 = 0x03,
  TAG_BYTES = 0x04,
  TAG_STRING = 0x05,
  TAG_WORD_WITH_BYTE = 0x06,
  TAG_ARRAY = 0x07,
  TAG_MAP = 0x08,
};

// Five bytes. The view takes its length from the terminating null, so a zero byte inside the
// literal would cut the prefix short.
constexpr std::string_view DIGEST_PREFIX = "RCAN\x01";

using ErrorKind = CanonicalError::Kind;
using Status = std::expected<void, CanonicalError>;

// std::unexpected converts to each of the expected types returned here, so encoder and decoder
// share this helper. The subject is copied, which lets the error outlive the tree or the input it
// came from.
std::unexpected<CanonicalError> fail(ErrorKind kind, uint64_t number = 0,
                                     std::string_view subject = {}) {
  return std::unexpected(CanonicalError{kind, number, std::string(subject)});
}

// Lengths and counts take four bytes. Without this check a length of 4294967296 would be cast to
// 0, and different values could share their bytes.
Status check_length(std::string_view what, uint64_t length) {
  if (length > std::numeric_limits<uint32_t>::max()) {
    return fail(ErrorKind::LengthOverflow, length, what);
  }
  return {};
}

// Encoder calls append without knowing its sink; the type of out_ picks the overload.
void append(std::string& out, std::string_view bytes) { out.append(bytes); }
void append(base::Blake3& out, std::string_view bytes) { out.update(bytes); }

// Writes to a byte string or straight into a hasher: content digests cover whole segments, whose
// encoding need not exist in memory.
template <typename Sink>
class Encoder {
 public:
  explicit Encoder(Sink& out) : out_(out) {}

  // The depth is checked before this value writes a byte; 127 is the last depth that passes. A
  // failure further down leaves what was written before it in the sink.
  Status write(const CanonicalValue& value, uint32_t depth) {
    if (depth >= MAX_DEPTH) return fail(ErrorKind::DepthExceeded);
    return std::visit([&](const auto& payload) { return write_payload(payload, depth); },
                      value.value);
  }

  // Big-endian and without a tag: digest uses it for its header, which is not a value of the tree.
  void write_u32(uint32_t value) {
    char bytes[4];
    base::store_be32(bytes, value);
    append(out_, {bytes, sizeof(bytes)});
  }

 private:
  Status write_payload(bool value, uint32_t) {
    const char bytes[] = {TAG_BOOL, static_cast<char>(value)};
    append(out_, {bytes, sizeof(bytes)});
    return {};
  }
  Status write_payload(uint64_t value, uint32_t) {
    write_word(TAG_U64, value);
    return {};
  }
  Status write_payload(int64_t value, uint32_t) {
    // The cast keeps the two's complement bits: -1 becomes eight bytes of ff. The tag alone keeps
    // a signed 1 apart from an unsigned 1.
    write_word(TAG_I64, static_cast<uint64_t>(value));
    return {};
  }
  Status write_payload(const Bytes& value, uint32_t) {
    return write_text(TAG_BYTES, "bytes", value.data);
  }
  Status write_payload(const std::string& value, uint32_t) {
    // The text goes out as it stands. Keeping it valid UTF-8 is the caller's part, and the decoder
    // refuses anything else.
    return write_text(TAG_STRING, "string", value);
  }
  Status write_payload(const WordWithByte& value, uint32_t) {
    write_word(TAG_WORD_WITH_BYTE, value.word);
    const char byte = static_cast<char>(value.byte);
    append(out_, {&byte, 1});
    return {};
  }

  Status write_payload(const CanonicalValue::Array& items, uint32_t depth) {
    KORVEL_TRY_VOID(write_length(TAG_ARRAY, "array", items.size()));
    for (const CanonicalValue& item : items) KORVEL_TRY_VOID(write(item, depth + 1));
    return {};
  }

  Status write_payload(const CanonicalValue::Map& entries, uint32_t depth) {
    // Pointers are sorted instead of entries, so the caller's map stays as it is and no subtree is
    // copied.
    std::vector<const MapEntry*> ordered;
    ordered.reserve(entries.size());
    for (const MapEntry& entry : entries) ordered.push_back(&entry);
    // std::string compares its characters as unsigned bytes, so "é", which begins with 0xC3, comes
    // after "b". The decoder relies on the same order.
    std::ranges::sort(ordered, {}, &MapEntry::key);
    // Sorting has made equal keys neighbours, so one pass finds them. This happens before the
    // map's tag is written.
    const auto duplicate = std::ranges::adjacent_find(ordered, {}, &MapEntry::key);
    if (duplicate != ordered.end()) return fail(ErrorKind::DuplicateMapKey, 0, (*duplicate)->key);

    KORVEL_TRY_VOID(write_length(TAG_MAP, "map", entries.size()));
    for (const MapEntry* entry : ordered) {
      // A key has the form of a string value but does not pass through write, so it never counts
      // as a level of depth.
      KORVEL_TRY_VOID(write_text(TAG_STRING, "string", entry->key));
      KORVEL_TRY_VOID(write(entry->value, depth + 1));
    }
    return {};
  }

  void write_word(Tag tag, uint64_t word) {
    char bytes[9];
    bytes[0] = static_cast<char>(tag);
    base::store_be64(bytes + 1, word);
    append(out_, {bytes, sizeof(bytes)});
  }

  // For texts the length counts bytes, for containers it counts items or entries. A map of three
  // entries begins with 08 00000003.
  Status write_length(Tag tag, std::string_view what, uint64_t length) {
    KORVEL_TRY_VOID(check_length(what, length));
    char bytes[5];
    bytes[0] = static_cast<char>(tag);
    base::store_be32(bytes + 1, static_cast<uint32_t>(length));
    append(out_, {bytes, sizeof(bytes)});
    return {};
  }

  Status write_text(Tag tag, std::string_view what, std::string_view text) {
    KORVEL_TRY_VOID(write_length(tag, what, text.size()));
    append(out_, text);
    return {};
  }

  // Not owned: the sink has to outlive the encoder.
  Sink& out_;
};

// A length beyond the end of the input is reported as Truncated. The result is a view; the callers
// copy it once they have accepted it.
std::expected<std::string_view, CanonicalError> read_text(base::ByteReader& reader) {
  uint32_t length;
  std::string_view bytes;
  if (!reader.read_be32(length) || !reader.read_bytes(length, bytes)) {
    return fail(ErrorKind::Truncated);
  }
  return bytes;
}

std::expected<std::string_view, CanonicalError> read_utf8(base::ByteReader& reader) {
  KORVEL_TRY(text, read_text(reader));
  if (!base::is_valid_utf8(text)) return fail(ErrorKind::InvalidUtf8);
  return text;
}

// Containers grow by one decoded item at a time: a count from outside reserves nothing.
std::expected<CanonicalValue, CanonicalError> decode_array(base::ByteReader& reader,
                                                           uint32_t depth) {
  uint32_t count;
  if (!reader.read_be32(count)) return fail(ErrorKind::Truncated);
  CanonicalValue::Array items;
  // A count of 0xFFFFFFFF with nothing behind it fails at the first item, when decode_value finds
  // no tag.
  for (uint32_t i = 0; i < count; ++i) {
    KORVEL_TRY(item, decode_value(reader, depth + 1));
    items.push_back(std::move(item));
  }
  return CanonicalValue{std::move(items)};
}

std::expected<CanonicalValue, CanonicalError> decode_map(base::ByteReader& reader, uint32_t depth) {
  uint32_t count;
  if (!reader.read_be32(count)) return fail(ErrorKind::Truncated);
  CanonicalValue::Map entries;
  for (uint32_t i = 0; i < count; ++i) {
    uint8_t tag;
    if (!reader.read_u8(tag)) return fail(ErrorKind::Truncated);
    // The key's tag is read here and not by decode_value, so a key of another kind is refused
    // before its payload is looked at.
    if (tag != TAG_STRING) return fail(ErrorKind::MapKeyNotString, tag);
    KORVEL_TRY(key, read_utf8(reader));
    // Comparing with the last key is enough, since those before it are already strictly
    // increasing. The keys a, b, a therefore fail as unsorted, not as duplicate. The reference
    // must not be used after push_back, which can move the entries.
    if (!entries.empty()) {
      const std::string& previous = entries.back().key;
      if (key == previous) return fail(ErrorKind::DuplicateMapKey, 0, previous);
      if (key < previous) return fail(ErrorKind::UnsortedMapKeys);
    }
    KORVEL_TRY(value, decode_value(reader, depth + 1));
    entries.push_back({std::string(key), std::move(value)});
  }
  return CanonicalValue{std::move(entries)};
}

}  // namespace

// Defaulted here because comparing a Map needs MapEntry to be complete. Entries are compared in
// their stored order: two maps that differ only in order are unequal, though they encode to the
// same bytes.
bool CanonicalValue::operator==(const CanonicalValue&) const = default;

std::string CanonicalError::message() const {
  switch (kind) {
    case Kind::DuplicateMapKey:
      return fmt::format("duplicate map key {}", subject);
    case Kind::LengthOverflow:
      return fmt::format("{} length {} exceeds the u32 limit", subject, number);
    case Kind::DepthExceeded:
      return fmt::format("nesting exceeds MAX_DEPTH ({})", MAX_DEPTH);
    case Kind::Truncated:
      return "truncated input";
    case Kind::TrailingBytes:
      return fmt::format("{} trailing byte(s) after value", number);
    case Kind::UnknownTag:
      return fmt::format("unknown tag 0x{:02x}", number);
    case Kind::InvalidBool:
      return fmt::format("invalid bool payload 0x{:02x}", number);
    case Kind::InvalidUtf8:
      return "string payload is not valid UTF-8";
    case Kind::UnsortedMapKeys:
      return "map keys not in strictly increasing UTF-8 byte order";
    case Kind::MapKeyNotString:
      return fmt::format("map key has non-string tag 0x{:02x}", number);
  }
  return {};
}

std::expected<void, CanonicalError> encode_value(const CanonicalValue& value, std::string& out,
                                                 uint32_t depth) {
  return Encoder(out).write(value, depth);
}

std::expected<std::string, CanonicalError> encode(const CanonicalValue& value) {
  std::string out;
  KORVEL_TRY_VOID(encode_value(value, out, 0));
  return out;
}

std::expected<CanonicalValue, CanonicalError> decode_value(base::ByteReader& reader,
                                                           uint32_t depth) {
  // Bounds the recursion whatever the input says. An array level costs only five bytes, so a short
  // input could otherwise nest deep enough to exhaust the stack.
  if (depth >= MAX_DEPTH) return fail(ErrorKind::DepthExceeded);
  uint8_t tag;
  if (!reader.read_u8(tag)) return fail(ErrorKind::Truncated);
  switch (tag) {
    case TAG_BOOL: {
      uint8_t payload;
      if (!reader.read_u8(payload)) return fail(ErrorKind::Truncated);
      // Taking 0x02 for true would give one value two spellings.
      if (payload > 1) return fail(ErrorKind::InvalidBool, payload);
      return CanonicalValue{payload == 1};
    }
    case TAG_U64:
    case TAG_I64: {
      uint64_t word;
      if (!reader.read_be64(word)) return fail(ErrorKind::Truncated);
      if (tag == TAG_U64) return CanonicalValue{word};
      return CanonicalValue{static_cast<int64_t>(word)};
    }
    case TAG_BYTES: {
      KORVEL_TRY(bytes, read_text(reader));
      return CanonicalValue{Bytes{std::string(bytes)}};
    }
    case TAG_STRING: {
      KORVEL_TRY(text, read_utf8(reader));
      return CanonicalValue{std::string(text)};
    }
    case TAG_WORD_WITH_BYTE: {
      WordWithByte value;
      if (!reader.read_be64(value.word) || !reader.read_u8(value.byte)) {
        return fail(ErrorKind::Truncated);
      }
      return CanonicalValue{value};
    }
    case TAG_ARRAY:
      return decode_array(reader, depth);
    case TAG_MAP:
      return decode_map(reader, depth);
    default:
      return fail(ErrorKind::UnknownTag, tag);
  }
}

std::expected<CanonicalValue, CanonicalError> decode(std::string_view bytes) {
  base::ByteReader reader(bytes);
  KORVEL_TRY(value, decode_value(reader, 0));
  // Only the top level may ask this; inside a container, bytes behind a value belong to the next
  // one.
  if (!reader.at_end()) return fail(ErrorKind::TrailingBytes, reader.remaining());
  return value;
}

// Hashes the prefix, the domain's length, the domain, the version and the encoding, in this order.
// The length in front of the domain fixes where it ends, so its bytes cannot be taken for those of
// the version. The encoding streams into the hasher; when it fails, the half-fed hasher is dropped
// and no digest results.
std::expected<base::ContentDigest, CanonicalError> digest(std::string_view domain, uint32_t version,
                                                          const CanonicalValue& value) {
  KORVEL_TRY_VOID(check_length("domain", domain.size()));
  base::Blake3 hasher;
  Encoder encoder(hasher);
  hasher.update(DIGEST_PREFIX);
  encoder.write_u32(static_cast<uint32_t>(domain.size()));
  hasher.update(domain);
  encoder.write_u32(version);
  KORVEL_TRY_VOID(encoder.write(value, 0));
  return hasher.finish();
}

}  // namespace korvel::canonical
