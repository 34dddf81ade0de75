/*
 * Puts random entries into a PackedTerms and into a std::map side by side, and checks that
 * look-ups in the first agree with the second. From time to time the table has to forget some of
 * its terms, and the map then loses the same ones. A failure can be repeated from the seed in the
 * trace, since every choice comes from one generator.
 */
#include "storage/database/packed_terms.h"

#include <algorithm>
#include <map>
#include <random>
#include <string>

#include <gtest/gtest.h>

#include "storage/database/kept_postings.h"

namespace korvel::storage {
namespace {

using Words = std::vector<uint32_t>;

class Random {
 public:
  explicit Random(uint32_t seed) : engine_(seed) {}
  uint32_t operator()() { return static_cast<uint32_t>(engine_()); }

 private:
  std::mt19937 engine_;
};

Words words_of(std::span<const uint32_t> words) { return {words.begin(), words.end()}; }

// Compares only the parts that were asked for; of the others nothing is expected. A failed ASSERT
// leaves just this function, and the loop of the test then stops at HasFailure().
void expect_same(const TermEntry& found, const TermEntry& expected, TermPart wanted) {
  ASSERT_EQ(found.absent, expected.absent);
  if (expected.absent) return;
  EXPECT_EQ(found.term_id, expected.term_id);
  EXPECT_EQ(found.document_frequency, expected.document_frequency);
  EXPECT_EQ(found.bound_blocks_read, expected.bound_blocks_read);
  if (wanted == TermPart::BoundBlocks || wanted == TermPart::All) {
    ASSERT_EQ(found.bound_blocks != nullptr, expected.bound_blocks != nullptr);
    if (found.bound_blocks != nullptr) {
      EXPECT_EQ(*found.bound_blocks, *expected.bound_blocks);
    }
  }
  if (wanted == TermPart::Postings || wanted == TermPart::All) {
    ASSERT_EQ(found.postings != nullptr, expected.postings != nullptr);
    if (found.postings == nullptr) return;
    const algebra::PostingList list = found.postings->view();
    const algebra::PostingList expected_list = expected.postings->view();
    EXPECT_EQ(words_of(list.docnos), words_of(expected_list.docnos));
    EXPECT_EQ(words_of(list.offsets), words_of(expected_list.offsets));
    EXPECT_EQ(words_of(list.positions), words_of(expected_list.positions));
  }
}

// Mostly short lists, as in a small segment, but also some that are not packed.
TermEntry random_entry(Random& random) {
  TermEntry entry;
  entry.absent = random() % 20 == 0;
  if (entry.absent) return entry;
  entry.term_id = random();
  entry.document_frequency = random() % 20 == 0 ? random() % 300 : 1 + random() % 9;
  entry.bound_blocks_read = random() % 4 == 0;
  // A quarter of the entries whose blocks were read have none: the flag is set and the pointer
  // null. A vector may also be empty behind a pointer that is not null.
  if (entry.bound_blocks_read && random() % 4 != 0) {
    std::vector<index::BoundBlock> blocks(random() % 20 == 0 ? random() % 100 : random() % 3);
    for (index::BoundBlock& block : blocks) block = {random(), random(), 3, random() % 900, 0};
    entry.bound_blocks = std::make_shared<const std::vector<index::BoundBlock>>(std::move(blocks));
  }
  if (random() % 3 == 0) return entry;

  Words docnos;
  // One more than there are documents: two with 2 and 3 positions give {0, 2, 5}, and document i
  // owns the positions from offsets[i] up to offsets[i + 1].
  Words offsets = {0};
  Words positions;
  uint32_t docno = random() % 1000;
  for (uint64_t i = 0; i < entry.document_frequency; ++i) {
    docnos.push_back(docno);
    // At least 1, so docnos ascend strictly. At most 299 steps of 10'000'000 after a start below
    // 1000 stay under 2^32.
    docno += 1 + (random() % 100 == 0 ? random() % 10'000'000 : random() % 50);
    uint32_t position = 0;
    // Stored positions may repeat.
    for (uint64_t left = 1 + random() % 3; left > 0; --left)
      positions.push_back(position += random() % 500);
    offsets.push_back(static_cast<uint32_t>(positions.size()));
  }
  const auto postings = std::make_shared<const KeptPostings>(docnos, offsets, positions.size());
  if (random() % 2 == 0) postings->set_positions(positions);
  entry.postings = postings;
  return entry;
}

TEST(PackedTerms, GiveBackWhatWasPutAndForgetOnlyWhatTheyMust) {
  const auto seed = std::random_device()();
  SCOPED_TRACE(seed);
  Random random(seed);
  PackedTerms terms;
  std::map<std::string, TermEntry> model;
  const auto check = [&](const std::string& term, TermPart wanted) {
    const auto found = terms.find(term, wanted);
    const auto known = model.find(term);
    ASSERT_EQ(found.has_value(), known != model.end()) << term;
    if (found) expect_same(*found, known->second, wanted);
  };
  for (int step = 0; step < 30'000 && !testing::Test::HasFailure(); ++step) {
    std::string term = std::to_string(random() % 3000);
    // The terms "0" to "9" become 201 bytes long. Their short forms are never put, so the look-ups
    // by number below do not count as uses of the long ones.
    if (term.size() == 1) term.append(200, 'x');
    if (random() % 2 == 0) {
      model[term] = random_entry(random);
      terms.put(term, model[term]);
    } else {
      check(term, static_cast<TermPart>(random() % 4));
    }
    if (step % 5000 != 4999) continue;

    // What was used is spared at first.
    for (int i = 0; i < 3000; ++i) terms.find(std::to_string(i), TermPart::None);
    const uint64_t size_bytes = terms.size_bytes();
    terms.forget(size_bytes / 3);
    for (const auto& [known, entry] : model) {
      // The long terms may be gone already, as they were not looked up just before.
      if (known.size() < 200) check(known, TermPart::All);
    }
    // The look-ups above were uses again: only the second round finds terms to drop.
    terms.forget(size_bytes / 3);
    terms.forget(size_bytes / 3);
    // With 900 bytes before, at most 600 may be left, but more than 300: it must stop once it has
    // freed enough.
    EXPECT_LE(terms.size_bytes(), size_bytes - size_bytes / 3);
    EXPECT_GT(terms.size_bytes(), size_bytes / 3);
    std::erase_if(model, [&](const auto& known) {
      return !terms.find(known.first, TermPart::None).has_value();
    });
  }
  for (const auto& [term, entry] : model) check(term, TermPart::All);
  // The first round may only take back the marks of the look-ups above; the second spares nothing.
  terms.forget(terms.size_bytes());
  terms.forget(terms.size_bytes());
  EXPECT_EQ(terms.size_bytes(), 0U);
  EXPECT_FALSE(terms.find("1", TermPart::None));
}

}  // namespace
}  // namespace korvel::storage
