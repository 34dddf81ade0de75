// The canonical encoding: a small tree of typed values has exactly one byte string, so two equal
// trees have the same bytes and the same digest on every node. Query cache keys and segment
// identities depend on these bytes; they never change.
//
// All functions are free of state and callable from any thread.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/digest.h"

namespace korvel::canonical {

// The top value is at depth 0; a value at this depth or below is neither encoded nor decoded.
inline constexpr uint32_t MAX_DEPTH = 128;

struct MapEntry;

struct Bytes {
  std::string data;

  bool operator==(const Bytes&) const = default;
};

struct WordWithByte {
  uint64_t word;
  uint8_t byte;

  bool operator==(const WordWithByte&) const = default;
};

// Strings hold valid UTF-8. Map entries may stand in any order; the encoder sorts them by key.
struct CanonicalValue {
  using Array = std::vector<CanonicalValue>;
  using Map = std::vector<MapEntry>;

  // The tag on the wire is the alternative's index plus one.
  std::variant<bool, uint64_t, int64_t, Bytes, std::string, WordWithByte, Array, Map> value;

  bool operator==(const CanonicalValue&) const;
};

struct MapEntry {
  std::string key;
  CanonicalValue value;

  bool operator==(const MapEntry&) const = default;
};

struct CanonicalError {
  enum class Kind : uint8_t {
    DuplicateMapKey,
    LengthOverflow,
    DepthExceeded,
    Truncated,
    TrailingBytes,
    UnknownTag,
    InvalidBool,
    InvalidUtf8,
    UnsortedMapKeys,
    MapKeyNotString,
  };

  Kind kind;
  uint64_t number = 0;  // the length, the count of bytes left over, or the offending byte
  std::string subject;  // the duplicate key, or what was too long: "bytes", "string", "array", ...

  std::string message() const;
};

std::expected<std::string, CanonicalError> encode(const CanonicalValue& value);

// Appends the encoding of a value that lies `depth` levels below the top. After a failure `out`
// holds part of it.
std::expected<void, CanonicalError> encode_value(const CanonicalValue& value, std::string& out,
                                                 uint32_t depth);

// Decodes exactly one value: bytes left over are an error.
std::expected<CanonicalValue, CanonicalError> decode(std::string_view bytes);

// Decodes one value and leaves the reader behind it.
std::expected<CanonicalValue, CanonicalError> decode_value(base::ByteReader& reader,
                                                           uint32_t depth);

// The digest of a value, kept apart from those of other domains and versions.
std::expected<base::ContentDigest, CanonicalError> digest(std::string_view domain, uint32_t version,
                                                          const CanonicalValue& value);

}  // namespace korvel::canonical
