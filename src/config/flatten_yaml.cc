#include "config/flatten_yaml.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <sstream>
#include <unordered_map>

#include <fmt/format.h>
#include <yaml-cpp/eventhandler.h>
#include <yaml-cpp/exceptions.h>
#include <yaml-cpp/mark.h>
#include <yaml-cpp/parser.h>

#include "base/number_text.h"
#include "base/result.h"
#include "base/text.h"

namespace korvel::config {
namespace {

// Aliases can make a short text stand for an endless one; real files visit a few hundred values.
constexpr size_t MAX_VISITED_VALUES = 100'000;
constexpr size_t MAX_DEPTH = 100;

struct Node {
  enum class Kind : uint8_t { Null, Scalar, Text, Sequence, Mapping, Tagged };

  Kind kind = Kind::Null;
  bool open = false;           // its end has not been read yet
  bool block_mapping = false;  // written over several lines, without braces
  std::string text = {};       // Scalar: the plain text, still to be typed; Text: as it stands
  std::vector<size_t> children = {};  // Mapping: key, value, key, value; Sequence: unused
};

[[noreturn]] void fail(const YAML::Mark& mark, const std::string& message) {
  throw YAML::ParserException(mark, message);
}

// Collects the parser's events into nodes; an alias is the index of the node it names.
class NodeBuilder final : public YAML::EventHandler {
 public:
  const Node& node(size_t index) const { return nodes_[index]; }
  std::optional<size_t> root() const { return root_; }

  void OnDocumentStart(const YAML::Mark& mark) override {
    if (documents_++ > 0) fail(mark, "more than one document");
  }
  void OnDocumentEnd() override {}

  void OnNull(const YAML::Mark& mark, YAML::anchor_t anchor) override {
    // The parser lets the last line of a section be a key without its colon, and reports the
    // missing value where the key stands. Such a line would set nothing, and silently.
    if (!open_.empty() && nodes_[open_.back()].block_mapping &&
        nodes_[open_.back()].children.size() % 2 == 1 && mark.pos == last_scalar_position_)
      fail(mark, "no ': ' after the key");
    last_scalar_position_ = mark.pos;
    add({}, anchor);
  }

  void OnAlias(const YAML::Mark& mark, YAML::anchor_t anchor) override {
    const size_t index = anchors_.at(anchor);
    if (nodes_[index].open) fail(mark, "an alias within the value it names");
    attach(index);
  }

  void OnScalar(const YAML::Mark& mark, const std::string& tag, YAML::anchor_t anchor,
                const std::string& value) override {
    last_scalar_position_ = mark.pos;
    add({.kind = scalar_kind(mark, tag, value), .text = value}, anchor);
  }

  void OnSequenceStart(const YAML::Mark&, const std::string& tag, YAML::anchor_t anchor,
                       YAML::EmitterStyle::value) override {
    open(is_core_tag(tag) ? Node::Kind::Sequence : Node::Kind::Tagged, anchor);
  }
  void OnSequenceEnd() override { close(); }

  void OnMapStart(const YAML::Mark&, const std::string& tag, YAML::anchor_t anchor,
                  YAML::EmitterStyle::value style) override {
    open(is_core_tag(tag) ? Node::Kind::Mapping : Node::Kind::Tagged, anchor);
    nodes_.back().block_mapping = style == YAML::EmitterStyle::Block;
  }
  void OnMapEnd() override { close(); }

 private:
  static constexpr std::string_view CORE_TAG = "tag:yaml.org,2002:";

  // "?" and "!" stand for no tag, on plain and on quoted values.
  static bool is_core_tag(std::string_view tag) {
    return tag.empty() || tag == "?" || tag == "!" || tag.starts_with(CORE_TAG);
  }

  static Node::Kind scalar_kind(const YAML::Mark& mark, std::string_view tag,
                                const std::string& value);

  size_t add(Node node, YAML::anchor_t anchor) {
    const size_t index = nodes_.size();
    nodes_.push_back(std::move(node));
    if (anchor != YAML::NullAnchor) anchors_[anchor] = index;
    attach(index);
    return index;
  }

  void attach(size_t index) {
    if (open_.empty()) {
      root_ = index;
    } else {
      nodes_[open_.back()].children.push_back(index);
    }
  }

  void open(Node::Kind kind, YAML::anchor_t anchor) {
    open_.push_back(add({.kind = kind, .open = true}, anchor));
  }

  void close() {
    nodes_[open_.back()].open = false;
    open_.pop_back();
  }

  std::vector<Node> nodes_;
  std::vector<size_t> open_;  // the collections around the next event
  std::unordered_map<YAML::anchor_t, size_t> anchors_;
  std::optional<size_t> root_;
  int last_scalar_position_ = -1;
  int documents_ = 0;
};

// The digits of an integer of the core schema: decimal of any length, or 0x, 0o and 0b forms.
std::optional<std::string> integer_text(std::string_view text) {
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);

  std::string digits;
  int base = 10;
  if (text.starts_with("0x")) base = 16;
  if (text.starts_with("0o")) base = 8;
  if (text.starts_with("0b")) base = 2;
  if (base == 10) {
    if (text.empty() || !std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; }))
      return std::nullopt;
    const size_t first = std::min(text.find_first_not_of('0'), text.size() - 1);
    digits = text.substr(first);
  } else {
    text.remove_prefix(2);
    uint64_t value;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    digits = fmt::format("{}", value);
  }
  return negative && digits != "0" ? "-" + digits : digits;
}

std::optional<std::string> float_text(std::string_view text) {
  const bool negative = text.starts_with('-');
  const std::string_view unsigned_text = negative || text.starts_with('+') ? text.substr(1) : text;
  if (unsigned_text == ".inf" || unsigned_text == ".Inf" || unsigned_text == ".INF")
    return negative ? "-.inf" : ".inf";
  if (text == ".nan" || text == ".NaN" || text == ".NAN") return ".nan";
  // The words of our own number syntax, inf and nan, are plain text in YAML.
  if (unsigned_text.find_first_of("0123456789") == std::string_view::npos) return std::nullopt;
  const auto number = base::parse_f64(text);
  if (!number || std::isinf(*number)) return std::nullopt;
  return base::debug_number(*number);
}

std::optional<std::string> bool_text(std::string_view text) {
  if (text == "true" || text == "True" || text == "TRUE") return "true";
  if (text == "false" || text == "False" || text == "FALSE") return "false";
  return std::nullopt;
}

bool is_null_text(std::string_view text) {
  return text.empty() || text == "~" || text == "null" || text == "Null" || text == "NULL";
}

// A plain scalar typed by the core schema, as text in that type's one form.
std::string plain_text(const std::string& text) {
  if (auto flag = bool_text(text)) return *std::move(flag);
  if (auto integer = integer_text(text)) return *std::move(integer);
  if (auto number = float_text(text)) return *std::move(number);
  return text;
}

Node::Kind NodeBuilder::scalar_kind(const YAML::Mark& mark, std::string_view tag,
                                    const std::string& value) {
  if (tag == "?" || tag.empty()) return Node::Kind::Scalar;
  if (tag == "!") return Node::Kind::Text;
  if (!tag.starts_with(CORE_TAG)) return Node::Kind::Tagged;
  const std::string_view type = tag.substr(CORE_TAG.size());
  if (type == "null" && is_null_text(value)) return Node::Kind::Null;
  if ((type == "bool" && bool_text(value)) || (type == "int" && integer_text(value)) ||
      (type == "float" && (float_text(value) || integer_text(value))))
    return Node::Kind::Scalar;
  if (type == "null" || type == "bool" || type == "int" || type == "float")
    fail(mark, fmt::format("{} is not of the type {}", base::quoted(value), type));
  return Node::Kind::Text;
}

void parse(const std::string& text, NodeBuilder& document) {
  std::istringstream stream(text);
  YAML::Parser parser(stream);
  while (parser.HandleNextDocument(document)) {
  }
}

class Flattener {
 public:
  explicit Flattener(const NodeBuilder& document) : document_(document) {}

  std::expected<void, std::string> visit(size_t index, const std::string& prefix,
                                         size_t depth = 0) {
    if (depth > MAX_DEPTH)
      return std::unexpected(fmt::format("more than {} nested sections", MAX_DEPTH));
    if (++visited_ > MAX_VISITED_VALUES)
      return std::unexpected(fmt::format("more than {} values", MAX_VISITED_VALUES));
    const Node& node = document_.node(index);
    if (node.kind == Node::Kind::Null) return {};
    if (node.kind != Node::Kind::Mapping) {
      entries.emplace_back(prefix, scalar_text(node));
      return {};
    }
    for (size_t at = 0; at + 1 < node.children.size(); at += 2) {
      const std::string key = scalar_text(document_.node(node.children[at]));
      KORVEL_TRY_VOID(visit(node.children[at + 1],
                            prefix.empty() ? key : fmt::format("{}.{}", prefix, key), depth + 1));
    }
    return {};
  }

  std::vector<std::pair<std::string, std::string>> entries;

 private:
  static std::string scalar_text(const Node& node) {
    if (node.kind == Node::Kind::Scalar) return plain_text(node.text);
    return node.kind == Node::Kind::Text ? node.text : "";
  }

  const NodeBuilder& document_;
  size_t visited_ = 0;
};

}  // namespace

std::expected<std::vector<std::pair<std::string, std::string>>, std::string> flatten_yaml(
    std::string_view text) {
  // YAML forbids control characters, and the parser takes one of them for the end of the text.
  const auto control = std::ranges::find_if(text, [](char c) {
    return (static_cast<uint8_t>(c) < 0x20 && c != '\t' && c != '\n' && c != '\r') || c == 0x7F;
  });
  if (control != text.end())
    return std::unexpected(fmt::format("control character at byte {}", control - text.begin()));

  NodeBuilder document;
  try {
    parse(std::string(text), document);
    // The parser lets the end of a text close a quotation, which has then swallowed every setting
    // behind it, unless the last line holds something. A comment changes nothing else.
    NodeBuilder unused;
    parse(std::string(text) + "\n#", unused);
  } catch (const YAML::Exception& error) {
    if (error.mark.is_null()) return std::unexpected(error.msg);
    return std::unexpected(fmt::format("{} at line {} column {}", error.msg, error.mark.line + 1,
                                       error.mark.column + 1));
  }
  Flattener flattener(document);
  if (document.root()) KORVEL_TRY_VOID(flattener.visit(*document.root(), ""));
  return std::move(flattener.entries);
}

}  // namespace korvel::config
