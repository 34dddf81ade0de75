/*
 * Takes constructs off the front of rest_ one by one, so each call of next() resumes where the
 * last one stopped and returns at a tag. The names of open elements form a stack of views into the
 * document: an end tag must match the top, and lookups compare the top two. A failed step makes
 * next() return false without setting complete_, which is how callers tell damage from a proper
 * end.
 */
#include "objstore/xml_reader.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "base/utf8.h"

namespace korvel::objstore {
namespace {

constexpr std::string_view BLANKS = " \t\r\n";
constexpr std::string_view CDATA_MARK = "<![CDATA[";

// Without a colon, npos + 1 wraps to 0 and the whole name remains; "x:c" gives "c".
std::string_view local_name(std::string_view name) { return name.substr(name.find(':') + 1); }

bool is_blank(std::string_view text) { return text.find_first_not_of(BLANKS) == text.npos; }

}  // namespace

XmlReader::XmlReader(std::string_view document) : rest_(document) {
  constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
  if (rest_.starts_with(BYTE_ORDER_MARK)) rest_.remove_prefix(BYTE_ORDER_MARK.size());
}

bool XmlReader::is_at(std::string_view parent, std::string_view name) const {
  if (open_.empty() || local_name(open_.back()) != name) return false;
  return open_.size() == 1 ? parent.empty() : local_name(open_[open_.size() - 2]) == parent;
}

bool XmlReader::next() {
  if (complete_) return false;
  // The ended element stays on the stack until this call, since at_end_of() looks for it there.
  if (at_end_) {
    open_.pop_back();
    at_end_ = false;
  }
  text_.clear();
  // "<b/>" is one tag but two stops: its beginning was reported by the last call, its end is
  // reported now without consuming input.
  if (std::exchange(closes_itself_, false)) {
    at_end_ = true;
    return true;
  }
  while (!rest_.empty()) {
    bool sound;
    if (rest_.front() != '<') {
      sound = read_text();
    } else if (rest_.starts_with("<?")) {
      sound = skip_behind("?>");
    } else if (rest_.starts_with("<!--")) {
      sound = skip_behind("-->");
    } else if (rest_.starts_with(CDATA_MARK)) {
      // Must be tested before read_tag(), which rejects names with "!". The content is copied
      // literally, so "&amp;" in it stays five characters.
      const size_t end = rest_.find("]]>");
      if (end == rest_.npos || open_.empty()) return false;
      text_ += rest_.substr(CDATA_MARK.size(), end - CDATA_MARK.size());
      sound = skip_behind("]]>");
    } else {
      return read_tag();
    }
    if (!sound) return false;
  }
  complete_ = seen_root_ && open_.empty();
  return false;
}

bool XmlReader::skip_behind(std::string_view mark) {
  const size_t at = rest_.find(mark);
  if (at == rest_.npos) return false;
  rest_.remove_prefix(at + mark.size());
  return true;
}

bool XmlReader::read_text() {
  const size_t length = std::min(rest_.find_first_of("<&"), rest_.size());
  const std::string_view plain = rest_.substr(0, length);
  text_ += plain;
  rest_.remove_prefix(length);
  const bool at_reference = rest_.starts_with('&');
  // Outside the outermost element only literal blanks may stand.
  if (open_.empty()) return is_blank(plain) && !at_reference;
  return !at_reference || read_reference();
}

bool XmlReader::read_reference() {
  constexpr std::pair<std::string_view, char> NAMED[] = {
      {"&amp;", '&'}, {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}};
  for (const auto& [reference, meaning] : NAMED) {
    if (!rest_.starts_with(reference)) continue;
    text_ += meaning;
    rest_.remove_prefix(reference.size());
    return true;
  }
  const bool hexadecimal = rest_.starts_with("&#x");
  if (!hexadecimal && !rest_.starts_with("&#")) return false;
  const char* const end = rest_.data() + rest_.size();
  uint32_t code_point = 0;
  const auto [behind, error] =
      std::from_chars(rest_.data() + (hexadecimal ? 3 : 2), end, code_point, hexadecimal ? 16 : 10);
  // No digits, as in "&#x;", and numbers beyond 32 bits are errors of from_chars. The test against
  // end has to precede the look at *behind.
  if (error != std::errc() || behind == end || *behind != ';') return false;
  base::append_utf8(text_, code_point);
  rest_.remove_prefix(static_cast<size_t>(behind + 1 - rest_.data()));
  return true;
}

bool XmlReader::read_tag() {
  // Attributes are skipped; a ">" in their values doesn't occur in what this reads.
  const size_t end = rest_.find('>');
  if (end == rest_.npos) return false;
  std::string_view tag = rest_.substr(1, end - 1);
  rest_.remove_prefix(end + 1);

  if (tag.starts_with('/')) {
    tag.remove_prefix(1);
    const std::string_view name = tag.substr(0, tag.find_first_of(BLANKS));
    // Compares full names, prefix included, unlike is_at().
    at_end_ = !open_.empty() && open_.back() == name;
    return at_end_;
  }
  // Drops text in front of a child: in "<a>x<b/>y</a>", the text at the end of a is "y".
  text_.clear();
  closes_itself_ = tag.ends_with('/');
  if (closes_itself_) tag.remove_suffix(1);
  const std::string_view name = tag.substr(0, tag.find_first_of(BLANKS));
  // Document types ("<!DOCTYPE") could define references of their own; no service sends one.
  if (name.empty() || name.front() == '!' || open_.size() == DEPTH_MAX) return false;
  if (open_.empty() && std::exchange(seen_root_, true)) return false;
  open_.push_back(name);
  return true;
}

}  // namespace korvel::objstore
