#include "storage/format/docno_bitmap.h"

#include <bit>
#include <vector>

#include "base/bytes.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"

namespace korvel::storage {
namespace {

// The form of a bitmap, all little-endian: a cookie; for each container, which holds the docnos of
// one high half, that half and the number of docnos less one; where each container begins; the
// containers.
constexpr uint32_t COOKIE = 12'346;
// In the lower half of the word; above it stands the number of containers less one.
constexpr uint32_t COOKIE_WITH_RUNS = 12'347;
constexpr uint32_t CONTAINERS_WITH_OFFSETS = 4;  // with runs, fewer have no offsets

constexpr uint32_t ARRAY_DOCNOS_MAX = 4'096;  // with more of them a container is a bitset
constexpr size_t BITSET_BYTES = 8'192;

struct Container {
  uint32_t begin;  // in the docnos
  uint32_t count;
};

std::vector<Container> split(std::span<const uint32_t> docnos) {
  std::vector<Container> containers;
  for (uint32_t i = 0; i < docnos.size(); ++i) {
    if (i == 0 || docnos[i] >> 16 != docnos[i - 1] >> 16)
      containers.push_back({.begin = i, .count = 0});
    ++containers.back().count;
  }
  return containers;
}

size_t container_bytes(uint32_t count) {
  return count > ARRAY_DOCNOS_MAX ? BITSET_BYTES : count * sizeof(uint16_t);
}

void put_container(std::string& out, std::span<const uint32_t> docnos) {
  char* const at = extend(out, container_bytes(static_cast<uint32_t>(docnos.size())));
  for (size_t i = 0; i < docnos.size(); ++i) {
    const auto low = static_cast<uint16_t>(docnos[i]);
    if (docnos.size() > ARRAY_DOCNOS_MAX) {
      at[low >> 3] = static_cast<char>(at[low >> 3] | 1 << (low & 7));
    } else {
      base::store_le16(at + i * sizeof(low), low);
    }
  }
}

uint64_t count_bits(std::string_view bitset) {
  uint64_t count = 0;
  for (size_t i = 0; i < bitset.size(); i += sizeof(uint64_t))
    count += static_cast<uint64_t>(std::popcount(base::load_le64(bitset.data() + i)));
  return count;
}

bool is_sound_array(base::ByteReader& reader, uint32_t count) {
  std::string_view array;
  if (!reader.read_bytes(uint64_t{count} * sizeof(uint16_t), array)) return false;
  for (size_t i = sizeof(uint16_t); i < array.size(); i += sizeof(uint16_t)) {
    if (base::load_le16(&array[i]) <= base::load_le16(&array[i - sizeof(uint16_t)])) return false;
  }
  return true;
}

bool is_sound_run_list(base::ByteReader& reader, uint32_t count) {
  uint16_t runs = 0;
  if (!reader.read_le16(runs)) return false;
  uint32_t next = 0;  // the lowest value that the next run may begin with
  uint32_t held = 0;
  for (; runs > 0; --runs) {
    uint16_t start = 0;
    uint16_t length_less_one = 0;
    if (!reader.read_le16(start) || !reader.read_le16(length_less_one)) return false;
    if (start < next || start + length_less_one > 0xFFFF) return false;
    next = uint32_t{start} + length_less_one + 1;
    held += uint32_t{length_less_one} + 1;
  }
  return held == count;
}

// The library trusts the order and the numbers in a bitmap, and damaged ones corrupt its memory
// later on, so everything is checked before it sees them.
bool is_sound(std::string_view value) {
  base::ByteReader reader(value);
  uint32_t cookie = 0;
  if (!reader.read_le32(cookie)) return false;
  const bool has_runs = (cookie & 0xFFFF) == COOKIE_WITH_RUNS;
  uint32_t containers = (cookie >> 16) + 1;
  std::string_view run_flags;
  if (has_runs) {
    if (!reader.read_bytes((containers + 7) / 8, run_flags)) return false;
  } else if (cookie != COOKIE || !reader.read_le32(containers)) {
    return false;
  }

  std::string_view headers;
  if (containers > 1 << 16 || !reader.read_bytes(uint64_t{containers} * 4, headers)) return false;
  if ((!has_runs || containers >= CONTAINERS_WITH_OFFSETS) &&
      !reader.skip(uint64_t{containers} * 4)) {
    return false;
  }
  for (uint32_t i = 0; i < containers; ++i) {
    const char* const header = headers.data() + size_t{i} * 4;
    const uint32_t count = uint32_t{base::load_le16(header + 2)} + 1;
    if (i > 0 && base::load_le16(header) <= base::load_le16(header - 4)) return false;
    if (has_runs && (run_flags[i / 8] >> (i % 8) & 1) != 0) {
      if (!is_sound_run_list(reader, count)) return false;
    } else if (count > ARRAY_DOCNOS_MAX) {
      std::string_view bitset;
      if (!reader.read_bytes(BITSET_BYTES, bitset) || count_bits(bitset) != count) return false;
    } else if (!is_sound_array(reader, count)) {
      return false;
    }
  }
  return reader.at_end();
}

}  // namespace

void put_docno_bitmap(std::string& out, std::span<const uint32_t> docnos) {
  const std::vector<Container> containers = split(docnos);
  base::put_le32(out, COOKIE);
  base::put_le32(out, static_cast<uint32_t>(containers.size()));
  for (const Container& container : containers) {
    base::put_le16(out, static_cast<uint16_t>(docnos[container.begin] >> 16));
    base::put_le16(out, static_cast<uint16_t>(container.count - 1));
  }
  size_t offset = 8 + containers.size() * 8;
  for (const Container& container : containers) {
    base::put_le32(out, static_cast<uint32_t>(offset));
    offset += container_bytes(container.count);
  }
  for (const Container& container : containers)
    put_container(out, docnos.subspan(container.begin, container.count));
}

Result<Roaring> decode_docno_bitmap(std::string_view value) {
  if (!is_sound(value)) return ValueReader(value, "f_bit").malformed("corrupt roaring bitmap");
  return Roaring::readSafe(value.data(), value.size());
}

}  // namespace korvel::storage
