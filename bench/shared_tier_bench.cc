// The storage database on a shared tier: what publishing one more segment costs beside 1 and beside
// 100 other partitions, and what a blank database asks of an S3 service up to its first record.
//
// The directories lie under TMPDIR; put that on the disk that is to be measured.

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>

#include "base/temp_dir.h"
#include "objstore/testing/s3_test_server.h"
#include "peladb/ingestion.h"
#include "peladb/part.h"
#include "peladb/testing/s3_settings.h"
#include "storage/database/storage_db.h"
#include "storage/format/segment_keys.h"

namespace {

using namespace korvel;
using storage::StorageDb;

constexpr uint32_t RECORDS = 1000;  // of a segment in each of two families

storage::SegmentRef segment_of(uint64_t partition) { return {"docs", partition, 1}; }

void store_segment(StorageDb& db, uint64_t partition) {
  const storage::keys::SegmentPrefix prefix(segment_of(partition));
  std::vector<peladb::Ingestion> ingestions;
  for (const peladb::ColumnFamilyRef& family : {db.cf().d_doc, db.cf().t_post}) {
    auto& ingestion = ingestions.emplace_back(db.engine().begin_ingestion(family).value());
    for (uint32_t docno = 0; docno < RECORDS; ++docno)
      ingestion.put(storage::keys::document_key(prefix, docno), std::string(200, 'v')).value();
  }
  peladb::Ingestion::finish_all(ingestions).value();
}

uint64_t bytes_below(const std::string& directory) {
  uint64_t bytes = 0;
  for (const auto& file : std::filesystem::recursive_directory_iterator(directory))
    if (file.is_regular_file()) bytes += file.file_size();
  return bytes;
}

void publish_segment(benchmark::State& state) {
  const base::TempDir dir;
  const storage::SharedTierSetting tier{.name = "cas", .prefix = dir.file("parts")};
  const auto db = StorageDb::open({.directory = dir.file("db"), .shared_tier = tier}).value();
  uint64_t partition = 0;
  for (; partition < static_cast<uint64_t>(state.range(0)); ++partition) {
    store_segment(*db, partition);
    db->publish_partition("docs", partition, "cas").value();
  }
  const uint64_t bytes_before = bytes_below(tier.prefix);
  for (auto _ : state) {
    store_segment(*db, partition);
    db->publish_partition("docs", partition++, "cas").value();
  }
  state.counters["uploaded_bytes"] =
      benchmark::Counter(static_cast<double>(bytes_below(tier.prefix) - bytes_before),
                         benchmark::Counter::kAvgIterations);
}
BENCHMARK(publish_segment)
    ->ArgName("others")
    ->Arg(1)
    ->Arg(100)
    ->Iterations(5)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void mount_and_read(benchmark::State& state) {
  objstore::S3TestServer server;
  const base::TempDir dir;
  const storage::SharedTierSetting tier{
      .name = "cas", .prefix = "parts", .object_store = peladb::s3_settings(server.config())};
  const auto writer =
      StorageDb::open({.directory = dir.file("writer"), .shared_tier = tier}).value();
  store_segment(*writer, 0);
  const std::vector<peladb::PartManifest> manifests =
      writer->publish_partition("docs", 0, "cas").value();
  const auto blank = StorageDb::open({.directory = dir.file("blank"), .shared_tier = tier}).value();
  const auto requests = [&] { return static_cast<double>(server.take_requests().size()); };
  const auto read = [&](uint32_t docno) {
    blank->read(blank->cf().d_doc, storage::keys::document_key(segment_of(0), docno))
        .value()
        .value();
  };
  requests();
  for (auto _ : state) {
    blank->mount_partition("docs", 0, manifests, "cas").value();
    state.counters["mount_requests"] = requests();
    read(0);
    state.counters["first_read_requests"] = requests();
  }
  read(RECORDS - 1);
  state.counters["next_read_requests"] = requests();
}
BENCHMARK(mount_and_read)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
