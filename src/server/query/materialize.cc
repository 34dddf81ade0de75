#include "server/query/materialize.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

#include "base/result.h"
#include "storage/read/segment_reader.h"

namespace korvel::server::run {
namespace {

// The first of a document's structures is the whole of it, which stands under no heading.
constexpr uint32_t WHOLE_DOCUMENT = 0;

struct Location {
  const QueryUnit* unit;
  uint32_t docno;
};

Result<Location> locate(std::span<const QueryUnit> units, const index::ScoredHit& hit) {
  if (hit.unit < units.size() && units[hit.unit].reader().identity(hit.docno) == hit.identity) {
    return Location{&units[hit.unit], hit.docno};
  }
  for (const QueryUnit& unit : units) {
    if (const auto docno = unit.docno_of_identity(hit.identity)) return Location{&unit, *docno};
  }
  return internal_failure(
      fmt::format("merged hit DocVersionId {{ region_id: {}, log_position: {} }} not found in any "
                  "unit — snapshot broke",
                  hit.identity.region_id, hit.identity.log_position));
}

}  // namespace

PassageRenderer::PassageRenderer(std::span<const std::string> terms)
    : terms_(terms.begin(), terms.end()) {
  std::ranges::sort(terms_);
}

std::vector<Passage> PassageRenderer::render(std::string_view text, uint32_t analyzer_version,
                                             std::vector<index::ScoredSection> sections) {
  index::analyze::analyze(analyzer_version, text, tokens_);
  std::vector<Passage> passages;
  passages.reserve(sections.size());
  for (index::ScoredSection& section : sections) {
    passages.push_back({.heading_path = std::move(section.heading_path),
                        .score = section.score,
                        .ordinal = section.section,
                        .span_start = section.first,
                        .span_end = section.last});
    cut(text, passages.back());
  }
  return passages;
}

void PassageRenderer::cut(std::string_view text, Passage& passage) const {
  // Positions count from 1.
  const size_t begin = std::max<size_t>(passage.span_start, 1) - 1;
  const size_t end = std::min<size_t>(passage.span_end, tokens_.size());
  if (begin >= end) return;
  const uint32_t offset = tokens_.start(begin);
  passage.text = text.substr(offset, tokens_.end(end - 1) - offset);
  for (size_t token = begin; token < end; ++token) {
    if (!std::ranges::binary_search(terms_, tokens_.text(token))) continue;
    passage.highlights.push_back({tokens_.start(token) - offset, tokens_.end(token) - offset});
  }
}

void fill_heading_paths(const QueryUnit& unit, uint32_t docno,
                        std::span<index::ScoredSection> sections) {
  const auto lacks_headings = [](const index::ScoredSection& section) {
    return section.section != WHOLE_DOCUMENT && section.heading_path.empty();
  };
  if (std::ranges::none_of(sections, lacks_headings)) return;
  std::vector<index::StructureSpan> stored;
  if (!unit.is_tail()) {
    if (auto read = unit.segment()->structure_instances(docno)) stored = *std::move(read);
  }
  const std::span<const index::StructureSpan> spans =
      unit.is_tail() ? unit.tail()->segment.structure.spans_of(docno) : stored;
  for (index::ScoredSection& section : sections) {
    if (!lacks_headings(section)) continue;
    section.heading_path = index::structure::heading_path(spans, section.section);
  }
}

Result<MaterializedHit> materialize_hit(std::span<const QueryUnit> units, index::ScoredHit hit,
                                        bool omit_fields, storage::TextSource* texts,
                                        PassageRenderer& renderer) {
  KORVEL_TRY(at, locate(units, hit));
  const QueryUnit& unit = *at.unit;
  const uint32_t docno = at.docno;
  MaterializedHit result{.identity = hit.identity, .score = hit.score};
  fill_heading_paths(unit, docno, hit.passages);
  bool lacks_text = !hit.passages.empty();
  const auto render = [&](std::string_view text) {
    result.passages =
        renderer.render(text, unit.reader().analyzer_version(), std::move(hit.passages));
    lacks_text = false;
  };
  KORVEL_TRY_VOID(unit.visit_document(
      docno, [&](const StoredFields& fields, std::optional<std::string_view> text) {
        result.doc_id = fields.doc_id();
        if (!omit_fields) result.fields = fields.copy();
        if (lacks_text && text) render(*text);
      }));
  if (lacks_text) {
    KORVEL_TRY(text, unit.stored_document(docno, texts));
    render(*text);
  }
  return result;
}

Result<std::vector<MaterializedHit>> materialize_hits(std::span<const QueryUnit> units,
                                                      std::span<const std::string> terms,
                                                      std::vector<index::ScoredHit> hits,
                                                      bool omit_fields,
                                                      storage::TextSource* texts) {
  PassageRenderer renderer(terms);
  std::vector<MaterializedHit> results;
  results.reserve(hits.size());
  for (index::ScoredHit& hit : hits) {
    KORVEL_TRY(result, materialize_hit(units, std::move(hit), omit_fields, texts, renderer));
    results.push_back(std::move(result));
  }
  return results;
}

}  // namespace korvel::server::run
