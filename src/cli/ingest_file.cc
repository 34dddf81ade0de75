/*
 * Turns lines of JSON into documents and hands them on in batches. read_batches takes a line
 * through the UTF-8 check, the blank test, parse_line and fill_document, calls the sink whenever
 * the batch is full, and once more at the end for what is left or for the flush. The first error,
 * from a line or from the sink, ends the reading.
 */
#include "cli/ingest_file.h"

#include <algorithm>
#include <string>
#include <string_view>

#include <nlohmann/json.hpp>

#include "base/result.h"
#include "base/unicode.h"
#include "base/utf8.h"

namespace korvel::cli::ingest {
namespace {

using Json = nlohmann::json;

// Writing a field's value out again is recursive.
constexpr int NESTING_MAX = 128;

// With 128 levels, 128 arrays inside one another pass and 129 do not; plain values use up no
// level.
bool nests_within(const Json& value, int levels) {
  if (!value.is_structured()) return true;
  return levels > 0 && std::all_of(value.begin(), value.end(), [&](const Json& inner) {
           return nests_within(inner, levels - 1);
         });
}

std::expected<Json, std::string> parse_line(std::string_view line) {
  // The parser would skip the first, and take the second for the end of the line.
  if (line.starts_with("\xEF\xBB\xBF")) return std::unexpected("a byte-order mark is not JSON");
  if (line.contains('\0')) return std::unexpected("a zero byte is not JSON");
  try {
    Json value = Json::parse(line);
    if (!nests_within(value, NESTING_MAX)) return std::unexpected("values are nested too deeply");
    return value;
  } catch (const Json::exception& error) {
    // It begins with the name of the exception, in brackets.
    const std::string_view text = error.what();
    // Without a blank, npos + 1 wraps to 0 and the whole text is kept.
    return std::unexpected(base::to_valid_utf8(text.substr(text.find(' ') + 1)));
  }
}

// nullptr unless `value` is an object with such a member of that type.
template <typename Type>
Type* member(Json& value, const char* name) {
  // On a value that is no object, find returns end(), so arrays and strings need no check of their
  // own.
  const auto found = value.find(name);
  return found == value.end() ? nullptr : found->get_ptr<Type*>();
}

void fill_document(Json value, v1::Document& document) {
  if (auto* id = member<Json::string_t>(value, "doc_id")) document.set_doc_id(std::move(*id));
  if (auto* text = member<Json::string_t>(value, "text")) document.set_text(std::move(*text));
  if (auto* fields = member<Json::object_t>(value, "fields")) {
    for (auto& [name, field] : *fields) {
      // Strings are stored bare and other values as their JSON text, so the number 3 and the
      // string "3" end up the same.
      auto* text = field.get_ptr<Json::string_t*>();
      (*document.mutable_fields())[name] = text != nullptr ? std::move(*text) : field.dump();
    }
  }
  if (const auto* components = member<Json::array_t>(value, "vector")) {
    for (const Json& component : *components)
      if (component.is_number()) document.add_vector(static_cast<float>(component.get<double>()));
  }
}

}  // namespace

std::expected<uint64_t, ErrorChain> read_batches(LineReader& lines, BatchSink sink,
                                                 uint64_t batch_size, bool flush) {
  Batch batch;
  uint64_t batch_number = 0;
  uint64_t line_count = 0;
  while (true) {
    KORVEL_TRY(line, lines.next());
    if (!line) break;
    if (!base::is_valid_utf8(*line))
      return std::unexpected(ErrorChain("the file is not valid UTF-8"));
    if (base::trim_white_space(*line).empty()) continue;

    ++line_count;
    KORVEL_TRY(value, with_context(parse_line(*line), "line {}", line_count));
    fill_document(std::move(value), *batch.Add());
    // A batch_size of 0 acts like 1, since the document was added before the comparison.
    if (static_cast<uint64_t>(batch.size()) >= batch_size) {
      KORVEL_TRY_VOID(sink(batch, false, batch_number++));
      // The sink may swap other documents in, as send_batch does with those of the message before;
      // left there, they would be sent again.
      batch.Clear();
    }
  }
  if (!batch.empty() || flush) KORVEL_TRY_VOID(sink(batch, flush, batch_number));
  return line_count;
}

}  // namespace korvel::cli::ingest
