#include "server/testing/unit_fixture.h"

#include <atomic>
#include <utility>

#include "base/assert.h"
#include "storage/testing/sample_segment.h"

namespace korvel::server {
namespace {

std::string unused_namespace_name() {
  static std::atomic<uint64_t> made = 0;
  return "units" + std::to_string(++made);
}

// For what only a broken fixture can make fail.
template <typename T, typename Error>
T must(std::expected<T, Error> result) {
  if (!result) ADD_FAILURE() << result.error().message();
  KORVEL_ASSERT(result.has_value(), "the fixture's own steps succeed");
  return *std::move(result);
}

index::IndexSegment index_in_given_order(std::span<const index::IndexDocument> documents,
                                         uint32_t analyzer_version) {
  std::vector<index::IndexDocument> numbered(documents.begin(), documents.end());
  for (uint64_t i = 0; i < numbered.size(); ++i) numbered[i].identity = {0, i};
  index::IndexSegment segment = index::SegmentBuilder::build(std::move(numbered), analyzer_version);
  for (size_t i = 0; i < documents.size(); ++i) segment.docs[i].identity = documents[i].identity;
  return segment;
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
    std::span<const index::IndexDocument> documents) {
  const index::IndexSegment segment = index_in_given_order(documents, analyzer_version_);
  const storage::PreparedBase base = storage::prepare_sample(segment);
  return records_.emplace_back(
      must(storage::materialize_base(db_, namespace_name_, records_.size(), base)).record);
}

void UnitFixture::set_tail(std::span<const index::IndexDocument> documents) {
  tail_ = nullptr;
  if (documents.empty()) return;
  tail_ = std::make_shared<const TailIndex>(index::SegmentBuilder::build(
      std::vector(documents.begin(), documents.end()), analyzer_version_));
}

OpenUnits UnitFixture::open() const {
  OpenUnits opened;
  for (const storage::SegmentRecord& record : records_) {
    opened.units.emplace_back(must(storage::SegmentReader::open(db_, record.segment)), record);
  }
  if (tail_ != nullptr) opened.units.emplace_back(tail_);
  return opened;
}

}  // namespace korvel::server
