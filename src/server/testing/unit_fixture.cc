/*
 * Makes the units that a query runs on straight from documents: sealed segments stored in a
 * database, and a tail indexed in small runs. Segments pile up with each call while the tail is
 * replaced as a whole, and the schema is compiled from a few field declarations. Opening the units
 * reads the stored segments again, and the search target joins them with the tail's vectors, the
 * schema and the probers, which last across queries.
 */
#include "server/testing/unit_fixture.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include <gtest/gtest.h>

#include "server/testing/must.h"
#include "storage/read/segment_reader.h"
#include "storage/seal/segment_seal.h"
#include "vector/space/flat_index.h"

namespace korvel::server {
namespace {

// Gives "units1", "units2" and so on, so that fixtures sharing a database don't meet in one
// namespace. The counter is atomic because fixtures may be made on several threads.
std::string unused_namespace_name() {
  static std::atomic<uint64_t> made = 0;
  return "units" + std::to_string(++made);
}

// Builds with the stand-by identities {0, 0}, {0, 1} and so on, which ascend in the given order,
// then puts the true ones back. Documents given as {1, 7}, {1, 3} thus become docnos 0 and 1, with
// identities that descend.
index::IndexSegment index_in_given_order(std::span<const index::IndexDocument> documents,
                                         uint32_t analyzer_version) {
  std::vector<index::IndexDocument> numbered(documents.begin(), documents.end());
  for (uint64_t i = 0; i < numbered.size(); ++i) numbered[i].identity = {0, i};
  index::IndexSegment segment = index::SegmentBuilder::build(std::move(numbered), analyzer_version);
  for (size_t i = 0; i < documents.size(); ++i) segment.docs[i].identity = documents[i].identity;
  return segment;
}

// The first document with a vector sets the dimension. Documents without one are skipped, and a
// vector that the set refuses fails the test.
vector::VectorSet vectors_of(std::span<const index::IndexDocument> documents) {
  vector::VectorSet vectors(0);
  for (const index::IndexDocument& document : documents) {
    if (document.vector.empty()) continue;
    if (vectors.size() == 0)
      vectors = vector::VectorSet(static_cast<uint32_t>(document.vector.size()));
    EXPECT_TRUE(vectors.append({document.identity, std::nullopt}, document.vector));
  }
  return vectors;
}

}  // namespace

index::IndexDocument test_document(uint64_t position, std::string doc_id, std::string text) {
  index::IndexDocument document;
  document.identity = {1, position};
  document.text = std::move(text);
  document.fields.set(index::DOC_ID_FIELD, std::move(doc_id));
  return document;
}

UnitFixture::UnitFixture(storage::StorageDb& db, uint32_t analyzer_version)
    : db_(db), analyzer_version_(analyzer_version), namespace_name_(unused_namespace_name()) {}

const storage::SegmentRecord& UnitFixture::add_segment(
    std::span<const index::IndexDocument> documents, const TestChannels& channels) {
  // The count so far serves as the segment's number: 0 for the first. The records lie in a deque,
  // so the reference returned stays valid when more segments are added.
  return records_.emplace_back(must(storage::store_segment(
      db_, namespace_name_, records_.size(), index_in_given_order(documents, analyzer_version_),
      {.impacts = channels.impacts,
       .vectors = {.records = vectors_of(documents),
                   .ivf_min_vectors = channels.ivf_min_vectors}})));
}

void UnitFixture::set_tail(std::span<const index::IndexDocument> documents) {
  tail_ = nullptr;
  // The vectors go with the tail they came from; left behind, they would name documents that are
  // no longer in it.
  cells_ = {};
  if (documents.empty()) return;
  std::vector<index::IndexDocument> ordered(documents.begin(), documents.end());
  std::ranges::stable_sort(ordered, {}, &index::IndexDocument::identity);
  // Indexed in runs, as a node's tail is.
  std::vector<index::SharedRun> runs;
  // Each run takes one document more than the last, until they run out: 7 documents make runs of
  // 1, 2, 3 and 1. No run is empty, so the loop ends.
  for (std::span<const index::IndexDocument> rest = ordered; !rest.empty();
       rest = rest.subspan(runs.back()->reader.doc_count())) {
    const auto docs = rest.first(std::min<size_t>(rest.size(), 1 + runs.size()));
    runs.push_back(std::make_shared<const index::SegmentRun>(
        index::SegmentBuilder::build(std::vector(docs.begin(), docs.end()), analyzer_version_)));
    // A run without vectors gets no index, so there can be fewer vector indexes than runs.
    if (vector::VectorSet vectors = vectors_of(docs); vectors.size() > 0) {
      cells_.tail_vectors.push_back(std::make_shared<const vector::FlatVectorIndex>(
          must(vector::FlatVectorIndex::create(std::move(vectors), vector::VectorMetric::Cosine))));
    }
  }
  tail_ = std::make_shared<const index::JoinedSegment>(std::move(runs),
                                                       std::make_shared<index::RunTerms>());
}

void UnitFixture::set_schema(std::string_view fields) {
  schema_ = std::make_shared<const schema::Schema>(must(schema::Schema::compile(
      "document.proto", "syntax = \"proto3\"; message Document { " + std::string(fields) + " }")));
}

OpenUnits UnitFixture::open() const {
  OpenUnits opened;
  for (const storage::SegmentRecord& record : records_) {
    opened.units.emplace_back(must(storage::SegmentReader::open(db_, record.segment)), record);
  }
  // The tail comes last, behind the segments in the order they were added.
  if (tail_ != nullptr) opened.units.emplace_back(tail_);
  return opened;
}

SearchTarget UnitFixture::target(const OpenUnits& opened) const {
  return {.opened = opened,
          .probers = probers_,
          .cells = cells_,
          .schema = schema_,
          .analyzer_version = analyzer_version_};
}

Result<QueryOutcome> UnitFixture::run(const QueryParams& params) const {
  const OpenUnits opened = open();
  return run::run_on_units(target(opened), params);
}

}  // namespace korvel::server
