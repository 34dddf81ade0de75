/*
 * Checks DbIterator over sources held in memory. The tests list versions per source, merge() wraps
 * each list in a ListIterator and builds the iterator, and scan() or drain() turns the result into
 * one string of key=value pairs to compare. ListIterator overwrites its old buffers on purpose, so
 * an iterator that keeps a view too long yields wrong text. The last test compares random scans
 * with a model made of ordered maps.
 */
#include "peladb/family/db_iterator.h"

#include <algorithm>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "peladb/common/comparator.h"
#include "peladb/common/internal_iterator.h"

namespace peladb {
namespace {

struct Version {
  std::string key;
  uint64_t sequence = 1;
  std::string value = {};
  int64_t expiry = 0;
  bool tombstone = false;
};
using Versions = std::vector<Version>;

// A source that keeps the promises of InternalIterator and not one more: what an entry points at is
// overwritten two steps later. It fails when it gets to an entry whose value is "broken", and its
// values of "separate" can only be fetched.
class ListIterator final : public InternalIterator {
 public:
  ListIterator(std::shared_ptr<const Comparator> comparator, Versions versions)
      : comparator_(std::move(comparator)), versions_(std::move(versions)) {
    // Newest version first within a key: seek() stops at the first one not above the wanted
    // sequence, which is then the newest visible one.
    std::ranges::sort(versions_, [this](const Version& a, const Version& b) {
      const int order = comparator_->compare(a.key, b.key);
      return order < 0 || (order == 0 && a.sequence > b.sequence);
    });
  }

  void seek_to_first() override { load(0); }
  void seek(std::string_view key, uint64_t sequence) override {
    size_t at = 0;
    for (; at < versions_.size(); ++at) {
      const int order = comparator_->compare(versions_[at].key, key);
      if (order > 0 || (order == 0 && versions_[at].sequence <= sequence)) break;
    }
    load(at);
  }
  void next() override { load(at_ + 1); }

  Status append_value(std::string& out) const override {
    if (versions_[at_].value == "unreadable") return std::unexpected(DbError::io("no value"));
    out += versions_[at_].value;
    return {};
  }

  size_t moves() const { return moves_; }

 private:
  void load(size_t at) {
    ++moves_;
    at_ = at;
    valid_ = at < versions_.size();
    if (!valid_) return;
    const Version& version = versions_[at];
    if (version.value == "broken") {
      valid_ = false;
      status_ = DbError::corruption("broken");
      return;
    }
    // Moves alternate between two buffers, so the views of one entry survive the next step and are
    // overwritten by the one after. Assigning a shorter text would leave old bytes behind it, and
    // a stale view might still read something plausible; the '?' makes such a view show.
    auto& [key, value] = buffers_[moves_ % 2];
    std::ranges::fill(key, '?');
    std::ranges::fill(value, '?');
    key = version.key;
    // An unreadable value must count as separated too, or append_value() would not be asked for
    // it.
    const bool separated = version.value.starts_with("separate") || version.value == "unreadable";
    value = separated ? "" : version.value;
    entry_ = {key,
              value,
              key_prefix(key),
              version.sequence,
              version.expiry,
              static_cast<uint8_t>((version.tombstone ? ENTRY_TOMBSTONE : 0) |
                                   (separated ? ENTRY_SEPARATED : 0))};
  }

  std::shared_ptr<const Comparator> comparator_;
  Versions versions_;
  size_t at_ = 0;
  size_t moves_ = 0;
  std::pair<std::string, std::string> buffers_[2];
};

// The order of `sources` decides between equal sequences of a key. No owner is needed, as each
// ListIterator holds its own versions.
DbIterator merge(const std::vector<Versions>& sources, uint64_t read_seq, Bound lower = {},
                 Bound upper = {}, std::string_view comparator = "memcmp", int64_t now = 100) {
  DbIterator::Sources merged{comparator_by_name(comparator), {}, nullptr};
  for (const Versions& versions : sources) {
    merged.iterators.push_back(std::make_unique<ListIterator>(merged.comparator, versions));
  }
  return DbIterator::from_sources(std::move(merged), read_seq, now, lower, upper);
}

std::string drain(DbIterator& iterator) {
  std::string out;
  for (; iterator.valid(); iterator.next()) {
    out.append(iterator.key()).append("=").append(iterator.value()).append(" ");
  }
  // An error becomes part of the text, so comparing the whole string also checks that the scan
  // ended without one.
  if (iterator.status()) out += iterator.status()->to_string();
  return out;
}

std::string scan(DbIterator iterator) {
  iterator.seek_to_first();
  return drain(iterator);
}

TEST(DbIterator, YieldsTheNewestVisibleVersionOfEachKey) {
  const std::vector<Versions> sources = {
      {{"a", 5, "a5"}, {"b", 9, "", 0, true}, {"d", 3, "staged"}},
      {{"a", 9, "a9"}, {"a", 2, "a2"}, {"b", 4, "b4"}, {"c", 1, "c1", 100}, {"d", 3, "stored"}},
      {{"c", 0, "c0"}, {"e", 7, "separate value"}, {"f", 7, "f7", 101}, {"g", 7, "", 0, true}},
  };
  // The newest b is a tombstone and the newest c expires exactly at 100, and neither lets its
  // older version through. d has sequence 3 in two sources, where the earlier source wins.
  EXPECT_EQ(scan(merge(sources, 100)), "a=a9 d=staged e=separate value f=f7 ");
  EXPECT_EQ(scan(merge(sources, 8)), "a=a5 b=b4 d=staged e=separate value f=f7 ");
  // Only c0 has sequence 0; c1 is too new to hide it here.
  EXPECT_EQ(scan(merge(sources, 0)), "c=c0 ");
  EXPECT_EQ(scan(merge({}, 100)), "");
  EXPECT_EQ(scan(merge({{}, {}}, 100)), "");
}

TEST(DbIterator, StaysWithinItsBounds) {
  // The prefixes of "a" and "a\0" are equal, their order is not.
  const std::string a0("a\0", 2);
  const std::vector<Versions> sources = {{{"a", 1, "1"}, {"b", 1, "3"}},
                                         {{a0, 1, "2"}, {"c", 1, "4"}}};
  const auto values = [&](Bound lower, Bound upper) {
    DbIterator iterator = merge(sources, 9, lower, upper);
    std::string out;
    for (iterator.seek_to_first(); iterator.valid(); iterator.next()) out += iterator.value();
    return out;
  };
  EXPECT_EQ(values(Bound::unbounded(), Bound::unbounded()), "1234");
  EXPECT_EQ(values(Bound::included("a"), Bound::excluded("b")), "12");
  EXPECT_EQ(values(Bound::excluded("a"), Bound::included("b")), "23");
  EXPECT_EQ(values(Bound::excluded(a0), Bound::included("bb")), "3");
  // The range is inverted: the first entry from b on is already behind a, so the scan ends at
  // once.
  EXPECT_EQ(values(Bound::included("b"), Bound::excluded("a")), "");

  // A seek reads from below the lower bound.
  DbIterator iterator = merge(sources, 9, Bound::included("b"), Bound::unbounded());
  iterator.seek("a");
  EXPECT_FALSE(iterator.valid());
  iterator.settle();
  EXPECT_EQ(iterator.key(), "a");
  // The argument is a view of the iterator's own current key, which must survive the move.
  // Sequence 0 lands behind the only version of a, so a0 comes next.
  iterator.seek(iterator.key(), 0);
  iterator.settle();
  EXPECT_EQ(iterator.key(), a0);
}

// A scan that ends beside a purged range must not walk its tombstones.
TEST(DbIterator, LooksNoFurtherThanTheFirstKeyBehindItsRange) {
  Versions purged = {{"a", 1, "kept"}};
  for (int i = 0; i < 1000; ++i) purged.push_back({"b" + std::to_string(i), 2, "", 0, true});
  DbIterator::Sources sources{comparator_by_name("memcmp"), {}, nullptr};
  auto source = std::make_unique<ListIterator>(sources.comparator, purged);
  const ListIterator& list = *source;
  sources.iterators.push_back(std::move(source));
  DbIterator iterator = DbIterator::from_sources(std::move(sources), 9, 0, Bound::included("a"),
                                                 Bound::excluded("b"));
  iterator.seek_to_first();
  EXPECT_EQ(drain(iterator), "a=kept ");
  // One seek and one step reach the first tombstone, b0, which ends the scan; the limit leaves one
  // move to spare.
  EXPECT_LE(list.moves(), 3u);
}

TEST(DbIterator, EndsWithTheFirstErrorAndStaysThere) {
  for (const std::vector<Versions>& sources : std::vector<std::vector<Versions>>{
           {{{"a", 1, "1"}, {"c", 1, "3"}}, {{"b", 1, "2"}, {"d", 1, "broken"}}},
           {{{"a", 1, "1"}, {"b", 1, "2"}, {"c", 1, "unreadable"}}, {{"d", 1, "4"}}},
       }) {
    DbIterator iterator = merge(sources, 9);
    iterator.seek_to_first();
    EXPECT_TRUE(drain(iterator).starts_with("a=1 b=2 ")) << iterator.status()->to_string();
    ASSERT_TRUE(iterator.status());
    // Seeking again does not clear the error: settle() returns before it looks at an entry.
    iterator.seek_to_first();
    EXPECT_FALSE(iterator.valid());
    EXPECT_TRUE(iterator.status());
  }
  // b is readable, but an error in one source ends the whole scan instead of silently leaving out
  // a key.
  EXPECT_EQ(scan(merge({{{"a", 1, "broken"}}, {{"b", 1, "2"}}}, 9)), "corruption: broken");
}

TEST(DbIterator, AgreesWithAModel) {
  const uint32_t seed = std::random_device{}();
  SCOPED_TRACE(testing::Message() << "seed " << seed);
  std::mt19937 random(seed);
  for (int round = 0; round < 2000; ++round) {
    const char* const comparator = round % 4 == 0 ? "reverse" : "memcmp";
    const auto order = comparator_by_name(comparator);
    // Half of the keys share eleven leading bytes, more than a 64-bit key prefix can hold, so only
    // a full comparison tells them apart. Short lengths and three byte values make keys repeat and
    // collect several versions.
    const auto random_key = [&] {
      std::string key = random() % 2 == 0 ? "long prefix" : "";
      for (size_t length = random() % 4; length != 0; --length)
        key += static_cast<char>(random() % 3);
      return key;
    };
    std::vector<Versions> sources(random() % 7);
    const auto less = [&](const std::string& a, const std::string& b) {
      return order->compare(a, b) < 0;
    };
    std::map<std::string, std::map<uint64_t, Version>, decltype(less)> model(less);
    // Without a source there is nowhere to write, and the modulo below would divide by zero.
    const uint64_t writes = sources.empty() ? 0 : random() % 80;
    for (uint64_t sequence = 1; sequence <= writes; ++sequence) {
      const Version version{random_key(), sequence, "v" + std::to_string(sequence),
                            static_cast<int64_t>(random() % 3 * 100), random() % 4 == 0};
      model[version.key][sequence] = version;
      for (size_t copies = 1 + random() % 2; copies != 0; --copies) {
        Versions& source = sources[random() % sources.size()];
        // Both copies may pick the same source. Sequences rise, so a look at the last entry is
        // enough to keep a source free of duplicates.
        if (source.empty() || source.back().sequence != sequence) source.push_back(version);
      }
    }
    const uint64_t read_seq = random() % 80;
    const std::string from = random_key();
    const std::string to = random_key();
    const Bound lower{static_cast<Bound::Kind>(random() % 3), from};
    const Bound upper{static_cast<Bound::Kind>(random() % 3), to};
    std::string expected;
    for (const auto& [key, versions] : model) {
      const int after_lower = order->compare(key, from);
      const int before_upper = order->compare(to, key);
      if (lower.kind != Bound::Kind::Unbounded &&
          (after_lower < 0 || (after_lower == 0 && lower.kind == Bound::Kind::Excluded)))
        continue;
      if (upper.kind != Bound::Kind::Unbounded &&
          (before_upper < 0 || (before_upper == 0 && upper.kind == Bound::Kind::Excluded)))
        continue;
      // Steps back from the first version that is too new: with sequences 3 and 7 and a read
      // sequence of 5, upper_bound finds 7 and the one before it is 3.
      auto newest = versions.upper_bound(read_seq);
      if (newest == versions.begin()) continue;
      const Version& version = (--newest)->second;
      // The newest visible version decides alone, without falling back to an older one. Of the
      // expiries 0, 100 and 200 only 100 has passed at the default time of 100.
      if (version.tombstone || version.expiry == 100) continue;
      expected += key + "=" + version.value + " ";
    }
    ASSERT_EQ(scan(merge(sources, read_seq, lower, upper, comparator)), expected);
  }
}

}  // namespace
}  // namespace peladb
