// The structure of documents: the whole document, the sections its headings open, and its
// sentences. Queries scope operators to them, scoring credits them, and segments store them.
//
// Threads: an index grows on one thread while its segment is built; afterwards any number may read
// it.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "algebra/posting_list.h"
#include "algebra/window_stream.h"
#include "index/analyzer.h"

namespace korvel::index {

// The codes are stored. Only queries name patterns.
enum class StructureKind : uint16_t { Section = 1, Sentence = 2, Pattern = 3 };

// Token positions, both ends inclusive.
struct PositionRange {
  uint32_t first = 0;
  uint32_t last = 0;

  bool contains(uint32_t position) const { return first <= position && position <= last; }

  // Number of positions; 0 when the range is reversed or its length does not fit in 32 bits.
  uint32_t length() const { return last < first ? 0 : last - first + 1; }

  friend bool operator==(const PositionRange&, const PositionRange&) = default;
};

// One structure instance of a document. Spans of other kinds than StructureKind names may come from
// stored segments, hence the plain number.
struct StructureSpan {
  std::string label;                     // a heading's title; else empty
  std::optional<uint32_t> parent;        // index of the enclosing section in the document's list
  std::optional<PositionRange> heading;  // tokens of the heading line
  std::optional<PositionRange> body;     // tokens the instance covers
  uint16_t kind = 0;
  uint8_t level = 0;  // 1 to 6 for a section made from a heading

  bool is(StructureKind other) const { return kind == static_cast<uint16_t>(other); }

  friend bool operator==(const StructureSpan&, const StructureSpan&) = default;
};

// The spans of one document as they are kept. A text can have as many sentences as words, so those
// that end the list, and have nothing but a body and a parent, are kept as just that.
class StructureList {
 public:
  StructureList() = default;
  StructureList(std::vector<StructureSpan> spans);  // NOLINT: converts on purpose

  size_t size() const { return sections_.size() + sentences_.size(); }
  // The list up to its last sentences, or all of it.
  const std::vector<StructureSpan>& sections() const { return sections_; }
  std::vector<StructureSpan> spans() const;

  void append_sentence(const PositionRange& body, uint32_t parent) {
    sentences_.push_back({body, parent});
  }

 private:
  friend class StructureIndex;

  struct Sentence {
    PositionRange body;
    uint32_t parent;
  };

  std::vector<StructureSpan> sections_;
  std::vector<Sentence> sentences_;
};

namespace structure {

// The spans of one document: the whole document first, then a section a heading in heading order,
// then the sentences in text order. `tokens` are those of `text`.
StructureList build(std::string_view text, const TokenList& tokens);

// Where the instances of a kind begin, at their heading or else their body: ascending, each
// position once. Replaces what is in `out`.
void starts_of(std::span<const StructureSpan> spans, uint16_t kind, std::vector<uint32_t>& out);

// Titles from the outermost section down to the given span; what has no title is left out. They lie
// in the spans.
std::vector<std::string_view> heading_path(std::span<const StructureSpan> spans,
                                           uint32_t span_index);

}  // namespace structure

struct SectionStats {
  uint64_t length_sum = 0;
  uint64_t count = 0;

  friend bool operator==(const SectionStats&, const SectionStats&) = default;
};

// The instances of all documents of a segment, one list a document.
class StructureIndex {
 public:
  // Documents are pushed in docno order, each once.
  void push_document(StructureList spans);

  size_t doc_count() const { return documents_.size(); }

  // Both are empty for a docno past the end. A list of all spans is made anew each time; its length
  // is had for nothing, and so is the list without the sentences at its end.
  std::vector<StructureSpan> spans_of(uint32_t docno) const {
    return docno < documents_.size() ? documents_[docno].spans() : std::vector<StructureSpan>();
  }
  std::span<const StructureSpan> sections_of(uint32_t docno) const {
    return docno < documents_.size() ? documents_[docno].sections()
                                     : std::span<const StructureSpan>();
  }
  size_t span_count(uint32_t docno) const { return documents_[docno].size(); }

  // Length of the document's shortest section, 0 when it has none.
  uint32_t min_span_len(uint32_t docno) const;

  // Over the sections of the first `doc_count` documents; the whole-document span counts as one.
  SectionStats section_stats(uint64_t doc_count) const;

  // One window at the start of each instance of `kind`. The index must outlive the stream and stay
  // as it is.
  std::unique_ptr<algebra::WindowStream> starts(uint16_t kind) const;

 private:
  std::vector<StructureList> documents_;
  // The starts by kind once more: queries skip through them.
  std::map<uint16_t, algebra::PostingListBuilder> starts_;
};

// The same over one document's spans, for segments that read them from storage.
uint32_t min_span_len(std::span<const StructureSpan> spans);

}  // namespace korvel::index
