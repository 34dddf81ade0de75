// The storage database on a shared tier: what publishing one more segment costs beside 1 and beside
// 100 other partitions, and what a blank database asks of an S3 service up to its first record.
// Then a whole blank node on S3, with mounted tables and with fetched bundles: its time from the
// start to its first hit, and its requests. The service is in this process, and has no latency.
//
// The directories lie under TMPDIR; put that on the disk that is to be measured.

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "base/testing/temp_dir.h"
#include "index/testing/natural_text.h"
#include "node.h"
#include "objstore/testing/s3_test_server.h"
#include "peladb/ingestion.h"
#include "peladb/part.h"
#include "peladb/testing/s3_settings.h"
#include "s3_variables.h"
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

constexpr uint64_t SEGMENTS = 8;
constexpr uint64_t SEGMENT_TEXTS = 4096;
constexpr size_t TEXT_BYTES = 430;

// An S3 bucket into which a node with the shared tier has sealed all its texts.
struct FilledBucket {
  FilledBucket() {
    const tests::Node writer(node_config(/*shared_tier=*/true));
    tests::must(writer.client().create_namespace("name: 'docs'"));
    for (uint64_t segment = 0; segment < SEGMENTS; ++segment) {
      v1::WriteRequest request;
      request.set_namespace_("docs");
      for (uint64_t i = segment * SEGMENT_TEXTS; i < (segment + 1) * SEGMENT_TEXTS; ++i) {
        v1::Document& document = *request.add_documents();
        document.set_doc_id(fmt::format("doc-{}", i));
        document.set_text(index::natural_text(i, TEXT_BYTES));
      }
      tests::must(writer.client().write(request));
    }
    if (!tests::eventually([&] { return writer.gauge("tail_docs") == 0; }))
      throw std::runtime_error("not sealed");
  }

  tests::NodeConfig node_config(bool shared_tier) const {
    tests::NodeConfig config{.bucket_url = "s3://" + server.config().bucket,
                             .flags = {"--seal-threshold", std::to_string(SEGMENT_TEXTS)},
                             .settings = {{"storage.replication_factor", "0"}},
                             .variables = tests::s3_variables(server.config())};
    if (shared_tier) config.flags.push_back("--shared-tier");
    return config;
  }

  // Since the last call; heartbeats and roots don't count.
  double take_data_requests() {
    return static_cast<double>(
        std::ranges::count_if(server.take_requests(), [](const std::string& request) {
          return request.contains("/parts/") || request.contains("/segments/");
        }));
  }

  objstore::S3TestServer server;
};

// A common word, a middling one and a rare one; others for each `number`.
void query(const tests::Node& node, uint64_t number) {
  v1::QueryRequest request;
  request.set_namespace_("docs");
  for (const uint64_t rank : {50, 1'000, 20'000})
    request.add_terms(index::natural_word(rank + number));
  if (tests::must(node.client().query(request)).hits().empty()) throw std::runtime_error("no hit");
}

void blank_node_first_hit(benchmark::State& state) {
  static FilledBucket bucket;
  tests::Node node(bucket.node_config(/*shared_tier=*/state.range(0) != 0));
  node.wipe();
  bucket.take_data_requests();
  for (auto _ : state) {
    node.start();
    state.counters["start_requests"] = bucket.take_data_requests();
    query(node, 0);
  }
  state.counters["cold_query_requests"] = bucket.take_data_requests();
  query(node, 1);
  state.counters["next_query_requests"] = bucket.take_data_requests();
  state.counters["bundles"] = static_cast<double>(node.counter("hydrations_s3_total"));
}
BENCHMARK(blank_node_first_hit)
    ->ArgName("mounted")
    ->Arg(1)
    ->Arg(0)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
