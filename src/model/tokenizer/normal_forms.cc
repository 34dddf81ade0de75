/*
 * Brings texts into Unicode's normal forms and lower case, with ICU supplying the character data.
 * decompose() looks up each character's parts and passes them to a writer that sorts runs of
 * combining marks, and compose() builds on its result. ASCII texts are left as they are by both.
 */
#include "model/tokenizer/normal_forms.h"

#include <algorithm>
#include <vector>

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include "base/assert.h"
#include "base/unicode.h"
#include "model/tokenizer/characters.h"

namespace korvel::model {
namespace {

// The data of these forms is part of the library itself: only a lack of memory could fail.
const icu::Normalizer2& form(const icu::Normalizer2* (*instance)(UErrorCode&)) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* normalizer = instance(status);
  KORVEL_ASSERT(U_SUCCESS(status), "the Unicode library lacks a normal form");
  return *normalizer;
}

// Writes characters, each run of combining marks in the order of their classes. The library would
// order them by insertion.
class OrderedWriter {
 public:
  void add(char32_t c) {
    // Marks wait here until a character of class 0 or finish() ends their run. No ASCII character
    // is a mark, which saves the lookup.
    if (c >= 0x80 && u_getCombiningClass(c) != 0) return marks_.push_back(c);
    flush_marks();
    base::append_utf8(text_, c);
  }

  std::string finish() {
    flush_marks();
    return std::move(text_);
  }

 private:
  void flush_marks() {
    // Marks of equal class must keep their order, hence the stable sort: classes 230, 220, 230
    // become 220, 230, 230.
    if (marks_.size() > 1) std::ranges::stable_sort(marks_, {}, u_getCombiningClass);
    for (const char32_t mark : marks_) base::append_utf8(text_, mark);
    marks_.clear();
  }

  std::string text_;
  std::vector<char32_t> marks_;
};

}  // namespace

void decompose(std::string& text, Equivalence equivalence) {
  if (is_ascii(text)) return;
  const icu::Normalizer2& tables =
      form(equivalence == Equivalence::Canonical ? icu::Normalizer2::getNFDInstance
                                                 : icu::Normalizer2::getNFKDInstance);
  OrderedWriter writer;
  icu::UnicodeString parts;
  for_each_character(text, [&](char32_t c, std::string_view) {
    if (c < 0x80 || !tables.getDecomposition(c, parts)) return writer.add(c);
    // The parts are UTF-16, so a step may cover two units.
    for (int32_t at = 0; at < parts.length(); at = parts.moveIndex32(at, 1))
      writer.add(parts.char32At(at));
  });
  text = writer.finish();
}

void compose(std::string& text, Equivalence equivalence) {
  if (is_ascii(text)) return;
  // Leaves the marks in order before the library sees them. Compatibility characters are replaced
  // here as well, so NFC is enough below for both forms.
  decompose(text, equivalence);
  std::string composed;
  icu::StringByteSink sink(&composed);
  UErrorCode status = U_ZERO_ERROR;
  form(icu::Normalizer2::getNFCInstance).normalizeUTF8(0, text, sink, nullptr, status);
  if (U_FAILURE(status)) throw std::bad_alloc();
  text = std::move(composed);
}

void lower_each_character(std::string& text) {
  std::string lower;
  lower.reserve(text.size());
  std::string scratch;
  for_each_character(text, [&](char32_t c, std::string_view bytes) {
    if (c < 0x80) {
      lower += base::to_ascii_lower_case(bytes[0]);
    } else {
      lower += base::to_lower_case(bytes, scratch);
    }
  });
  text = std::move(lower);
}

}  // namespace korvel::model
