/*
 * Answers questions about characters and maps case on top of ICU. The inline tests of the header
 * read pages of class bits, and the first question about a page builds it here; the printable and
 * extender tests ask ICU directly. Trimming and lower-casing work on UTF-8 bytes, and lower-casing
 * calls ICU just for tokens with bytes beyond ASCII.
 */
#include "base/unicode.h"

#include <memory>

#include <unicode/ucasemap.h>
#include <unicode/uchar.h>

#include "base/assert.h"
#include "base/utf8.h"

namespace korvel::base {

namespace {

// The blank is itself a space separator; is_printable answers for ASCII before it consults this
// mask.
constexpr uint32_t UNPRINTABLE_CATEGORIES =
    U_GC_C_MASK | U_GC_ZL_MASK | U_GC_ZP_MASK | U_GC_ZS_MASK;

// The root locale's case mapping; immutable, shared by all threads.
const UCaseMap* root_case_map() {
  // The initializer of a local static runs once, even when several threads come here first at the
  // same time. The map is kept until the process ends.
  static const UCaseMap* const map = [] {
    UErrorCode status = U_ZERO_ERROR;
    const UCaseMap* opened = ucasemap_open("", 0, &status);
    KORVEL_ASSERT(U_SUCCESS(status), "the root locale has a case mapping");
    return opened;
  }();
  return map;
}

}  // namespace

// Static storage starts out as null, which stands for a page not built yet.
std::atomic<const detail::ClassPage*> detail::class_pages[CLASS_PAGES];

// Entry i describes the character page * 256 + i: page 3, entry 1 is U+0301. A page that gets
// stored is never freed, so readers may keep using the pointer without a lock.
const detail::ClassPage* detail::make_class_page(size_t page) {
  auto made = std::make_unique<ClassPage>();
  for (size_t i = 0; i < made->size(); ++i) {
    const auto c = static_cast<UChar32>(page * made->size() + i);
    uint8_t classes = 0;
    if (u_isUAlphabetic(c)) classes |= ALPHABETIC;
    if ((U_GET_GC_MASK(c) & U_GC_N_MASK) != 0) classes |= NUMBER;
    if (u_isUWhiteSpace(c)) classes |= WHITE_SPACE;
    (*made)[i] = classes;
  }
  // Threads may build the same page at once. The exchange stores one of them and hands the losers
  // the winner's pointer in `present`, while their own copy is freed on return. The release half
  // publishes the finished bytes to the acquiring load in classes_of.
  const ClassPage* present = nullptr;
  if (!class_pages[page].compare_exchange_strong(present, made.get(), std::memory_order_acq_rel))
    return present;  // another thread was faster
  return made.release();
}

bool is_printable(char32_t c) {
  if (c < 0x80) return c >= ' ' && c != 0x7F;
  return (U_GET_GC_MASK(static_cast<UChar32>(c)) & UNPRINTABLE_CATEGORIES) == 0;
}

bool is_grapheme_extender(char32_t c) {
  return c >= 0x80 && u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_GRAPHEME_EXTEND);
}

std::string_view trim_white_space(std::string_view text) {
  const char* begin = text.data();
  const char* end = begin + text.size();
  while (begin != end) {
    const char* next = begin;
    if (!is_white_space(next_code_point(next, end))) break;
    begin = next;
  }
  // Goes back over continuation bytes to where the last character may begin, then decodes forward.
  // The character must end exactly at `end`: in "a \xA0" the step back lands on the blank, and
  // without that check the stray byte would be cut off with it.
  while (begin != end) {
    const char* last = end - 1;
    while (last != begin && is_utf8_continuation(*last)) --last;
    const char* next = last;
    if (!is_white_space(next_code_point(next, end)) || next != end) break;
    end = last;
  }
  return {begin, static_cast<size_t>(end - begin)};
}

std::string to_ascii_lower_case(std::string_view name) {
  std::string lower(name);
  for (char& c : lower) c = to_ascii_lower_case(c);
  return lower;
}

std::string_view to_lower_case(std::string_view token, std::string& scratch) {
  // The bits of all bytes together: the result stays below 0x80 exactly when the token is pure
  // ASCII.
  uint8_t seen = 0;
  bool upper = false;
  for (const char c : token) {
    seen |= static_cast<uint8_t>(c);
    upper |= c >= 'A' && c <= 'Z';
  }
  if (seen < 0x80) {
    if (!upper) return token;
    // `token` must not lie in `scratch`, which is resized before the token is read. The view
    // returned holds until `scratch` next changes.
    scratch.resize(token.size());
    for (size_t i = 0; i < token.size(); ++i) scratch[i] = to_ascii_lower_case(token[i]);
    return scratch;
  }
  // A mapping can lengthen the text, at most threefold.
  scratch.resize(3 * token.size());
  UErrorCode status = U_ZERO_ERROR;
  // ICU counts in 32-bit signed integers, so three times the token's size has to fit: up to
  // 715'827'882 bytes.
  const int32_t length =
      ucasemap_utf8ToLower(root_case_map(), scratch.data(), static_cast<int32_t>(scratch.size()),
                           token.data(), static_cast<int32_t>(token.size()), &status);
  KORVEL_ASSERT(U_SUCCESS(status), "a token can be mapped to lower case");
  scratch.resize(static_cast<size_t>(length));
  // Text beyond ASCII that was lower case already yields the caller's own view, as the ASCII path
  // does.
  return scratch == token ? token : std::string_view(scratch);
}

}  // namespace korvel::base
