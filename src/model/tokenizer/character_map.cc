/*
 * Decodes a compiled map into trie units and replacement texts, and applies it grapheme by
 * grapheme. A short grapheme is looked up whole first; failing that, each of its characters is
 * looked up alone, and one without an entry stays as it is. After decoding nothing in the map
 * changes, and each call works on its own clone of the iterator.
 */
#include "model/tokenizer/character_map.h"

#include <openssl/evp.h>
#include <unicode/utext.h>

#include "base/bytes.h"
#include "model/tokenizer/characters.h"

namespace korvel::model {
namespace {

// Longer graphemes are mapped character by character.
constexpr size_t WHOLE_GRAPHEME_BYTES_MAX = 5;

// The fields of a unit of the trie.
constexpr uint32_t IS_VALUE = 1u << 31;
// Keeps the top bit, so that a unit that holds a value never equals a byte.
uint32_t label_of(uint32_t unit) { return unit & (IS_VALUE | 0xFF); }
bool ends_entry(uint32_t unit) { return (unit >> 8 & 1) != 0; }
// Bit 9 scales the offset by 256: 0xC00 gives 3, and 0xE00 gives 768.
uint32_t offset_of(uint32_t unit) { return unit >> 10 << ((unit >> 9 & 1) * 8); }

std::optional<std::string> from_base64(std::string_view text) {
  if (text.size() % 4 != 0 || text.size() > INT32_MAX) return std::nullopt;
  std::string bytes(text.size() / 4 * 3, '\0');
  const int length =
      EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
                      reinterpret_cast<const unsigned char*>(text.data()), text.size());
  if (length < 0 || static_cast<size_t>(length) != bytes.size()) return std::nullopt;
  // The decoder counts padding as zero bytes: "QQ==" comes out as 3 bytes, and each of the two
  // tests takes one off, which leaves 1.
  bytes.resize(bytes.size() - text.ends_with("=") - text.ends_with("=="));
  return bytes;
}

}  // namespace

std::optional<CharacterMap> CharacterMap::decode(std::string_view base64) {
  const auto bytes = from_base64(base64);
  if (!bytes) return std::nullopt;
  base::ByteReader reader(*bytes);
  uint32_t trie_bytes;
  std::string_view trie;
  // An empty trie is refused because every look-up begins by reading unit 0.
  if (!reader.read_le32(trie_bytes) || trie_bytes == 0 || trie_bytes % 4 != 0 ||
      !reader.read_bytes(trie_bytes, trie) || !base::is_valid_utf8(reader.rest())) {
    return std::nullopt;
  }
  CharacterMap map;
  for (size_t at = 0; at < trie.size(); at += 4) map.units_.push_back(base::load_le32(&trie[at]));
  map.replacements_ = reader.rest();
  UErrorCode status = U_ZERO_ERROR;
  // The root locale keeps the boundaries independent of the machine's settings.
  map.graphemes_.reset(icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status));
  if (U_FAILURE(status)) return std::nullopt;
  return map;
}

// From each unit, its offset XOR the next byte gives the place of the child, which must carry that
// byte as its label. Where an entry ends, the unit at the bare offset holds the start of its
// replacement. Places come from the data, so they are checked against the size before use.
std::optional<std::string_view> CharacterMap::replacement(std::string_view bytes) const {
  size_t place = offset_of(units_[0]);
  for (const uint8_t byte : bytes) {
    place ^= byte;
    if (byte == 0 || place >= units_.size() || label_of(units_[place]) != byte) break;
    const uint32_t unit = units_[place];
    place ^= offset_of(unit);
    if (!ends_entry(unit)) continue;
    if (place >= units_.size()) break;
    const size_t begin = units_[place] & ~IS_VALUE;
    if (begin >= replacements_.size() || base::is_utf8_continuation(replacements_[begin])) break;
    // Runs to the next zero byte; for a last replacement without one, the string's own terminator
    // serves.
    return replacements_.c_str() + begin;
  }
  return std::nullopt;
}

void CharacterMap::append_mapped(std::string& out, std::string_view grapheme) const {
  if (grapheme.size() <= WHOLE_GRAPHEME_BYTES_MAX) {
    // A match on the beginning is enough: an entry for "e" alone replaces "e" together with a
    // combining accent.
    if (const auto whole = replacement(grapheme)) {
      out += *whole;
      return;
    }
  }
  for_each_character(grapheme, [&](char32_t, std::string_view bytes) {
    out += replacement(bytes).value_or(bytes);
  });
}

std::string CharacterMap::apply(std::string_view text) const {
  std::string out;
  out.reserve(text.size());
  UErrorCode status = U_ZERO_ERROR;
  // The view refers to `text` without a copy and counts in bytes of UTF-8, so the boundaries below
  // can cut `text` directly.
  const icu::LocalUTextPointer view(utext_openUTF8(nullptr, text.data(), text.size(), &status));
  const std::unique_ptr<icu::BreakIterator> graphemes(graphemes_->clone());
  if (graphemes) graphemes->setText(view.getAlias(), status);
  if (!graphemes || U_FAILURE(status)) throw std::bad_alloc();
  for (int32_t begin = 0, end; (end = graphemes->next()) != icu::BreakIterator::DONE; begin = end) {
    append_mapped(out, text.substr(begin, end - begin));
  }
  return out;
}

}  // namespace korvel::model
