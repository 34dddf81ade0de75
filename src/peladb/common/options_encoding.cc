// The stored form of a ColumnFamilyConfig: a fixed core, then tagged sections that are written only
// where their content differs from what older readers assume.

#include <algorithm>
#include <bit>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/utf8.h"
#include "peladb/common/length_prefixed.h"
#include "peladb/common/options.h"

namespace peladb {

namespace {

using korvel::base::ByteReader;
using korvel::base::put_le32;
using korvel::base::put_le64;
using korvel::base::put_u8;
using korvel::base::put_varint;

// The core counts the elements of its lists in one byte; longer lists go on in their own section.
constexpr size_t CORE_ELEMENTS_MAX = 255;
// Each tag is eight bytes long and opens one optional section. encode() writes the sections in
// this order and decode() looks for them in the same order, so the two must change together.
constexpr std::string_view LONG_LISTS_TAG = "PELAOVF1";
constexpr std::string_view PARTITION_FN_TAG = "PELAPFN1";
constexpr std::string_view COMPACTION_TAG = "PELACMP1";
constexpr std::string_view BLOCK_SIZE_TAG = "PELABLK1";

void put_element(std::string& out, Compression compression) {
  put_u8(out, static_cast<uint8_t>(compression));
}
void put_element(std::string& out, const PrefixCompression& rule) {
  put_length_prefixed(out, rule.prefix);
  put_element(out, rule.compression);
}
void put_element(std::string& out, const PartitionRule& rule) {
  put_length_prefixed(out, rule.prefix);
  put_length_prefixed(out, rule.name);
}
void put_element(std::string& out, const TierRule& rule) {
  put_length_prefixed(out, rule.prefix);
  put_length_prefixed(out, rule.tier);
  put_le64(out, rule.age.to_micros());
}

template <typename Element>
void put_core_list(std::string& out, const std::vector<Element>& list) {
  // A list of 300 stores the count 255 and its first 255 elements here; put_list_rest() goes on at
  // index 255.
  const size_t count = std::min(list.size(), CORE_ELEMENTS_MAX);
  put_u8(out, static_cast<uint8_t>(count));
  for (size_t i = 0; i < count; ++i) put_element(out, list[i]);
}

template <typename Element>
void put_list_rest(std::string& out, const std::vector<Element>& list) {
  const size_t first = std::min(list.size(), CORE_ELEMENTS_MAX);
  // The count is zero for a list that fitted into the core. It is written all the same, because
  // the reader tells the lists apart by their position.
  put_varint(out, list.size() - first);
  for (size_t i = first; i < list.size(); ++i) put_element(out, list[i]);
}

// Invalid UTF-8 is replaced, not refused. Key prefixes are read with read_length_prefixed() alone
// instead: they are compared with raw key bytes, and a replaced byte would no longer match.
bool read_text(ByteReader& in, std::string& out) {
  if (!read_length_prefixed(in, out)) return false;
  out = korvel::base::to_valid_utf8(out);
  return true;
}

bool read_duration(ByteReader& in, Duration& out) {
  uint64_t micros = 0;
  if (!in.read_le64(micros)) return false;
  out = Duration::from_micros(micros);
  return true;
}

// False at the end of the bytes; an unknown value is skipped and leaves `out` alone.
template <typename Enum>
bool read_enum(ByteReader& in, Enum last, Enum& out) {
  uint8_t value = 0;
  if (!in.read_u8(value)) return false;
  // The byte is consumed even when its value is unknown, which keeps the reader in step with the
  // fields behind it.
  if (value <= static_cast<uint8_t>(last)) out = static_cast<Enum>(value);
  return true;
}

bool read_bool(ByteReader& in, bool& out) {
  uint8_t value = 0;
  if (!in.read_u8(value)) return false;
  out = value != 0;
  return true;
}

bool read_element(ByteReader& in, Compression& out) {
  uint8_t value = 0;
  // Stricter than read_enum(): an unknown codec fails the element, so a core list that holds one
  // is dropped whole and a long list ends just before it.
  if (!in.read_u8(value) || value > static_cast<uint8_t>(Compression::Last)) return false;
  out = static_cast<Compression>(value);
  return true;
}
bool read_element(ByteReader& in, PrefixCompression& out) {
  return read_length_prefixed(in, out.prefix) && read_element(in, out.compression);
}
bool read_element(ByteReader& in, PartitionRule& out) {
  return read_length_prefixed(in, out.prefix) && read_text(in, out.name);
}
bool read_element(ByteReader& in, TierRule& out) {
  return read_length_prefixed(in, out.prefix) && read_text(in, out.tier) &&
         read_duration(in, out.age);
}

// Nothing is stored unless the whole list can be read.
template <typename Element>
bool read_core_list(ByteReader& in, std::vector<Element>& out) {
  uint8_t count = 0;
  if (!in.read_u8(count)) return false;
  // One byte holds the count, so at most 255 elements are allocated before any of them is read.
  std::vector<Element> list(count);
  for (Element& element : list) {
    if (!read_element(in, element)) return false;
  }
  out = std::move(list);
  return true;
}

// Keeps the elements before the first that cannot be read.
template <typename Element>
bool read_list_rest(ByteReader& in, std::vector<Element>& out) {
  uint64_t count = 0;
  if (!in.read_varint(count)) return false;
  // The count is an unchecked 64-bit number, so no room is reserved for it. One that is larger
  // than the bytes can satisfy just ends at the first failed read.
  for (; count > 0; --count) {
    Element element{};
    if (!read_element(in, element)) return false;
    out.push_back(std::move(element));
  }
  return true;
}

// Reads the fields straight into `config`, in the order in which encode() writes them. The chain
// stops at the first failure, so fields before a cut have their stored values and those behind it
// keep their defaults. A core list that can't be read stops the chain too, since the start of the
// next field is then unknown.
bool read_core(ByteReader& in, ColumnFamilyConfig& config) {
  uint64_t fpr_bits = 0;
  if (!read_text(in, config.comparator) || !read_enum(in, Compression::Last, config.compression) ||
      !in.read_le64(config.write_buffer_size) || !in.read_le64(config.level_size_ratio) ||
      !in.read_le64(config.value_log_threshold) || !read_bool(in, config.bloom_filter) ||
      !in.read_le64(fpr_bits)) {
    return false;
  }
  config.bloom_fpr = std::bit_cast<double>(fpr_bits);
  return in.read_le32(config.l0_compaction_trigger) &&
         in.read_le32(config.max_immutable_memtables) && read_bool(in, config.btree_index) &&
         read_enum(in, SyncMode::Interval, config.sync_mode) &&
         read_duration(in, config.sync_interval) && read_core_list(in, config.level_compression) &&
         read_enum(in, CompactionStyle::Fifo, config.compaction_style) &&
         in.read_le64(config.fifo_max_bytes) && read_duration(in, config.fifo_max_age) &&
         read_core_list(in, config.prefix_compression) &&
         read_core_list(in, config.partition_rules) && read_core_list(in, config.tier_rules);
}

// Moves the reader only if the tag comes next. Otherwise the reader stays where it is, and the tag
// of a later section can be tried at the same place.
bool skip_tag(ByteReader& in, std::string_view tag) {
  return in.rest().starts_with(tag) && in.skip(tag.size());
}

}  // namespace

// Core fields carry no tags: their order and widths are the format. Inserting, removing or
// widening one would shift all fields behind it in configurations that are already stored.
std::string ColumnFamilyConfig::encode() const {
  std::string out;
  put_length_prefixed(out, comparator);
  put_element(out, compression);
  put_le64(out, write_buffer_size);
  put_le64(out, level_size_ratio);
  put_le64(out, value_log_threshold);
  put_u8(out, bloom_filter);
  // The bit pattern is stored, so the rate comes back exactly, without rounding through text.
  put_le64(out, std::bit_cast<uint64_t>(bloom_fpr));
  put_le32(out, l0_compaction_trigger);
  put_le32(out, max_immutable_memtables);
  put_u8(out, btree_index);
  put_u8(out, static_cast<uint8_t>(sync_mode));
  // Durations are stored in whole microseconds; a finer remainder is lost.
  put_le64(out, sync_interval.to_micros());
  put_core_list(out, level_compression);
  put_u8(out, static_cast<uint8_t>(compaction_style));
  put_le64(out, fifo_max_bytes);
  put_le64(out, fifo_max_age.to_micros());
  put_core_list(out, prefix_compression);
  put_core_list(out, partition_rules);
  put_core_list(out, tier_rules);

  // One long list is enough for the section to be written, and it then carries the rest of all
  // four. With 300 level codecs and no rules that is the count 45, 45 codecs and three zero
  // counts.
  if (std::max({level_compression.size(), prefix_compression.size(), partition_rules.size(),
                tier_rules.size()}) > CORE_ELEMENTS_MAX) {
    out += LONG_LISTS_TAG;
    put_list_rest(out, level_compression);
    put_list_rest(out, prefix_compression);
    put_list_rest(out, partition_rules);
    put_list_rest(out, tier_rules);
  }

  std::optional<std::string> scheme_id;
  if (const auto* unresolved = std::get_if<std::string>(&partition_fn)) {
    // An id that matched no registered scheme is written back as it was read, so storing the
    // configuration again doesn't lose it.
    scheme_id = *unresolved;
  } else if (const auto* resolved =
                 std::get_if<std::shared_ptr<const PartitionFn>>(&partition_fn)) {
    // A scheme that has no id leaves no section behind, and decoding then gives a configuration
    // without a partition function.
    scheme_id = (*resolved)->scheme_id();
  }
  if (scheme_id) {
    out += PARTITION_FN_TAG;
    put_length_prefixed(out, *scheme_id);
  }

  // A section that is absent is read as these defaults. Changing one of them in ColumnFamilyConfig
  // therefore also changes what configurations stored without the section mean.
  const ColumnFamilyConfig defaults;
  if (target_file_size != defaults.target_file_size || l1_base_bytes != defaults.l1_base_bytes ||
      soft_pending_compaction_bytes != defaults.soft_pending_compaction_bytes ||
      hard_pending_compaction_bytes != defaults.hard_pending_compaction_bytes) {
    out += COMPACTION_TAG;
    put_le64(out, target_file_size);
    put_le64(out, l1_base_bytes);
    put_le64(out, soft_pending_compaction_bytes);
    put_le64(out, hard_pending_compaction_bytes);
  }
  if (data_block_size != defaults.data_block_size) {
    out += BLOCK_SIZE_TAG;
    put_le64(out, data_block_size);
  }
  return out;
}

ColumnFamilyConfig ColumnFamilyConfig::decode(std::string_view bytes) {
  ColumnFamilyConfig config;
  ByteReader in(bytes);
  // The sections start where the core ends, so without a complete core there is no place to look
  // for them.
  if (!read_core(in, config)) return config;

  // Appends to the lists that the core has begun. After a failure the elements read so far stay,
  // but the reader stands somewhere inside this section, so no later one is tried.
  if (skip_tag(in, LONG_LISTS_TAG) &&
      !(read_list_rest(in, config.level_compression) &&
        read_list_rest(in, config.prefix_compression) &&
        read_list_rest(in, config.partition_rules) && read_list_rest(in, config.tier_rules))) {
    return config;
  }

  // A section that is cut short is left unread, and with it everything behind it.
  ByteReader section = in;
  std::string scheme_id;
  // Reads from a copy. If the id is cut short, `in` still stands at this tag, where neither of the
  // later tags can match.
  if (skip_tag(section, PARTITION_FN_TAG) && read_text(section, scheme_id)) {
    config.partition_fn = std::move(scheme_id);
    in = section;
  }
  section = in;
  // Four values of 8 bytes each: all 32 bytes must be there before the first is assigned, so the
  // limits are never a mix of stored and default ones.
  if (skip_tag(section, COMPACTION_TAG) && section.remaining() >= 32) {
    const char* values = section.rest().data();
    config.target_file_size = korvel::base::load_le64(values);
    config.l1_base_bytes = korvel::base::load_le64(values + 8);
    config.soft_pending_compaction_bytes = korvel::base::load_le64(values + 16);
    config.hard_pending_compaction_bytes = korvel::base::load_le64(values + 24);
    in = ByteReader(section.rest().substr(32));
  }
  uint64_t block_size = 0;
  // A stored zero, which validate() would refuse, leaves the default in place. Nothing is read
  // after this section, so it needs no copy of the reader, and bytes behind it are ignored.
  if (skip_tag(in, BLOCK_SIZE_TAG) && in.read_le64(block_size) && block_size != 0)
    config.data_block_size = block_size;
  return config;
}

}  // namespace peladb
