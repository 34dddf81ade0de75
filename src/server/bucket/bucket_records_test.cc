// The stored forms of the bucket's small objects.

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/hash.h"
#include "base/hex.h"
#include "server/bucket/node_record.h"
#include "server/bucket/quarantine_record.h"
#include "server/bucket/statistics_snapshot.h"
#include "server/bucket/tombstone.h"
#include "server/bucket/wal_object.h"
#include "server/testing/bucket_fixture.h"
#include "storage/testing/damaged_values.h"

namespace korvel::server {
namespace {

std::string with_trailer(const std::string& body) {
  return body + std::string(base::blake3(body).view());
}

TEST(WalObject, HasItsStoredForm) {
  const std::string empty = encode_wal_object(1, 0, {});
  EXPECT_EQ(empty.size(), 58u);
  EXPECT_EQ(empty, with_trailer("QXWAL1\x01" + std::string(19, '\0')));
  EXPECT_TRUE(must(decode_wal_object(empty)).batches.empty());

  const std::string bytes = encode_wal_object(7, 9, std::vector<std::string>{"one", "", "three"});
  const WalObject object = must(decode_wal_object(bytes));
  EXPECT_EQ(object.epoch, 7u);
  EXPECT_EQ(object.seq, 9u);
  EXPECT_EQ(object.batches, (std::vector<std::string_view>{"one", "", "three"}));

  storage::decode_damaged(bytes, [&](std::string_view damaged) {
    EXPECT_EQ(decode_wal_object(damaged).has_value(), damaged == bytes);
    return damaged == bytes;
  });
  // Past the trailer's protection.
  storage::decode_damaged(bytes.substr(0, bytes.size() - 32), [](std::string_view body) {
    return decode_wal_object(with_trailer(std::string(body))).has_value();
  });
}

TEST(WalObject, NamesWhatIsWrong) {
  const auto framed = [](uint32_t batch_count, const std::string& batches) {
    std::string body = "QXWAL1" + std::string(16, '\0');
    base::put_le32(body, batch_count);
    return with_trailer(body + batches);
  };
  const std::pair<std::string, std::string> cases[] = {
      {framed(0, "").substr(0, 57), "header"},
      {framed(0, "") + 'x', "digest trailer"},
      {framed(65'537, std::string(65'537 * 8, '\0')), "batch count over limit"},
      {framed(1, "1234567"), "truncated batch length"},
      {framed(1, std::string(8, '\xFF')), "batch overruns the object"},
      {framed(0, "x"), "trailing bytes"},
  };
  for (const auto& [bytes, reason] : cases)
    EXPECT_EQ(failure_of(decode_wal_object(bytes)), "internal: corrupt WAL object: " + reason);
}

TEST(StatsSnapshot, HasItsStoredForms) {
  EXPECT_EQ(base::hex_string(encode_stats_snapshot(StatsSnapshot::of({}, 0))),
            "51585354415453320200000000000000000000"
            "000000000000f03f000000000000f03f0000000000000000");
  EXPECT_EQ(StatsSnapshot::of({4, 10, 0, 0}, 3), (StatsSnapshot{false, 4, 2.5, 2.5, 3}));

  const StatsSnapshot snapshot = StatsSnapshot::of({4, 10, 8, 10}, 3);
  const std::string bytes = encode_stats_snapshot(snapshot);
  EXPECT_EQ(parse_stats_snapshot(bytes), (StatsSnapshot{false, 4, 2.5, 1.25, 3}));
  const std::string older = "QXSTATS1" + bytes.substr(11, 24);
  EXPECT_EQ(parse_stats_snapshot(older), (StatsSnapshot{false, 4, 2.5, 1.25, 0}));
  for (const std::string& good : {bytes, older})
    storage::decode_damaged(good, [](auto text) { return parse_stats_snapshot(text).has_value(); });
}

TEST(Tombstone, HasItsStoredForm) {
  const std::string bytes = Tombstone{7, 258}.encode();
  EXPECT_EQ(base::hex_string(bytes), "5158544f4d42310007000000000000000201000000000000");
  EXPECT_EQ(Tombstone::decode(bytes + "more"), (Tombstone{7, 258}));
  EXPECT_EQ(Tombstone::decode("X" + bytes.substr(1)), std::nullopt);
  storage::decode_damaged(bytes, [](auto text) { return Tombstone::decode(text).has_value(); });
}

TEST(QuarantineRecord, HasItsStoredForm) {
  using Record = BucketQuarantineRecord;
  EXPECT_EQ((Record{12, "c/i/x"}).encode(), "12\nc/i/x");
  EXPECT_EQ(quarantine_record_key({"c", "i"}, "c/i/x"),
            "c/i/gc/quarantine/v1/" + base::blake3("c/i/x").to_hex());
  EXPECT_EQ(Record::decode("+12\na\nb"), (Record{12, "a\nb"}));
  EXPECT_EQ(Record::decode("-1\n\xFF"), (Record{0, "\uFFFD"}));
  EXPECT_EQ(Record::decode("12"), std::nullopt);
}

TEST(NodeRecord, HasItsStoredForm) {
  const NodeRecord record{"a", {"query", "writer"}, "h:1", 5};
  const std::string text = "v=1\nnode=a\nwall_ms=5\nroles=query,writer\naddr=h:1\n";
  EXPECT_EQ(record.encode(), text);

  const std::pair<std::string, std::optional<NodeRecord>> cases[] = {
      {text, record},
      {"v=1\r\nnode=a\r\nwall_ms=+5\r\nroles=query,writer\r\naddr=h:1\r\nzone=b=c", record},
      {"v=2\nv=1\nnode=\nwall_ms=5\nroles=,, x,", NodeRecord{"", {" x"}, "", 5}},
      {"v=2\nnode=a\nwall_ms=5\n", std::nullopt},
      {"node=a\nwall_ms=5\n", std::nullopt},
      {"v=1\nwall_ms=5\n", std::nullopt},
      {"v=1\n\nnode=a\nwall_ms=5\n", std::nullopt},
      {"v=1\nnode=a\nwall_ms=-5\n", std::nullopt},
      {"v=1\nnode=a\nwall_ms=\n", std::nullopt},
      {"v=1\nnode=\xFF\nwall_ms=5\n", std::nullopt},
  };
  for (const auto& [bytes, expected] : cases)
    EXPECT_EQ(NodeRecord::parse(bytes), expected) << bytes;
  storage::decode_damaged("addr=h:1\nroles=a,b\nnode=a\nv=1\nwall_ms=5",
                          [](auto bytes) { return NodeRecord::parse(bytes).has_value(); });
}

}  // namespace
}  // namespace korvel::server
