/*
 * Supplies the six key orders and finds one by its name. Each class hands the base two flags
 * beside its compare(), and these must agree: once the first flag is true, KeyOrder compares raw
 * bytes itself and does not call the virtual compare(). The objects are built once, so repeated
 * lookups of a name share one object.
 */
#include "peladb/common/comparator.h"

#include <array>
#include <utility>

#include "base/unicode.h"

namespace peladb {

namespace {

// Compares instead of subtracting, since the difference of two 64-bit numbers need not fit an int.
int three_way(auto a, auto b) { return a < b ? -1 : a > b ? 1 : 0; }

class Bytewise : public Comparator {
 public:
  Bytewise() : Comparator(true, true) {}
  int compare(std::string_view a, std::string_view b) const override {
    return KeyOrder::compare_bytes(a, b);
  }
  std::string_view name() const override { return "memcmp"; }
  std::string_view type_name() const override { return "Bytewise"; }
};

// Same order and flags as its base; only the two names differ.
class Lexicographic final : public Bytewise {
 public:
  std::string_view name() const override { return "lexicographic"; }
  std::string_view type_name() const override { return "Lexicographic"; }
};

// Big-endian numbers of 8 bytes; a key of any other length is compared by its bytes.
template <typename Number>
class NumberComparator : public Comparator {
 public:
  // Not bytewise, so KeyOrder goes through compare(). Equal still means identical, because two
  // 8-byte keys load as the same number only when all their bytes match.
  NumberComparator() : Comparator(false, true) {}
  int compare(std::string_view a, std::string_view b) const override {
    if (a.size() != 8 || b.size() != 8) return KeyOrder::compare_bytes(a, b);
    return three_way(static_cast<Number>(korvel::base::load_be64(a.data())),
                     static_cast<Number>(korvel::base::load_be64(b.data())));
  }
};

class Int64Cmp final : public NumberComparator<int64_t> {
 public:
  std::string_view name() const override { return "int64"; }
  std::string_view type_name() const override { return "Int64Cmp"; }
};

class Uint64Cmp final : public NumberComparator<uint64_t> {
 public:
  std::string_view name() const override { return "uint64"; }
  std::string_view type_name() const override { return "Uint64Cmp"; }
};

// ASCII letters only: every other byte stands for itself.
class CaseInsensitive final : public Comparator {
 public:
  // Folding departs from the order of raw bytes, and "ABC" equals "abc" with different bytes, so
  // both flags are false.
  CaseInsensitive() : Comparator(false, false) {}
  int compare(std::string_view a, std::string_view b) const override {
    const size_t common = std::min(a.size(), b.size());
    for (size_t i = 0; i < common; ++i) {
      const uint8_t left = fold(a[i]);
      const uint8_t right = fold(b[i]);
      if (left != right) return left < right ? -1 : 1;
    }
    return three_way(a.size(), b.size());
  }
  std::string_view name() const override { return "case_insensitive"; }
  std::string_view type_name() const override { return "CaseInsensitive"; }

 private:
  // Folding to lower case shows in the order: "[" (0x5B) sorts before "A", which counts as 0x61.
  // The unsigned cast puts bytes from 0x80 up after ASCII even where char is signed.
  static uint8_t fold(char c) { return static_cast<uint8_t>(korvel::base::to_ascii_lower_case(c)); }
};

class ReverseBytewise final : public Comparator {
 public:
  ReverseBytewise() : Comparator(false, true) {}
  int compare(std::string_view a, std::string_view b) const override {
    // Swapping the arguments turns the length rule round as well: "ab" sorts before "a".
    return KeyOrder::compare_bytes(b, a);
  }
  std::string_view name() const override { return "reverse"; }
  std::string_view type_name() const override { return "ReverseBytewise"; }
};

}  // namespace

std::shared_ptr<const Comparator> comparator_by_name(std::string_view name) {
  static const std::array<std::shared_ptr<const Comparator>, 6> BUILT_IN = {
      std::make_shared<Bytewise>(),        std::make_shared<Lexicographic>(),
      std::make_shared<Int64Cmp>(),        std::make_shared<Uint64Cmp>(),
      std::make_shared<CaseInsensitive>(), std::make_shared<ReverseBytewise>()};
  // Relies on the "memcmp" comparator staying first in the array.
  if (name.empty()) return BUILT_IN.front();
  for (const auto& comparator : BUILT_IN) {
    if (comparator->name() == name) return comparator;
  }
  return nullptr;
}

}  // namespace peladb
