// Reads the XML answers of an S3 service: small documents whose data stands in the innermost
// elements. Walks a document tag by tag without building a tree.
//
//   for (XmlReader xml(body); xml.next();)
//     if (xml.at_end_of("Contents", "Key")) keys.push_back(xml.text());
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace korvel::objstore {

class XmlReader {
 public:
  // `document` must outlive the reader.
  explicit XmlReader(std::string_view document);

  // Moves to the next beginning or end of an element; an empty element has both. False at the end
  // of the document, and where it is damaged.
  bool next();

  // Whether the document was read to its end and was whole.
  bool is_complete() const { return complete_; }

  // Whether the reader is at the beginning or end of this element directly within `parent`.
  // Namespace prefixes don't count. The outermost element's parent is "".
  bool at_start_of(std::string_view parent, std::string_view name) const {
    return !at_end_ && is_at(parent, name);
  }
  bool at_end_of(std::string_view parent, std::string_view name) const {
    return at_end_ && is_at(parent, name);
  }

  // At the end of an element: its text since the last tag, with references resolved.
  const std::string& text() const { return text_; }

 private:
  static constexpr size_t DEPTH_MAX = 32;

  bool is_at(std::string_view parent, std::string_view name) const;
  // Each consumes its construct from rest_, or returns false when it is damaged.
  bool read_text();
  bool read_reference();
  bool read_tag();
  bool skip_behind(std::string_view mark);

  std::string_view rest_;
  std::vector<std::string_view> open_;  // the elements around the reader, outermost first
  std::string text_;
  bool at_end_ = false;         // at an end tag; its element is still the last of open_
  bool closes_itself_ = false;  // at the beginning of <name/>
  bool seen_root_ = false;
  bool complete_ = false;
};

}  // namespace korvel::objstore
