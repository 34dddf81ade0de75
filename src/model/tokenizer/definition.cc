/*
 * Parses the tokenizer's JSON and hands out its options by kind, while the file object records the
 * first fault and the keys asked for in each JSON object. The typed readers look options up
 * through find(), which marks the key, and report a bad value through refuse(), then return a
 * harmless value so that the caller can read on. Nested objects become new Definitions that share
 * the same file and its records. finish() has to come after all reading, for a key not yet asked
 * for by then counts as unknown.
 */
#include "model/tokenizer/definition.h"

#include <algorithm>
#include <limits>

#include <fmt/core.h>
#include <nlohmann/json.hpp>

#include "base/text.h"

namespace korvel::model {
namespace {

using Json = nlohmann::json;

// Sequences may hold sequences, and are read and run by recursion.
constexpr int DEPTH_MAX = 16;

// Stands in for an object that is missing or refused. It is static, so it outlives the Definitions
// over it, and without keys it gives finish() nothing to report.
const Json& empty_object() {
  static const Json empty = Json::object();
  return empty;
}

// The largest 32-bit value is kept out too: 4294967294 passes, 4294967295 does not.
bool is_count(const Json& value) {
  return value.is_number_unsigned() && value.get<uint64_t>() < std::numeric_limits<uint32_t>::max();
}

// The view points into the value's own string. Callers check is_string() first, since get_ref
// throws for another type.
std::string_view text_of(const Json& value) { return value.get_ref<const std::string&>(); }

bool is_pair_from_text(const Json& value) {
  return value.is_array() && value.size() == 2 && value[0].is_string();
}

}  // namespace

// A parse error ends up in fault_ instead of leaving the constructor. Nothing is assigned then, so
// *json_ stays null and root() falls back to the empty object.
DefinitionFile::DefinitionFile(std::string_view bytes) : json_(std::make_unique<Json>()) {
  try {
    *json_ = Json::parse(bytes);
    if (!json_->is_object()) fault_ = "the file holds no JSON object";
  } catch (const Json::exception& error) {
    fault_ = error.what();
  }
}

// Defined here because the unique_ptr needs the complete Json type to delete it, and the header
// only declares that type.
DefinitionFile::~DefinitionFile() = default;

Definition DefinitionFile::root() {
  return Definition(*this, json_->is_object() ? *json_ : empty_object(), "tokenizer.json", 0);
}

Status DefinitionFile::finish() const {
  if (fault_) return fail<ModelError::Tokenizer>(*fault_);
  // Holds the objects that were wrapped in a Definition. One that was never reached is reported
  // through its key in the object around it. The map goes by address, so which of several unknown
  // options is named is not fixed.
  for (const auto& [object, visit] : visits_) {
    for (const auto& [key, value] : object->get_ref<const Json::object_t&>()) {
      if (std::ranges::find(visit.keys_asked, key) != visit.keys_asked.end()) continue;
      return fail<ModelError::Tokenizer>(
          fmt::format("{}: unknown option {}", visit.path, base::quoted(key)));
    }
  }
  return {};
}

Definition::Definition(DefinitionFile& file, const Json& object, std::string path, int depth)
    : file_(&file), object_(&object), path_(std::move(path)), depth_(depth) {
  // Makes the entry even if no option is read afterwards, so that finish() checks this object too.
  file.visits_[object_].path = path_;
}

const Json* Definition::find(std::string_view key) const {
  const auto found = object_->find(key);
  if (found == object_->end()) return nullptr;
  // Keeps the key stored in the JSON, not the caller's, which may be gone by the time of finish().
  // This comes before the test for null, so an option set to null counts as asked for.
  file_->visits_[object_].keys_asked.push_back(found.key());
  return found->is_null() ? nullptr : &*found;
}

const Json* Definition::find_kind(std::string_view key, IsKind is_kind, std::string_view kind,
                                  bool required) const {
  const Json* value = find(key);
  if (value != nullptr && (value->*is_kind)()) return value;
  // A value of the wrong kind is refused even where there is a fallback; an absent one only if it
  // is required.
  if (value != nullptr || required) refuse(fmt::format("{} must be {}", base::quoted(key), kind));
  return nullptr;
}

bool Definition::has_text(std::string_view key) const {
  const Json* value = find(key);
  return value != nullptr && value->is_string();
}

bool Definition::flag(std::string_view key, std::optional<bool> fallback) const {
  const Json* value = find_kind(key, &Json::is_boolean, "true or false", !fallback);
  return value != nullptr ? value->get<bool>() : fallback.value_or(false);
}

// Negative numbers and those written with a fraction are refused, while 5000000000 is cut to
// 4294967295.
uint32_t Definition::count(std::string_view key, std::optional<uint32_t> fallback) const {
  const Json* value = find_kind(key, &Json::is_number_unsigned, "a whole number", !fallback);
  if (value == nullptr) return fallback.value_or(0);
  // Files say "no limit" by a huge number.
  return std::min<uint64_t>(value->get<uint64_t>(), std::numeric_limits<uint32_t>::max());
}

double Definition::number(std::string_view key, std::optional<double> fallback) const {
  const Json* value = find_kind(key, &Json::is_number, "a number", !fallback);
  return value != nullptr ? value->get<double>() : fallback.value_or(0);
}

std::string_view Definition::text(std::string_view key,
                                  std::optional<std::string_view> fallback) const {
  const Json* value = find_kind(key, &Json::is_string, "a string", !fallback);
  return value != nullptr ? text_of(*value) : fallback.value_or("");
}

size_t Definition::place_among(std::string_view key,
                               std::initializer_list<std::string_view> names) const {
  const std::string_view name = text(key);
  const auto found = std::ranges::find(names, name);
  if (found != names.end()) return found - names.begin();
  // If the option is absent, text() has already refused it and this second reason is dropped. The
  // 0 stands for the first enumerator.
  refuse(fmt::format("unknown {} {}", key, base::quoted(name)));
  return 0;
}

// Whatever is wrong with the value, the result can be read like any other. At the depth limit the
// empty object also ends the recursion of readers, as it has no children.
Definition Definition::nested(const Json* value, std::string_view key) const {
  if (value == nullptr || !value->is_object()) {
    refuse(fmt::format("{} must be an object", base::quoted(key)));
    value = &empty_object();
  } else if (depth_ == DEPTH_MAX) {
    refuse(fmt::format("nested more than {} deep", DEPTH_MAX));
    value = &empty_object();
  }
  // The root's own name is left out of the paths below it, which gives "normalizer.normalizers[2]"
  // rather than one that starts with the file name.
  return Definition(*file_, *value,
                    depth_ == 0 ? std::string(key) : fmt::format("{}.{}", path_, key), depth_ + 1);
}

Definition Definition::child(std::string_view key) const { return nested(find(key), key); }

std::vector<Definition> Definition::children(std::string_view key) const {
  std::vector<Definition> children;
  if (const Json* list = find_kind(key, &Json::is_array, "a list", true)) {
    // Each item adds one child, a refused one too, so children.size() is the item's index.
    for (const Json& item : *list)
      children.push_back(nested(&item, fmt::format("{}[{}]", key, children.size())));
  }
  return children;
}

std::vector<Token> Definition::tokens(std::string_view key) const {
  std::vector<Token> tokens;
  if (const Json* object = find_kind(key, &Json::is_object, "an object", true)) {
    // The views point at the keys of the JSON object, so the tokens come in the order of their
    // texts, not of their ids.
    for (const auto& [text, id] : object->get_ref<const Json::object_t&>()) {
      if (is_count(id)) {
        tokens.push_back({text, id.get<TokenId>()});
      } else {
        refuse(fmt::format("token {} has no valid id", base::quoted(text)));
      }
    }
  }
  return tokens;
}

std::vector<std::pair<std::string_view, double>> Definition::scored_tokens(
    std::string_view key) const {
  std::vector<std::pair<std::string_view, double>> tokens;
  if (const Json* list = find_kind(key, &Json::is_array, "a list", true)) {
    for (const Json& item : *list) {
      if (is_pair_from_text(item) && item[1].is_number()) {
        tokens.emplace_back(text_of(item[0]), item[1].get<double>());
      } else {
        // Refused items are not added, so the size is the index of the first bad item; later
        // reasons are not kept anyway.
        refuse(fmt::format("{}[{}] is not a token with its score", key, tokens.size()));
      }
    }
  }
  return tokens;
}

std::vector<std::pair<std::string_view, std::string_view>> Definition::token_pairs(
    std::string_view key) const {
  std::vector<std::pair<std::string_view, std::string_view>> pairs;
  if (const Json* list = find_kind(key, &Json::is_array, "a list", true)) {
    for (const Json& item : *list) {
      // An item that is no string gives an empty line, which fails both tests on `line` and leaves
      // only the array form.
      const std::string_view line = item.is_string() ? text_of(item) : "";
      if (line.starts_with("#version")) continue;
      if (is_pair_from_text(item) && item[1].is_string()) {
        pairs.emplace_back(text_of(item[0]), text_of(item[1]));
      } else if (std::ranges::count(line, ' ') == 1) {
        const size_t blank = line.find(' ');
        pairs.emplace_back(line.substr(0, blank), line.substr(blank + 1));
      } else {
        refuse(fmt::format("{}[{}] is not a pair of tokens", key, pairs.size()));
      }
    }
  }
  return pairs;
}

void Definition::ignore(std::initializer_list<std::string_view> keys) const {
  // Called for its side effect alone: the key is marked as asked for.
  for (const std::string_view key : keys) find(key);
}

// Later reasons may merely follow from the harmless value returned after the first, so they are
// dropped.
void Definition::refuse(std::string_view reason) const {
  if (!file_->fault_) file_->fault_ = fmt::format("{}: {}", path_, reason);
}

void Definition::refuse_type() const { refuse("unknown type " + base::quoted(text("type"))); }

}  // namespace korvel::model
