/*
 * Derives the averages of a snapshot from token sums and turns snapshots into bytes and back.
 * Writing uses the newer form only, while parsing also takes the older one, which has just the
 * three figures that both share.
 */
#include "server/bucket/statistics_snapshot.h"

#include <bit>

#include "base/bytes.h"

namespace korvel::server {
namespace {

constexpr std::string_view MAGIC_V1 = "QXSTATS1";
constexpr std::string_view MAGIC = "QXSTATS2";
constexpr uint16_t FORMAT_VERSION = 2;

double average_or(double fallback, uint64_t total, uint64_t count) {
  // No tokens also means the fallback, so an average is never 0.
  if (total == 0 || count == 0) return fallback;
  return static_cast<double>(total) / static_cast<double>(count);
}

// The part that both forms have.
bool read_figures(base::ByteReader& reader, StatsSnapshot& snapshot) {
  uint64_t doc_len_bits = 0;
  uint64_t passage_len_bits = 0;
  if (!reader.read_le64(snapshot.doc_count) || !reader.read_le64(doc_len_bits) ||
      !reader.read_le64(passage_len_bits)) {
    return false;
  }
  // Averages travel as their bit patterns, so they come back exactly as they were.
  snapshot.avg_doc_len = std::bit_cast<double>(doc_len_bits);
  snapshot.avg_passage_len = std::bit_cast<double>(passage_len_bits);
  return true;
}

}  // namespace

StatsSnapshot StatsSnapshot::of(const StatsSums& sums, uint64_t segment_count) {
  // 300 tokens in 4 documents give 75.0. Without passages the passage average is 75.0 as well, and
  // without documents both are 1.0 in that case.
  const double avg_doc_len = average_or(1.0, sums.total_len, sums.doc_count);
  return {.doc_count = sums.doc_count,
          .avg_doc_len = avg_doc_len,
          .avg_passage_len = average_or(avg_doc_len, sums.passage_total, sums.passage_count),
          .segment_count = segment_count};
}

std::string encode_stats_snapshot(const StatsSnapshot& snapshot) {
  std::string out(MAGIC);
  base::put_le16(out, FORMAT_VERSION);
  base::put_u8(out, snapshot.flag);
  base::put_le64(out, snapshot.doc_count);
  base::put_le64(out, std::bit_cast<uint64_t>(snapshot.avg_doc_len));
  base::put_le64(out, std::bit_cast<uint64_t>(snapshot.avg_passage_len));
  base::put_le64(out, snapshot.segment_count);
  return out;
}

std::optional<StatsSnapshot> parse_stats_snapshot(std::string_view bytes) {
  base::ByteReader reader(bytes);
  std::string_view magic;
  if (!reader.read_bytes(MAGIC.size(), magic)) return std::nullopt;
  StatsSnapshot snapshot;
  // A truncated older form falls through to the next test, where its magic does not match, and
  // yields none.
  if (magic == MAGIC_V1 && read_figures(reader, snapshot)) return snapshot;
  uint8_t flag = 0;
  // The magic alone selects the form; the version is stepped over.
  if (magic != MAGIC || !reader.skip(sizeof(FORMAT_VERSION)) || !reader.read_u8(flag) ||
      !read_figures(reader, snapshot) || !reader.read_le64(snapshot.segment_count)) {
    return std::nullopt;
  }
  snapshot.flag = flag == 1;
  return snapshot;
}

}  // namespace korvel::server
