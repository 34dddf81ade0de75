/*
 * Turns ranked hits into answers with ids, fields and passages. Each hit is located in a unit, its
 * sections get their heading paths, its stored fields are copied, and the renderer cuts and
 * highlights passages from the text. One renderer serves all hits of a call and reuses its list of
 * tokens. The parts are charged to the request's budget as they are made, and a refused charge
 * ends the whole call.
 */
#include "server/query/materialize.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

#include "base/result.h"
#include "server/common/engine_call.h"
#include "storage/read/segment_reader.h"

namespace korvel::server::run {
namespace {

// The first of a document's structures is the whole of it, which stands under no heading.
constexpr uint32_t WHOLE_DOCUMENT = 0;

// What the parts of an answer take in memory beside their texts, here and in the message.
constexpr uint64_t STRING_BYTES = 64;
constexpr uint64_t PASSAGE_BYTES = 256;
constexpr uint64_t HIGHLIGHT_BYTES = 64;
constexpr uint64_t FIELD_BYTES = 192;
// One charge covers 4096 * 64 = 262144 bytes, so a passage with very many highlights is stopped
// while the list still grows.
constexpr size_t HIGHLIGHTS_PER_CHARGE = 4096;

// Of the tokens of a text that is all short words.
constexpr uint64_t TOKEN_BYTES_PER_TEXT_BYTE = 8;

struct Location {
  const QueryUnit* unit;
  uint32_t docno;
};

// The unit and docno in a hit are only a hint, believed when the identity found there agrees.
// Otherwise the units are searched in order by identity. The location points into `units`, which
// must outlive it.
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

Status copy_fields(const StoredFields& fields, bool only_id, base::RequestBudget& budget,
                   MaterializedHit& hit) {
  // Charged before anything is copied. An id of 10 bytes with fields of 200 costs 210, or just 10
  // when only the id is wanted.
  if (!budget.charge_answer(fields.doc_id().size() + (only_id ? 0 : fields.bytes())))
    return request_over();
  hit.doc_id = fields.doc_id();
  if (!only_id) hit.fields = fields.copy();
  // The number of fields is known only after the copy: three cost 3 * 192 = 576 more, and none
  // cost nothing.
  if (!budget.charge_answer(0, hit.fields.size() * FIELD_BYTES)) return request_over();
  return {};
}

}  // namespace

PassageRenderer::PassageRenderer(std::span<const std::string> terms, base::RequestBudget& budget)
    : terms_(terms.begin(), terms.end()), budget_(budget) {
  // cut() looks tokens up by binary search, which needs this order.
  std::ranges::sort(terms_);
}

Result<std::vector<Passage>> PassageRenderer::render(std::string_view text,
                                                     uint32_t analyzer_version,
                                                     std::vector<index::ScoredSection> sections) {
  // One pass over the text serves all its sections, since they refer to the same token positions.
  KORVEL_TRY_VOID(tokenize(text, analyzer_version));
  std::vector<Passage> passages;
  passages.reserve(sections.size());
  for (index::ScoredSection& section : sections) {
    passages.push_back({.heading_path = std::move(section.heading_path),
                        .score = section.score,
                        .ordinal = section.section,
                        .span_start = section.first,
                        .span_end = section.last});
    KORVEL_TRY_VOID(cut(text, passages.back()));
  }
  return passages;
}

Status PassageRenderer::tokenize(std::string_view text, uint32_t analyzer_version) {
  // The list keeps its memory from text to text.
  const uint64_t bytes = TOKEN_BYTES_PER_TEXT_BYTE * text.size();
  // Only growth is charged. Texts of 100, 300 and 200 bytes charge 800, then 1600, then nothing.
  if (bytes > tokens_charged_) {
    if (!budget_.charge(bytes - tokens_charged_)) return request_over();
    tokens_charged_ = bytes;
  }
  index::analyze::analyze(analyzer_version, text, tokens_);
  return {};
}

Status PassageRenderer::cut(std::string_view text, Passage& passage) const {
  // Positions count from 1.
  const size_t begin = std::max<size_t>(passage.span_start, 1) - 1;
  // A span of 3 to 5 gives begin 2 and end 5, the tokens 2, 3 and 4. A start of 0 counts as 1, and
  // an end beyond the last token is cut back to it.
  const size_t end = std::min<size_t>(passage.span_end, tokens_.size());
  // An empty span keeps its passage in the answer, without text or highlights. It also keeps `end
  // - 1` below from going under zero.
  if (begin >= end) return {};
  const uint32_t offset = tokens_.start(begin);
  const uint32_t length = tokens_.end(end - 1) - offset;
  if (!budget_.charge_answer(length, PASSAGE_BYTES)) return request_over();
  passage.text = text.substr(offset, length);
  for (size_t token = begin; token < end; ++token) {
    if (!std::ranges::binary_search(terms_, tokens_.text(token))) continue;
    // Counted from the start of the passage: a token at 120 to 125 in a passage that begins at 100
    // is marked 20 to 25.
    passage.highlights.push_back({tokens_.start(token) - offset, tokens_.end(token) - offset});
    if (passage.highlights.size() % HIGHLIGHTS_PER_CHARGE == 0 &&
        !budget_.charge(HIGHLIGHTS_PER_CHARGE * HIGHLIGHT_BYTES)) {
      return request_over();
    }
  }
  // Charges what the full blocks left over. Of 5000 highlights the loop has charged 4096, and 904
  // remain here; of exactly 4096 none do.
  if (!budget_.charge(passage.highlights.size() % HIGHLIGHTS_PER_CHARGE * HIGHLIGHT_BYTES))
    return request_over();
  return {};
}

Status fill_heading_paths(const QueryUnit& unit, uint32_t docno,
                          std::span<index::ScoredSection> sections, base::RequestBudget& budget) {
  const auto lacks_headings = [](const index::ScoredSection& section) {
    return section.section != WHOLE_DOCUMENT && section.heading_path.empty();
  };
  // Spares the read of the structures when no section needs a path.
  if (std::ranges::none_of(sections, lacks_headings)) return {};
  std::vector<index::StructureSpan> buffer;
  std::span<const index::StructureSpan> spans;
  if (unit.is_tail()) {
    if (const auto read = unit.reader().sections_of(docno, buffer)) spans = *read;
  } else if (auto read = unit.segment()->labelled_sections(docno)) {
    // `spans` is only a view, so the list is moved into `buffer`, which outlives this branch.
    spans = buffer = *std::move(read);
  }
  for (index::ScoredSection& section : sections) {
    if (!lacks_headings(section)) continue;
    const auto path = index::structure::heading_path(spans, section.section);
    uint64_t bytes = 0;
    for (const std::string_view heading : path) bytes += heading.size();
    // Headings of 5 and 7 bytes charge 12 for the text and 2 * 64 = 128 for the strings, before
    // they are copied.
    if (!budget.charge_answer(bytes, path.size() * STRING_BYTES)) return request_over();
    section.heading_path.assign(path.begin(), path.end());
  }
  return {};
}

Result<MaterializedHit> materialize_hit(std::span<const QueryUnit> units, index::ScoredHit hit,
                                        bool omit_fields, storage::TextSource* texts,
                                        PassageRenderer& renderer) {
  KORVEL_TRY(at, locate(units, hit));
  const QueryUnit& unit = *at.unit;
  const uint32_t docno = at.docno;
  MaterializedHit result{.identity = hit.identity, .score = hit.score};
  // Must come before any rendering, which moves the sections out of the hit along with their
  // paths.
  KORVEL_TRY_VOID(fill_heading_paths(unit, docno, hit.passages, renderer.budget()));
  // A hit without passages never needs its text, so nothing is fetched for it below.
  bool lacks_text = !hit.passages.empty();
  const auto render = [&](std::string_view text) -> Status {
    lacks_text = false;
    KORVEL_TRY_ASSIGN(result.passages, renderer.render(text, unit.reader().analyzer_version(),
                                                       std::move(hit.passages)));
    return {};
  };
  Status copied;
  KORVEL_TRY_VOID(unit.visit_document(
      docno, [&](const StoredFields& fields, std::optional<std::string_view> text) {
        // The visitor's result goes out through `copied`, which is checked after the visit's own
        // status. Text that comes with the visit is rendered on the spot, but only if the fields
        // fitted the budget.
        copied = copy_fields(fields, omit_fields, renderer.budget(), result);
        if (copied && lacks_text && text) copied = render(*text);
      }));
  KORVEL_TRY_VOID(copied);
  // Still true only when passages are wanted and the visit brought no text. The document is then
  // fetched by itself, with `texts` as a possible source.
  if (lacks_text) {
    KORVEL_TRY(text, unit.stored_document(docno, texts));
    KORVEL_TRY_VOID(render(*text));
  }
  return result;
}

Result<std::vector<MaterializedHit>> materialize_hits(std::span<const QueryUnit> units,
                                                      std::span<const std::string> terms,
                                                      std::vector<index::ScoredHit> hits,
                                                      bool omit_fields, storage::TextSource* texts,
                                                      base::RequestBudget& budget) {
  PassageRenderer renderer(terms, budget);
  std::vector<MaterializedHit> results;
  results.reserve(hits.size());
  for (index::ScoredHit& hit : hits) {
    // Answers keep the order of the hits. The first failure gives up those already made.
    KORVEL_TRY(result, materialize_hit(units, std::move(hit), omit_fields, texts, renderer));
    results.push_back(std::move(result));
  }
  return results;
}

}  // namespace korvel::server::run
