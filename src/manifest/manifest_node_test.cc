/*
 * Checks the node format from three sides: exact bytes for each version, refusal of damaged input,
 * and the bounds on sizes and counts. The helpers decode() and error_of() hash the given bytes
 * themselves, so that altered input gets past the digest check and reaches the parser.
 * sample_leaf() supplies the node that the round trip and the damage tests share.
 */
#include "manifest/manifest_node.h"

#include <random>

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/hash.h"

namespace korvel::manifest {
namespace {

using namespace std::string_literals;

Result<ManifestNode> decode(std::string_view bytes) {
  return ManifestNode::decode(bytes, base::blake3(bytes));
}

// An empty result means that the bytes were decoded.
std::string error_of(std::string_view bytes) {
  const auto node = decode(bytes);
  return node ? "" : node.error().message();
}

ManifestNode sample_leaf() {
  ManifestNode::Leaf leaf;
  // Every word has a different value, so that two fields swapped on one side only would show.
  leaf.segments.push_back({.segment = 1,
                           .bucket = 2,
                           .reserved = {3, 4, 5},
                           .publisher_value = 6,
                           .doc_count = 7,
                           .writer_epoch = 8,
                           .bundle = base::blake3("bundle"),
                           .record = "record"});
  // The opposite case: the largest slot number, no bundle and an empty record.
  leaf.segments.push_back(LeafSegment{.segment = UINT64_MAX, .bundle = std::nullopt, .record = ""});
  // A name outside ASCII, an empty name and a blob that contains a NUL. The s suffix keeps that
  // NUL, at which a plain literal would end.
  leaf.parts.push_back({{"größe", ""}, "blob\0"s});
  return {leaf};
}

TEST(ManifestNode, KeepsItsFormat) {
  // A default node holds the first alternative, an empty index: version 3, tag 1 and a count of
  // eight zero bytes.
  EXPECT_EQ(ManifestNode{}.encode(), "\x03\x01\0\0\0\0\0\0\0\0"s);

  const ManifestNode index{ManifestNode::Index{{{1, base::blake3("a")}, {2, base::blake3("b")}}}};
  // Version, tag and count take 10 bytes, each child 8 for its bucket and 32 for its digest.
  EXPECT_EQ(index.encode().size(), 10 + 2 * 40);
  for (const ManifestNode& node : {ManifestNode{}, index, sample_leaf()})
    EXPECT_EQ(decode(node.encode()).value(), node);

  // One entry with eight words and the record "r", as each version writes it.
  std::string words = "\x01\0\0\0\0\0\0\0"s;
  for (uint64_t word = 1; word <= 8; ++word) base::put_le64(words, word);
  const std::string record = "\x01\0\0\0\0\0\0\0r"s;
  const std::string no_parts(8, '\0');
  const ManifestNode expected{
      ManifestNode::Leaf{{{1, 2, {3, 4, 5}, 6, 7, 8, std::nullopt, "r"}}, {}}};
  // Version 1 has neither flag nor parts, version 2 adds the flag byte, version 3 also the part
  // count. All three must give the same node.
  EXPECT_EQ(decode("\x01\x02" + words + record).value(), expected);
  EXPECT_EQ(decode("\x02\x02" + words + "\0"s + record).value(), expected);
  EXPECT_EQ(decode("\x03\x02" + words + "\0"s + record + no_parts).value(), expected);
  EXPECT_EQ(expected.encode(), "\x03\x02" + words + "\0"s + record + no_parts);
  EXPECT_EQ(error_of("\x02\x02" + words + "\x02" + record),
            "corrupt manifest node: unknown bundle flag 2");
}

TEST(ManifestNode, RefusesWhatIsNotANode) {
  const ManifestNode node = sample_leaf();
  const std::string bytes = node.encode();
  // Empty bytes would also be refused as truncated. The mismatch shows that the digest is checked
  // first.
  const auto other = ManifestNode::decode("", base::blake3("x"));
  ASSERT_FALSE(other);
  EXPECT_EQ(other.error().message(), "manifest node digest mismatch: expected " +
                                         base::blake3("x").to_hex() + ", got " +
                                         base::blake3("").to_hex());

  const std::string truncated = "corrupt manifest node: truncated manifest node";
  // Every proper prefix must fail as truncated, because each count and length announces what has
  // to follow.
  for (size_t length = 0; length < bytes.size(); ++length)
    EXPECT_EQ(error_of(bytes.substr(0, length)), truncated) << length;
  EXPECT_EQ(error_of(bytes + "x"), "corrupt manifest node: trailing manifest-node bytes");
  EXPECT_EQ(error_of("\x04\x01"), "corrupt manifest node: unknown manifest-node version 4");
  EXPECT_EQ(error_of("\x03\x03"), "corrupt manifest node: unknown manifest-node tag 3");
  // A count of 2^64 - 1 without any child must end as a refusal and not as a huge reservation.
  EXPECT_EQ(error_of("\x03\x01\xff\xff\xff\xff\xff\xff\xff\xff"), truncated);

  // The fixed seed makes a failure repeatable by its index.
  std::mt19937 random(1);
  for (int i = 0; i < 2000; ++i) {
    std::string damaged = bytes;
    // The XOR value lies between 1 and 255, so the byte really changes.
    damaged[random() % damaged.size()] ^= static_cast<char>(1 + random() % 255);
    const auto read = decode(damaged);
    // Damage may still give a valid node, for example in a count of documents. It must then
    // survive encoding, so that no changed byte goes unnoticed.
    EXPECT_TRUE(!read || read->encode() == damaged) << i;
  }
}

TEST(ManifestNode, BoundsWhatANodeMayHold) {
  const auto with_record = [](size_t length) {
    return ManifestNode{
        ManifestNode::Leaf{{LeafSegment{.bundle = {}, .record = std::string(length, 'r')}}, {}}};
  };
  const auto with_parts = [](std::vector<PartRecord> parts) {
    return ManifestNode{ManifestNode::Leaf{{}, std::move(parts)}};
  };
  const std::string prefix = "corrupt manifest node: ";
  // encode() checks no bounds, which lets these cases build nodes that are too large. Where a
  // limit appears twice, the first case sits exactly on it and must pass, the second is one past
  // it.
  const std::pair<ManifestNode, std::string> cases[] = {
      {with_record(1'048'576), ""},
      {with_record(1'048'577),
       prefix + "segment record of 1048577 bytes exceeds the 1048576-byte bound"},
      {with_parts(std::vector<PartRecord>(4096)), ""},
      {with_parts(std::vector<PartRecord>(4097)),
       prefix + "part-record count 4097 exceeds the bound"},
      {with_parts({{std::vector<std::string>(4097), ""}}),
       prefix + "object-name count 4097 exceeds the bound"},
      {with_parts({{{std::string(4096, 'n')}, ""}}), ""},
      {with_parts({{{std::string(4097, 'n')}, ""}}),
       prefix + "object name of 4097 bytes exceeds the bound"},
      {with_parts({{{"\xff"}, ""}}), prefix + "object name is not UTF-8"},
      {with_parts({{{}, std::string(1'048'577, 'b')}}),
       prefix + "part blob of 1048577 bytes exceeds the bound"},
  };
  for (const auto& [node, expected] : cases) EXPECT_EQ(error_of(node.encode()), expected);
}

}  // namespace
}  // namespace korvel::manifest
