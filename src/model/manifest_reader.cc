/*
 * Turns JSON text into a ModelManifest in two passes. Recorder lets the nlohmann SAX parser run
 * over the whole text and keeps a flat list of events, so a syntax error surfaces before any value
 * is stored. Reader then walks that list once with a single cursor, `at_`, while records, arrays
 * and scalars call one another through the `read` overloads. The first fault ends the work and
 * carries a byte offset, which read_manifest turns into a line and a column.
 */
#include "model/manifest_reader.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <sstream>
#include <vector>

#include <fmt/core.h>
#include <nlohmann/json.hpp>

#include "base/result.h"

namespace korvel::model {
namespace {

// `offset` counts the bytes consumed when the fault was noticed, not the start of the offending
// token.
struct Fault {
  std::string what;
  size_t offset;
};
using Outcome = std::expected<void, Fault>;

struct Event {
  enum class Kind { Text, Number, BeginObject, BeginArray, End, Other };

  Kind kind;
  size_t offset;  // where reading stood behind it
  std::string text = {};
  float number = 0;
  // Filled by number_unsigned alone, because a float is too coarse for large integers: 16777217 is
  // exact here, while `number` holds 16777216.
  std::optional<uint64_t> whole_number = {};
};

// Takes down the events of the parser; a key is a text like any other.
class Recorder {
 public:
  using Kind = Event::Kind;

  // Left to itself the parser would report success at a zero byte and ignore what follows. A raw
  // zero inside a string is already a syntax error, so one found after parsing must stand behind
  // the document.
  static std::expected<std::vector<Event>, Fault> record(std::string_view json) {
    Recorder recorder(json);
    if (!nlohmann::json::sax_parse(recorder.input_, &recorder))
      return std::unexpected(recorder.fault_);
    // The parser takes a zero byte for the end.
    if (const size_t zero = json.find('\0'); zero != json.npos)
      return std::unexpected(Fault{"trailing characters", zero + 1});
    return std::move(recorder.events_);
  }

  // No `read` overload accepts Other, so a null in place of a list is a fault and not an empty
  // list. Under an unknown key it is skipped.
  bool null() { return add({Kind::Other, offset()}); }
  bool boolean(bool) { return add({Kind::Other, offset()}); }
  bool binary(nlohmann::json::binary_t&) { return add({Kind::Other, offset()}); }
  // An integer too large for 64 bits comes in through number_float instead and has no
  // whole_number, so it is refused as a dimension and does not wrap.
  bool number_unsigned(uint64_t value) {
    return add({Kind::Number, offset(), {}, static_cast<float>(value), value});
  }
  // Only for integers with a minus sign.
  bool number_integer(int64_t value) {
    // An int64_t has no negative zero, so `-0` arrives as 0 and gets its sign back here. The
    // canonical digest takes floats by their bits, where the two differ.
    return add({Kind::Number, offset(), {}, value == 0 ? -0.0f : static_cast<float>(value)});
  }
  bool number_float(double value, const std::string&) {
    return add({Kind::Number, offset(), {}, static_cast<float>(value)});
  }
  bool string(std::string& text) { return add({Kind::Text, offset(), std::move(text)}); }
  bool key(std::string& text) { return string(text); }
  bool start_object(size_t) { return add({Kind::BeginObject, offset()}); }
  bool start_array(size_t) { return add({Kind::BeginArray, offset()}); }
  // One End serves objects and arrays, since the parser has already matched the brackets.
  bool end_object() { return add({Kind::End, offset()}); }
  bool end_array() { return end_object(); }
  bool parse_error(size_t, const std::string&, const nlohmann::json::exception&) {
    fault_ = {"malformed JSON", offset()};
    return false;
  }

 private:
  explicit Recorder(std::string_view json) : input_(std::string(json)) {}

  // Asks the buffer and not the stream, whose tellg() fails once the end of the input has been
  // met.
  size_t offset() { return input_.rdbuf()->pubseekoff(0, std::ios::cur, std::ios::in); }
  bool add(Event event) {
    events_.push_back(std::move(event));
    return true;
  }

  std::istringstream input_;
  std::vector<Event> events_;
  Fault fault_;
};

// The events are those of well-formed JSON, so none of this runs past their end.
class Reader {
 public:
  using Kind = Event::Kind;

  explicit Reader(std::vector<Event> events) : events_(std::move(events)) {}

  Outcome read(ModelManifest& manifest) {
    // This order is also the order of values in the array form, so moving a field changes what
    // such a manifest means. Optional fields come last because a position cannot be left out in
    // the middle.
    return read_record({field("name", manifest.name), field("version", manifest.version),
                        field("dim", manifest.dim), field("license", manifest.license),
                        field("model_blake3", manifest.model_blake3),
                        field("tokenizer_blake3", manifest.tokenizer_blake3),
                        field("golden_vectors", manifest.golden_vectors),
                        optional_field("golden_expansions", manifest.golden_expansions),
                        optional_field("golden_reranks", manifest.golden_reranks)});
  }

 private:
  struct Field {
    std::string_view key;
    std::function<Outcome()> read;
    bool required = true;
    bool seen = false;
  };

  template <typename Value>
  Field field(std::string_view key, Value& value) {
    // The closure picks the `read` overload by the member's type and holds references to the
    // member and to this Reader, so it must run while both are alive.
    return {key, [this, &value] { return read(value); }};
  }
  template <typename Value>
  Field optional_field(std::string_view key, Value& value) {
    return {key, field(key, value).read, false};
  }

  Outcome read(GoldenVector& golden) {
    return read_record({field("input", golden.input), field("embedding", golden.embedding)});
  }
  Outcome read(GoldenExpansion& golden) {
    return read_record({field("input", golden.input), field("terms", golden.terms),
                        field("weights", golden.weights)});
  }
  Outcome read(GoldenRerank& golden) {
    return read_record(
        {field("query", golden.query), field("docs", golden.docs), field("scores", golden.scores)});
  }

  Outcome read(std::string& text) {
    if (next().kind != Kind::Text) return fault("expected a string");
    text = last().text;
    return {};
  }
  Outcome read(uint64_t& number) {
    if (!next().whole_number)
      return fault("expected a whole number without sign, fraction or exponent");
    number = *last().whole_number;
    return {};
  }
  Outcome read(float& number) {
    if (next().kind != Kind::Number) return fault("expected a number");
    number = last().number;
    return {};
  }
  template <typename Item>
  Outcome read(std::vector<Item>& items) {
    // Items are filled in place. After a fault a half-read item stays behind, but parse then drops
    // the whole manifest.
    if (next().kind != Kind::BeginArray) return fault("expected an array");
    while (!take_end()) KORVEL_TRY_VOID(read(items.emplace_back()));
    return {};
  }

  // An object, or an array of the values in the order of the fields.
  Outcome read_record(std::vector<Field> fields) {
    const Kind form = next().kind;
    if (form != Kind::BeginObject && form != Kind::BeginArray) return fault("expected an object");
    for (size_t place = 0; !take_end(); ++place) {
      // Checked before `place` is used as an index. A shorter array is fine as far as the fields
      // left over are optional.
      if (form == Kind::BeginArray && place == fields.size()) return fault("too many values");
      const auto field = form == Kind::BeginArray
                             ? fields.begin() + place
                             : std::ranges::find(fields, next().text, &Field::key);
      // Reached with an unknown key of an object. Its value has to be passed over whole, so that
      // the next event is a key or the end again.
      if (field == fields.end()) {
        skip_value();
        continue;
      }
      if (std::exchange(field->seen, true))
        return fault(fmt::format("duplicate field `{}`", field->key));
      KORVEL_TRY_VOID(field->read());
    }
    // Runs behind the closing bracket and in the order of the fields: `{"version": "1"}` reports
    // `name`, at column 16.
    for (const Field& field : fields) {
      if (field.required && !field.seen) return fault(fmt::format("missing field `{}`", field.key));
    }
    return {};
  }

  // Counts brackets in a loop, so deep nesting costs no stack. For `[[{}]]` the depth goes 1, 2,
  // 3, 2, 1, 0; a scalar leaves it at 0 and ends the loop after one event.
  void skip_value() {
    size_t depth = 0;
    do {
      const Kind kind = next().kind;
      depth += kind == Kind::BeginObject || kind == Kind::BeginArray;
      depth -= kind == Kind::End;
    } while (depth > 0);
  }

  const Event& next() { return events_[at_++]; }
  // Needs at least one event taken. Faults get their place from it, so they are raised after the
  // event they complain about.
  const Event& last() const { return events_[at_ - 1]; }
  bool take_end() {
    const bool is_end = events_[at_].kind == Kind::End;
    at_ += is_end;
    return is_end;
  }
  std::unexpected<Fault> fault(std::string what) const {
    return std::unexpected(Fault{std::move(what), last().offset});
  }

  std::vector<Event> events_;
  size_t at_ = 0;
};

std::expected<ModelManifest, Fault> parse(std::string_view json) {
  KORVEL_TRY(events, Recorder::record(json));
  ModelManifest manifest;
  KORVEL_TRY_VOID(Reader(std::move(events)).read(manifest));
  return manifest;
}

}  // namespace

std::expected<ModelManifest, std::string> read_manifest(std::string_view json) {
  auto manifest = parse(json);
  if (manifest) return std::move(*manifest);
  const std::string_view done = json.substr(0, manifest.error().offset);
  // Without a line break rfind gives npos, and adding 1 wraps to 0, the start of the text. Columns
  // count bytes.
  const size_t line_begin = done.rfind('\n') + 1;
  return std::unexpected(fmt::format("{} at line {} column {}", manifest.error().what,
                                     std::ranges::count(done, '\n') + 1, done.size() - line_begin));
}

}  // namespace korvel::model
