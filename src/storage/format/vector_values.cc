/*
 * Encodes and decodes vector data for two lanes: a summary and single records for one, a centroid
 * model, a leaf directory and leaf entries for the other. Records and leaf entries have a fixed
 * size for a given dimension, so writers make room once and store at offsets, and readers check
 * the size once and load at the same offsets. The dimension is stored in neither of them: the
 * caller has to pass the one they were written with. Sizes and counts are checked before memory is
 * allocated for them.
 */
#include "storage/format/vector_values.h"

#include <algorithm>
#include <bit>

#include "base/bytes.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"
#include "storage/format/word_arrays.h"

namespace korvel::storage {
namespace {

using vector::IvfLeaf;
using vector::IvfLeafEntry;
using vector::VectorKey;
using vector::VectorMetric;

constexpr std::string_view VECTOR_LANE = "v_vec";
constexpr std::string_view CODE_LANE = "v_code";

// Region 8, log position 8, scope tag 1 and scope 4.
constexpr size_t KEY_BYTES = 21;
constexpr size_t DIRECTORY_ENTRY_BYTES = sizeof(uint32_t) + base::ContentDigest::SIZE;

// Comes before a dimension is used to compute sizes or to allocate; one that equals the limit
// passes.
Status check_dimension(const ValueReader& reader, uint32_t dimension, const DecodeLimits& limits) {
  if (dimension > limits.max_vector_dimension)
    return reader.over_limit("vector dimension", limits.max_vector_dimension, dimension);
  return {};
}

// The same report wherever the tag stands.
Result<VectorMetric> metric_of(uint8_t tag) {
  // Relies on Euclidean having the highest value: a metric numbered above it would be refused
  // until this line changes.
  if (tag > static_cast<uint8_t>(VectorMetric::Euclidean))
    return ValueReader({}, VECTOR_LANE).malformed("unknown metric tag");
  return static_cast<VectorMetric>(tag);
}

// An absent scope takes as many bytes as one that is there.
void store_key(char* to, const VectorKey& key) {
  base::store_be64(to, key.identity.region_id);
  base::store_be64(to + 8, key.identity.log_position);
  to[16] = key.scope ? 1 : 0;
  base::store_be32(to + 17, key.scope.value_or(0));
}

// False when the scope's tag is neither 0 nor 1. There are KEY_BYTES at `from`.
bool load_key(const char* from, VectorKey& out) {
  out.identity = {.region_id = base::load_be64(from), .log_position = base::load_be64(from + 8)};
  out.scope.reset();
  // When the tag is 0, the four bytes behind it are not looked at.
  if (from[16] == 1) out.scope = base::load_be32(from + 17);
  return from[16] == 0 || from[16] == 1;
}

// Checks a record's value and returns its key; the values follow behind KEY_BYTES.
Result<VectorKey> read_record_key(std::string_view value, uint32_t dimension,
                                  const DecodeLimits& limits) {
  // Serves the error messages only; the cursor does not move, and the sizes are compared by hand.
  const ValueReader reader(value, VECTOR_LANE);
  KORVEL_TRY_VOID(check_dimension(reader, dimension, limits));
  // load_key() does not check bounds, so the key must be known to fit before it is called.
  if (value.size() < KEY_BYTES) return reader.truncated();
  VectorKey key;
  if (!load_key(value.data(), key)) return reader.malformed("unknown vector scope tag");
  // For dimension 3 this is 21 + 12 = 33 bytes: 32 are truncated, 34 have trailing bytes.
  const size_t size = KEY_BYTES + size_t{dimension} * sizeof(float);
  if (value.size() < size) return reader.truncated();
  if (value.size() > size) return reader.malformed("trailing bytes");
  return key;
}

// Floats are stored as their bit pattern in big-endian order, so no precision is lost and negative
// zero stays negative.
float load_float(const char* from) { return std::bit_cast<float>(base::load_be32(from)); }
void store_float(char* to, float value) { base::store_be32(to, std::bit_cast<uint32_t>(value)); }

}  // namespace

void put_vector_summary(std::string& out, const VectorSummary& summary) {
  base::put_be32(out, summary.dimension);
  base::put_u8(out, static_cast<uint8_t>(summary.metric));
  base::put_be32(out, summary.record_count);
}

Result<VectorSummary> decode_vector_summary(std::string_view value, const DecodeLimits& limits) {
  ValueReader reader(value, VECTOR_LANE);
  VectorSummary summary;
  uint8_t metric_tag = 0;
  if (!reader.read_be32(summary.dimension) || !reader.read_u8(metric_tag))
    return reader.truncated();
  KORVEL_TRY(metric, metric_of(metric_tag));
  summary.metric = metric;
  if (!reader.read_be32(summary.record_count)) return reader.truncated();
  KORVEL_TRY_VOID(reader.finish());
  // The limits come after finish(), so a summary of the wrong length is reported as damaged even
  // if its numbers are too large as well.
  KORVEL_TRY_VOID(check_dimension(reader, summary.dimension, limits));
  if (summary.record_count > limits.max_elements)
    return reader.over_limit("vector records", limits.max_elements, summary.record_count);
  return summary;
}

void put_vector_record(std::string& out, const VectorKey& key, std::span<const float> values) {
  // The pointer holds because the string does not grow again before both parts are written.
  char* const at = extend(out, KEY_BYTES + values.size_bytes());
  store_key(at, key);
  swap_words(values.data(), values.size(), at + KEY_BYTES);
}

Result<vector::VectorRecord> decode_vector_record(std::string_view value, uint32_t dimension,
                                                  const DecodeLimits& limits) {
  // From here on the value is known to hold exactly `dimension` floats behind the key, which is
  // what lets the copy below go without a check of its own.
  KORVEL_TRY(key, read_record_key(value, dimension, limits));
  vector::VectorRecord record{.key = key, .values = std::vector<float>(dimension)};
  swap_words(value.data() + KEY_BYTES, dimension, record.values.data());
  return record;
}

// A level is a flat run of floats, centroid after centroid, and its count is derived: 12 floats at
// dimension 4 are stored as 3 centroids. The dimension must not be zero if there are levels, and
// the number of levels has to fit in one byte.
void put_centroid_model(std::string& out, const vector::CentroidModel& model) {
  base::put_be32(out, model.reserved);
  base::put_be32(out, model.dim);
  base::put_u8(out, static_cast<uint8_t>(model.metric));
  base::put_be64(out, model.seed);
  base::put_u8(out, static_cast<uint8_t>(model.levels.size()));
  for (const std::vector<float>& level : model.levels) {
    base::put_be32(out, static_cast<uint32_t>(level.size() / model.dim));
    swap_words(level.data(), level.size(), extend(out, level.size() * sizeof(float)));
  }
}

Result<vector::CentroidModel> decode_centroid_model(std::string_view value,
                                                    const DecodeLimits& limits) {
  ValueReader reader(value, CODE_LANE);
  vector::CentroidModel model;
  if (!reader.read_be32(model.reserved) || !reader.read_be32(model.dim)) return reader.truncated();
  KORVEL_TRY_VOID(check_dimension(reader, model.dim, limits));
  // At dimension zero a centroid would take no bytes, so read_count() could not hold the count
  // against the bytes left, and encoding the model again would divide by zero.
  if (model.dim == 0) return reader.malformed("centroid model claims dimension zero");
  uint8_t metric_tag = 0;
  if (!reader.read_u8(metric_tag)) return reader.truncated();
  KORVEL_TRY(metric, metric_of(metric_tag));
  model.metric = metric;
  uint8_t levels = 0;
  if (!reader.read_be64(model.seed) || !reader.read_u8(levels)) return reader.truncated();

  for (; levels > 0; --levels) {
    // The room check bounds the vector allocated next by the size of the value. At dimension 4 a
    // centroid takes 16 bytes, so 50 bytes left allow a count of 3 at most.
    KORVEL_TRY(count, reader.read_count("centroids per level", limits.max_elements,
                                        uint64_t{model.dim} * sizeof(float)));
    std::vector<float>& level = model.levels.emplace_back(size_t{count} * model.dim);
    std::string_view words;
    if (!reader.read_bytes(level.size() * sizeof(float), words)) return reader.truncated();
    swap_words(words.data(), level.size(), level.data());
  }
  KORVEL_TRY_VOID(reader.finish());
  return model;
}

// Writes the leaves in the order given. They must be in strictly ascending order of id, or
// decode_leaf_directory() refuses the value.
void put_leaf_directory(std::string& out, const LeafDirectory& directory) {
  base::put_be32(out, directory.record_count);
  base::put_be32(out, static_cast<uint32_t>(directory.leaves.size()));
  for (const auto& [leaf, digest] : directory.leaves) {
    base::put_be32(out, leaf);
    out.append(digest.view());
  }
}

Result<LeafDirectory> decode_leaf_directory(std::string_view value, const DecodeLimits& limits) {
  ValueReader reader(value, CODE_LANE);
  LeafDirectory directory;
  if (!reader.read_be32(directory.record_count)) return reader.truncated();
  KORVEL_TRY(count,
             reader.read_count("directory leaves", limits.max_elements, DIRECTORY_ENTRY_BYTES));
  directory.leaves.resize(count);
  for (uint32_t i = 0; i < count; ++i) {
    auto& [leaf, digest] = directory.leaves[i];
    if (!reader.read_be32(leaf) || !read_digest(reader, digest)) return reader.truncated();
    // Compares with the entry before, which also catches duplicates: 3, 5, 5 fails at the third.
    // The first entry has nothing to be compared with.
    if (i > 0 && leaf <= directory.leaves[i - 1].first)
      return reader.malformed("directory leaf ids are not strictly ascending");
  }
  KORVEL_TRY_VOID(reader.finish());
  return directory;
}

// The size that encoder and decoder both step by; a field added to one of them has to be added
// here and to the other.
uint64_t leaf_entry_bytes(uint32_t dimension) {
  // Eight 32-bit fields: the record index, four factors of the sign code and three of the 8-bit
  // code.
  constexpr uint64_t INDEX_AND_FACTORS = 8 * sizeof(uint32_t);
  const uint64_t sign_words = vector::RabitqCodes(dimension).words_per_code();
  // The 8-bit code takes one byte per dimension. If the sign code has two words at dimension 128,
  // an entry takes 32 + 21 + 16 + 128 = 197 bytes.
  return INDEX_AND_FACTORS + KEY_BYTES + sign_words * sizeof(uint64_t) + dimension;
}

void put_leaf_entries(std::string& out, const IvfLeaf& leaf) {
  base::put_be32(out, static_cast<uint32_t>(leaf.size()));
  // Computed up front and returned by the lambda as the number of bytes written. The stores below
  // must add up to exactly this: fewer would leave bytes that were never set in the value, more
  // would run past its end.
  const size_t bytes = leaf.size() * leaf_entry_bytes(leaf.dim);
  extend_by(out, bytes, [&](char* at) {
    for (size_t i = 0; i < leaf.size(); ++i) {
      const IvfLeafEntry& entry = leaf.entries[i];
      base::store_be32(at, entry.record_index);
      store_key(at + 4, entry.key);
      at += 4 + KEY_BYTES;
      const vector::RabitqFactors rabitq = leaf.rabitq.factors(i);
      // The order of the factors is the format: decode_leaf_entries() finds them by offset, not by
      // name.
      for (const float factor : {rabitq.residual_norm, rabitq.code_dot, rabitq.vector_norm,
                                 rabitq.residual_dot_centroid}) {
        store_float(at, factor);
        at += sizeof(factor);
      }
      for (size_t word = 0; word < leaf.rabitq.words_per_code(); ++word) {
        base::store_be64(at, leaf.rabitq.word(i, word));
        at += sizeof(uint64_t);
      }
      for (const float factor :
           {entry.i8.scale, entry.i8.vector_norm, entry.i8.residual_dot_centroid}) {
        store_float(at, factor);
        at += sizeof(factor);
      }
      // copy() returns the position behind the last byte written, which is where the next entry
      // begins.
      at = std::ranges::copy(leaf.i8_code(i), at).out;
    }
    return bytes;
  });
}

Result<IvfLeaf> decode_leaf_entries(std::string_view value, uint32_t dimension,
                                    const DecodeLimits& limits) {
  ValueReader reader(value, CODE_LANE);
  // Must precede the leaf and its scratch words, whose sizes follow from the dimension.
  KORVEL_TRY_VOID(check_dimension(reader, dimension, limits));
  IvfLeaf leaf(dimension);
  // Scratch space for the sign code of one entry, filled anew in each round.
  std::vector<uint64_t> words(leaf.rabitq.words_per_code());
  const size_t entry_bytes = leaf_entry_bytes(dimension);
  KORVEL_TRY(count, reader.read_count("leaf entries", limits.max_elements, entry_bytes));

  leaf.entries.resize(count);
  leaf.rabitq.resize(count);
  leaf.i8_codes.reserve(size_t{count} * dimension);  // most of the leaf: not cleared first
  for (uint32_t i = 0; i < count; ++i) {
    IvfLeafEntry& entry = leaf.entries[i];
    std::string_view stored;
    // The one bounds check of an entry. The loads below use plain offsets and rely on entry_bytes
    // covering them.
    if (!reader.read_bytes(entry_bytes, stored)) return reader.truncated();
    const char* at = stored.data();
    entry.record_index = base::load_be32(at);
    if (!load_key(at + 4, entry.key))
      return reader.malformed("unknown vector scope tag in leaf entry");
    at += 4 + KEY_BYTES;
    const vector::RabitqFactors rabitq{.residual_norm = load_float(at),
                                       .code_dot = load_float(at + 4),
                                       .vector_norm = load_float(at + 8),
                                       .residual_dot_centroid = load_float(at + 12)};
    at += 16;
    for (uint64_t& word : words) {
      word = base::load_be64(at);
      at += sizeof(word);
    }
    // The sign code goes into the slot that the resize above has made for entry i.
    leaf.rabitq.set(i, rabitq, words);
    entry.i8 = {.scale = load_float(at),
                .vector_norm = load_float(at + 4),
                .residual_dot_centroid = load_float(at + 8)};
    // Behind the three factors of 4 bytes each; the codes run to the end of the entry.
    const auto* const codes = reinterpret_cast<const int8_t*>(at + 12);
    // Appending in order puts the code of entry i at i * dimension.
    leaf.i8_codes.insert(leaf.i8_codes.end(), codes, codes + dimension);
  }
  KORVEL_TRY_VOID(reader.finish());
  return leaf;
}

}  // namespace korvel::storage
