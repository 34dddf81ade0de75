/*
 * Walks the wire format of a protobuf message against its descriptor, without building the
 * message. RuleBook turns a descriptor into a table indexed by field number, along with the tables
 * of the types it reaches, and keeps them for later calls. WireChecker reads keys and looks them
 * up there; check_message and check_field call each other to go down into nested messages. A
 * failing step records its cause and returns false, and the enclosing fields add their names on
 * the way back up.
 */
#include "proto/codec/wire_check.h"

#include <algorithm>
#include <limits>
#include <mutex>
#include <shared_mutex>
#include <string_view>
#include <unordered_map>
#include <vector>

#include <fmt/format.h>
#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/message.h>

#include "base/assert.h"
#include "base/bytes.h"
#include "base/utf8.h"

namespace korvel::proto {

namespace {

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;

// The budget of the outermost message; each nested one gets one less. A message field met at
// budget 0 is refused, so 100 levels below the outermost pass and the stack stays bounded.
constexpr int NESTING_MAX = 100;

// Protobuf's parser reads longer forms of small numbers as values, but not as keys or lengths.
// Nobody writes them.
constexpr uint64_t KEY_OR_LENGTH_BYTES_MAX = 5;

// The values are the low three bits of a key: read_key casts them directly and WIRE_TYPE_NAMES is
// indexed by them, so the order must stay.
enum WireType : uint8_t {
  VARINT,
  SIXTY_FOUR_BIT,
  LENGTH_DELIMITED,
  START_GROUP,
  END_GROUP,
  THIRTY_TWO_BIT,
};

// What one string, one entry of a map and one number take beside their bytes, at most.
constexpr uint64_t STRING_BYTES = 48;
constexpr uint64_t MAP_ENTRY_BYTES = 128;
constexpr uint64_t NUMBER_BYTES = 8;

constexpr const char* WIRE_TYPE_NAMES[] = {"Varint",     "SixtyFourBit", "LengthDelimited",
                                           "StartGroup", "EndGroup",     "ThirtyTwoBit"};

struct MessageRules;

// What one field number allows. A default one is UNKNOWN and marks a gap in the table: look at
// `kind` before following `field`, and follow `message` for MESSAGE only.
struct FieldRule {
  enum Kind : uint8_t { UNKNOWN, NUMBER, STRING, BYTES, MESSAGE };

  Kind kind = UNKNOWN;
  WireType wire_type = VARINT;
  bool may_be_packed = false;
  const MessageRules* message = nullptr;
  const FieldDescriptor* field = nullptr;
};

struct MessageRules {
  std::vector<FieldRule> fields;  // by number
  // Entries have no name that a reader of the error would know: the map's field stands for them.
  bool is_map_entry = false;
  uint64_t object_bytes = MAP_ENTRY_BYTES;
};

// Measures an empty instance. The generated factory knows only types compiled into the program, so
// a descriptor built at run time has no prototype here.
uint64_t object_bytes_of(const Descriptor& type) {
  const google::protobuf::Message* empty =
      google::protobuf::MessageFactory::generated_factory()->GetPrototype(&type);
  return empty->SpaceUsedLong() + sizeof(void*);
}

WireType wire_type_of(const FieldDescriptor& field) {
  switch (field.type()) {
    case FieldDescriptor::TYPE_DOUBLE:
    case FieldDescriptor::TYPE_FIXED64:
    case FieldDescriptor::TYPE_SFIXED64:
      return SIXTY_FOUR_BIT;
    case FieldDescriptor::TYPE_FLOAT:
    case FieldDescriptor::TYPE_FIXED32:
    case FieldDescriptor::TYPE_SFIXED32:
      return THIRTY_TWO_BIT;
    case FieldDescriptor::TYPE_STRING:
    case FieldDescriptor::TYPE_BYTES:
    case FieldDescriptor::TYPE_MESSAGE:
      return LENGTH_DELIMITED;
    case FieldDescriptor::TYPE_GROUP:
      return START_GROUP;
    default:
      return VARINT;
  }
}

// The rules of every message type seen so far. They stay where they are until the process ends.
class RuleBook {
 public:
  // The usual case takes the shared lock alone. Between the two locks another thread may add the
  // same type; add() then finds the entry and returns it. The reference outlives the lock because
  // an unordered_map doesn't move its elements when it grows, and a finished entry isn't changed
  // again.
  const MessageRules& rules_of(const Descriptor& type) {
    {
      const std::shared_lock lock(mutex_);
      if (const auto found = rules_.find(&type); found != rules_.end()) return found->second;
    }
    const std::unique_lock lock(mutex_);
    return add(type);
  }

 private:
  // Types can contain themselves: the entry exists before its fields are looked at.
  const MessageRules& add(const Descriptor& type) {
    const auto [entry, is_new] = rules_.try_emplace(&type);
    MessageRules& rules = entry->second;
    if (!is_new) return rules;
    rules.is_map_entry = type.options().map_entry();
    if (!rules.is_map_entry) rules.object_bytes = object_bytes_of(type);
    for (int i = 0; i < type.field_count(); ++i) {
      const FieldDescriptor& field = *type.field(i);
      const auto number = static_cast<size_t>(field.number());
      KORVEL_ASSERT(number < 1024, "field numbers are small enough to index a table");
      // Gaps stay UNKNOWN: fields 1 and 4 make five entries, of which 0, 2 and 3 are unknown.
      if (rules.fields.size() <= number) rules.fields.resize(number + 1);
      FieldRule& rule = rules.fields[number];
      rule.field = &field;
      rule.wire_type = wire_type_of(field);
      rule.may_be_packed = field.is_packable();
      if (field.type() == FieldDescriptor::TYPE_MESSAGE) {
        rule.kind = FieldRule::MESSAGE;
        // `rule` stays valid over the recursion: meeting this type again returns at once, without
        // resizing `fields`. The address alone is enough for a type that is still being filled.
        rule.message = &add(*field.message_type());
      } else if (field.type() == FieldDescriptor::TYPE_STRING) {
        rule.kind = FieldRule::STRING;
      } else if (field.type() == FieldDescriptor::TYPE_BYTES) {
        rule.kind = FieldRule::BYTES;
      } else {
        rule.kind = FieldRule::NUMBER;
      }
    }
    return rules;
  }

  std::shared_mutex mutex_;
  std::unordered_map<const Descriptor*, MessageRules> rules_;
};

// Reads the input once from front to back. A place in it is told by the number of bytes behind it;
// a nested message or a packed run ends where `stop` bytes are left, and what it holds may overrun
// that place as long as the whole input goes on.
class WireChecker {
 public:
  WireChecker(google::protobuf::io::ZeroCopyInputStream& input, uint64_t length,
              StringCheck strings)
      : input_(input), behind_(length), strings_(strings) {}

  // Checks fields until `stop` bytes are left. With 60 left and a nested length of 20, `stop` is
  // 40; a field that begins with 42 left and takes 4 leaves 38, which ends the loop and fails the
  // comparison at the end.
  bool check_message(const MessageRules& rules, uint64_t stop, int budget) {
    while (remaining() > stop) {
      uint32_t number;
      WireType type;
      if (!read_key(number, type)) return false;
      if (number >= rules.fields.size() || rules.fields[number].kind == FieldRule::UNKNOWN) {
        summary_.has_unknown_fields = true;
        if (!skip_field(number, type, budget)) return false;
      } else if (const FieldRule& rule = rules.fields[number]; !check_field(rule, type, budget)) {
        // Runs while the recursion unwinds, so the innermost field comes first. An unknown field
        // adds no name, but the fields around it still do.
        if (!rules.is_map_entry) {
          const Descriptor& message = *rule.field->containing_type();
          path_ += fmt::format("{}.{}: ", message.name(), rule.field->name());
        }
        return false;
      }
    }
    return remaining() == stop || fail("delimited length exceeded");
  }

  WireSummary summary() const { return summary_; }
  std::string error() const { return path_ + cause_; }

 private:
  bool fail(std::string cause) {
    cause_ = std::move(cause);
    return false;
  }

  uint64_t remaining() const { return behind_ + static_cast<uint64_t>(end_ - at_); }

  // The next piece of the input, if there is one.
  bool next_piece() {
    // Replaces the current piece, so the caller must have used it up or counted its rest. A stream
    // may give empty pieces, which are passed over. `behind_` is unsigned and relies on the input
    // giving no more than the announced length.
    const void* data = nullptr;
    int size = 0;
    while (behind_ > 0 && input_.Next(&data, &size)) {
      if (size == 0) continue;
      at_ = static_cast<const char*>(data);
      end_ = at_ + size;
      behind_ -= static_cast<uint64_t>(size);
      return true;
    }
    return false;
  }

  bool read_varint(uint64_t& out) {
    if (at_ != end_ && static_cast<uint8_t>(*at_) < 0x80) [[likely]] {
      out = static_cast<uint8_t>(*at_++);
      return true;
    }
    return read_long_varint(out);
  }

  bool read_long_varint(uint64_t& out) {
    // Decoding in place needs room for the longest varint or the last piece, which nothing
    // follows. Otherwise the bytes are gathered across the border: 300 is AC 02, and AC may end
    // one piece while 02 begins the next. The first piece is fetched this way too.
    if (static_cast<size_t>(end_ - at_) >= base::VARINT_BYTES_MAX || behind_ == 0) {
      const char* next = base::load_varint(at_, end_, out);
      if (next == nullptr) return fail("invalid varint");
      at_ = next;
      return true;
    }
    char bytes[base::VARINT_BYTES_MAX];
    size_t count = 0;
    do {
      // The break bypasses the loop's condition, which would look before the start of `bytes` if
      // nothing had been read.
      if (at_ == end_ && !next_piece()) break;
      bytes[count++] = *at_++;
    } while (static_cast<uint8_t>(bytes[count - 1]) >= 0x80 && count < sizeof(bytes));
    return base::load_varint(bytes, bytes + count, out) != nullptr || fail("invalid varint");
  }

  // Splits a key into number and type: 26 is number 3 with type 2. The range check keeps the
  // number's cast lossless, and refusing types 6 and 7 keeps later lookups in WIRE_TYPE_NAMES in
  // range.
  bool read_key(uint32_t& number, WireType& type) {
    const uint64_t start = remaining();
    uint64_t key;
    if (!read_varint(key)) return false;
    if (key > std::numeric_limits<uint32_t>::max())
      return fail(fmt::format("invalid key value: {}", key));
    if ((key & 7) > THIRTY_TWO_BIT)
      return fail(fmt::format("invalid wire type value: {}", key & 7));
    if (key < 8) return fail("invalid tag value: 0");
    if (start - remaining() > KEY_OR_LENGTH_BYTES_MAX) return fail("invalid varint");
    number = static_cast<uint32_t>(key >> 3);
    type = static_cast<WireType>(key & 7);
    return true;
  }

  bool read_length(uint64_t& length) {
    const uint64_t start = remaining();
    if (!read_varint(length)) return false;
    // After this, `remaining() - length` can't wrap in the callers. The bound is the whole input;
    // running past the enclosing message shows when check_message compares with its `stop`.
    if (length > remaining()) return fail("buffer underflow");
    return start - remaining() <= KEY_OR_LENGTH_BYTES_MAX || fail("invalid varint");
  }

  bool skip(uint64_t length) {
    if (length > remaining()) return fail("buffer underflow");
    while (length > static_cast<uint64_t>(end_ - at_)) {
      length -= static_cast<uint64_t>(end_ - at_);
      if (!next_piece()) return fail("buffer underflow");
    }
    at_ += length;
    return true;
  }

  bool read_number(WireType type) {
    uint64_t value;
    if (type == VARINT) return read_varint(value);
    return skip(type == SIXTY_FOUR_BIT ? 8 : 4);
  }

  bool check_packed(WireType type, uint64_t length) {
    const uint64_t stop = remaining() - length;
    if (type == VARINT) {
      uint64_t value;
      while (remaining() > stop) {
        if (!read_varint(value)) return false;
      }
    } else {
      const uint64_t width = type == SIXTY_FOUR_BIT ? 8 : 4;
      // Rounds up to whole numbers: a length of 10 at width 4 skips 12 and ends 2 bytes past
      // `stop`, or runs out of input.
      if (!skip((length + width - 1) / width * width)) return false;
    }
    return remaining() == stop || fail("delimited length exceeded");
  }

  bool check_string(uint64_t length) {
    if (strings_ == StringCheck::SKIP) return skip(length);
    const uint64_t stop = remaining() - length;
    // Joined before the check, since a character may be split between two pieces.
    std::string text;
    while (remaining() > stop) {
      if (at_ == end_ && !next_piece()) return fail("buffer underflow");
      const size_t count = std::min(remaining() - stop, static_cast<uint64_t>(end_ - at_));
      text.append(at_, count);
      at_ += count;
    }
    return base::is_valid_utf8(text) || fail("invalid string value: data is not UTF-8 encoded");
  }

  bool check_field(const FieldRule& rule, WireType type, int budget) {
    if (type != rule.wire_type && !(rule.may_be_packed && type == LENGTH_DELIMITED)) {
      return fail(fmt::format("invalid wire type: {} (expected {})", WIRE_TYPE_NAMES[type],
                              WIRE_TYPE_NAMES[rule.wire_type]));
    }
    if (type != LENGTH_DELIMITED) {
      summary_.decoded_bytes += NUMBER_BYTES;
      return read_number(type);
    }
    if (rule.kind == FieldRule::MESSAGE && budget == 0) return fail("recursion limit reached");
    uint64_t length;
    if (!read_length(length)) return false;
    switch (rule.kind) {
      case FieldRule::MESSAGE:
        summary_.decoded_bytes += rule.message->object_bytes;
        return check_message(*rule.message, remaining() - length, budget - 1);
      case FieldRule::NUMBER:
        // A varint takes at least one byte, so `length` is the most numbers there can be: 3 bytes
        // count as 24. Fixed widths take as much decoded as on the wire.
        summary_.decoded_bytes += rule.wire_type == VARINT ? length * NUMBER_BYTES : length;
        return check_packed(rule.wire_type, length);
      case FieldRule::STRING:
        summary_.decoded_bytes += STRING_BYTES + length;
        return check_string(length);
      default:
        summary_.decoded_bytes += STRING_BYTES + length;
        return skip(length);
    }
  }

  // A group is a field that holds others up to its end mark; only unknown fields can be groups.
  bool skip_field(uint32_t number, WireType type, int budget) {
    // Even a plain unknown number needs budget left; a group hands one less to what it holds.
    if (budget == 0) return fail("recursion limit reached");
    switch (type) {
      case LENGTH_DELIMITED: {
        uint64_t length;
        return read_length(length) && skip(length);
      }
      case START_GROUP:
        while (true) {
          uint32_t inner_number;
          WireType inner_type;
          if (!read_key(inner_number, inner_type)) return false;
          if (inner_type == END_GROUP)
            return inner_number == number || fail("unexpected end group tag");
          if (!skip_field(inner_number, inner_type, budget - 1)) return false;
        }
      case END_GROUP:
        return fail("unexpected end group tag");
      default:
        return read_number(type);
    }
  }

  google::protobuf::io::ZeroCopyInputStream& input_;
  const char* at_ = nullptr;
  const char* end_ = nullptr;
  uint64_t behind_;  // bytes of the input after `end_`
  const StringCheck strings_;
  // Counts neither the outermost object nor unknown fields, and is complete only once the
  // outermost check_message has returned true.
  WireSummary summary_;
  std::string path_;
  std::string cause_;
};

}  // namespace

std::expected<WireSummary, std::string> check_wire(google::protobuf::io::ZeroCopyInputStream& input,
                                                   uint64_t length, const Descriptor& type,
                                                   StringCheck strings) {
  // Shared by calls on all threads. The checker, in contrast, holds the position in one input and
  // is made anew for each call.
  static RuleBook book;
  WireChecker checker(input, length, strings);
  if (!checker.check_message(book.rules_of(type), 0, NESTING_MAX))
    return std::unexpected(checker.error());
  return checker.summary();
}

}  // namespace korvel::proto
