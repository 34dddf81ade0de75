// Two nodes with directories of their own on one scripted bucket.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"

namespace korvel::server {

template <typename Kind, typename T>
bool fails_as(const Result<T>& result) {
  return !result && result.error().template is<Kind>();
}

// Their requests for the namespace "ns" begin with "put c/i/ns/ns/".
class TwoNodesTest : public BucketTest {
 protected:
  static constexpr const char* PUT_WAL = "put c/i/ns/ns/wal/";

  TestEngine start(std::string holder) {
    EngineOptions options = bucket_node_options(std::move(holder));
    options.merge_max_segments = 2;
    return TestEngine(std::move(options), {clock_, store_});
  }

  void let_leases_lapse() { clock_.advance(PAST_THE_LEASE); }
  // What a node finds that has nothing but the bucket.
  DocIds in_bucket(std::string_view name = "ns") { return start("fresh").exported_ids(name); }

  static Result<WriteAck> write_flushed(TestEngine& node, const DocIds& ids, std::string id = "") {
    WriteRequest request = sample_write("ns", ids, std::move(id));
    request.flush = true;
    return node->write(std::move(request));
  }
  static Result<WriteAck> write_vector(TestEngine& node, std::string id,
                                       std::vector<float> vector) {
    return node->write({"ns", {sample_document(std::move(id), std::move(vector))}});
  }
  static void write_segment(TestEngine& node, const DocIds& ids, const std::string& name = "ns") {
    node.write(name, ids);
    node.seal_all(name);
  }

  TestEngine a_ = start("a");
  TestEngine b_ = start("b");
};

}  // namespace korvel::server
