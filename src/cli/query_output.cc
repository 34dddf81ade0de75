/*
 * Renders the node's messages as text and does no output itself. A full response is rendered in
 * one go: hits with their passages become results, and the receipt becomes diagnostics. A stream
 * is rendered frame by frame, where the renderer's pair count is the only state kept between
 * calls.
 */
#include "cli/query_output.h"

#include <algorithm>
#include <cmath>
#include <map>

#include <fmt/format.h>

namespace korvel::cli {
namespace {

// A NaN may carry a sign, which would be formatted as "-nan", so each NaN gets one spelling.
// Infinities keep theirs, as "-inf".
std::string fixed_point(double number, int decimals) {
  return std::isnan(number) ? "NaN" : fmt::format("{:.{}f}", number, decimals);
}

std::string passage_line(const v1::Passage& passage) {
  const std::string headings =
      passage.heading_path().empty()
          ? ""
          : fmt::format("  [{}]", fmt::join(passage.heading_path(), " > "));
  std::string text = passage.text();
  // Keeps a passage on one output line. Only "\n" is replaced, so a "\r" in the text is printed as
  // it is.
  std::ranges::replace(text, '\n', ' ');
  return fmt::format("      {}{}  {}\n", fixed_point(passage.score(), 4), headings, text);
}

// The iteration order of a protobuf map is unspecified; sorting by key makes the output the same
// for equal messages.
template <typename Value>
std::map<std::string, Value> by_name(const google::protobuf::Map<std::string, Value>& entries) {
  return {entries.begin(), entries.end()};
}

std::string explain_lines(const v1::ExplainReceipt& explain) {
  std::string lines = "explain:\n";
  for (const auto& [phase, microseconds] : by_name(explain.phase_us()))
    lines += fmt::format("  phase {:<12} {:>8} µs\n", phase, microseconds);
  for (const v1::SegmentExplain& unit : explain.segments()) {
    // The second number of frames is the total: 2 read and 3 skipped print as 2/5.
    lines += fmt::format("  seg {:<16} {:<13} {:>8} µs  frames {}/{}\n", unit.segment(),
                         unit.outcome(), unit.duration_us(), unit.frames_read(),
                         unit.frames_read() + unit.frames_skipped());
  }
  for (const auto& [cache, hits] : by_name(explain.cache_hits()))
    lines += fmt::format("  cache {:<16} {}\n", cache, hits);
  return lines;
}

std::string receipt_lines(const v1::Receipt& receipt) {
  std::string lines =
      fmt::format("segments: {} searched, {} bloom-skipped, {} dropped of {}; candidates {}{}\n",
                  receipt.segments_searched(), receipt.segments_skipped_bloom(),
                  receipt.segments_dropped(), receipt.segments_total(),
                  receipt.candidates_examined(), receipt.served_from_cache() ? "; cached" : "");
  if (receipt.has_explain()) lines += explain_lines(receipt.explain());
  return lines;
}

std::string order_text(v1::IdOrder order) {
  switch (order) {
    case v1::ID_ORDER_UNSPECIFIED:
      return "Ok(Unspecified)";
    case v1::ID_ORDER_SCORE_DESC:
      return "Ok(ScoreDesc)";
    case v1::ID_ORDER_DOCNO_ASC:
      return "Ok(DocnoAsc)";
    // Enums in proto3 are open, so a number that this build doesn't know arrives here as it was
    // sent and is shown.
    default:
      return fmt::format("Err(UnknownEnumValue({}))", static_cast<int>(order));
  }
}

}  // namespace

QueryOutput render_response(const v1::QueryResponse& response) {
  QueryOutput output;
  int rank = 0;
  for (const v1::Hit& hit : response.hits()) {
    // Ranks are counted from 1 in the order received, and padded to two columns.
    output.results +=
        fmt::format("{:2}. {}  {}\n", ++rank, fixed_point(hit.score(), 4), hit.doc_id());
    for (const v1::Passage& passage : hit.passages()) output.results += passage_line(passage);
  }
  if (response.has_receipt()) output.diagnostics = receipt_lines(response.receipt());
  return output;
}

// Frames must come in stream order, since the terminal one reports the pairs counted before it. A
// frame of another kind, or an empty one, gives empty output.
QueryOutput IdStreamRenderer::render(const v1::QueryStreamResponse& frame) {
  QueryOutput output;
  if (frame.has_header()) {
    output.diagnostics = fmt::format("order: {}\n", order_text(frame.header().order()));
  } else if (frame.has_ids()) {
    const v1::IdScoreBlock& block = frame.ids();
    // Stops at the shorter list, so an id without a score is neither printed nor counted: 3 ids
    // with 2 scores add 2 to pairs_.
    for (int i = 0; i < std::min(block.doc_ids_size(), block.scores_size()); ++i, ++pairs_)
      output.results += fmt::format("{}\t{}\n", fixed_point(block.scores(i), 6), block.doc_ids(i));
  } else if (frame.has_terminal()) {
    output.diagnostics =
        fmt::format("streamed {} of {} pairs\n", pairs_, frame.terminal().total_streamed());
    // Without a receipt, protobuf gives a default one with 0 dropped segments, and no warning is
    // added.
    if (const uint32_t dropped = frame.terminal().receipt().segments_dropped(); dropped != 0) {
      output.diagnostics +=
          fmt::format("matches are missing: {} segments could not be read on this node\n", dropped);
    }
  }
  return output;
}

}  // namespace korvel::cli
