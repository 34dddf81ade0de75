// The order of a column family's user keys. Six orders are built in, none can be added; a family's
// order is chosen by name when the family is created and never changes.
//
// Comparators are immutable objects without state: any thread may use one at any time.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string_view>

#include "base/bytes.h"

namespace peladb {

class Comparator {
 public:
  virtual ~Comparator() = default;

  // Below, at or above zero as `a` sorts before, with or after `b`. Never allocates.
  virtual int compare(std::string_view a, std::string_view b) const = 0;

  // The name that configurations store, such as "memcmp".
  virtual std::string_view name() const = 0;

  // The name for diagnostics, such as "Bytewise".
  virtual std::string_view type_name() const = 0;

  // The order is that of unsigned bytes, a shorter key before its extensions. Callers then compare
  // bytes themselves; see KeyOrder.
  bool is_bytewise() const { return is_bytewise_; }

  // Keys that compare equal have equal bytes. Where this is false, no hash of a key's bytes may
  // decide whether the key is present.
  bool equal_means_identical() const { return equal_means_identical_; }

 protected:
  Comparator(bool is_bytewise, bool equal_means_identical)
      : is_bytewise_(is_bytewise), equal_means_identical_(equal_means_identical) {}

 private:
  const bool is_bytewise_;
  const bool equal_means_identical_;
};

// The built-in comparator of that name, compared byte for byte; the empty name means "memcmp".
// nullptr for any other name.
std::shared_ptr<const Comparator> comparator_by_name(std::string_view name);

// The first eight bytes of a key as a big-endian number, zero-padded. Where two keys' prefixes
// differ, they order the keys bytewise; where they are equal, the whole keys decide.
inline uint64_t key_prefix(std::string_view key) {
  if (key.size() >= 8) [[likely]]
    return korvel::base::load_be64(key.data());
  uint64_t prefix = 0;
  for (size_t i = 0; i < key.size(); ++i) {
    prefix |= static_cast<uint64_t>(static_cast<uint8_t>(key[i])) << (56 - 8 * i);
  }
  return prefix;
}

// A comparator with its common case inlined, for the loops that compare keys. The comparator must
// outlive it.
class KeyOrder {
 public:
  explicit KeyOrder(const Comparator& comparator)
      : comparator_(&comparator), bytewise_(comparator.is_bytewise()) {}

  int compare(std::string_view a, std::string_view b) const {
    if (bytewise_) [[likely]]
      return compare_bytes(a, b);
    return comparator_->compare(a, b);
  }
  bool less(std::string_view a, std::string_view b) const { return compare(a, b) < 0; }
  bool bytewise() const { return bytewise_; }

  static int compare_bytes(std::string_view a, std::string_view b) {
    const size_t common = std::min(a.size(), b.size());
    const int order = common == 0 ? 0 : std::memcmp(a.data(), b.data(), common);
    if (order != 0) return order;
    return a.size() < b.size() ? -1 : a.size() > b.size() ? 1 : 0;
  }

 private:
  const Comparator* comparator_;
  bool bytewise_;
};

}  // namespace peladb
