#include "coordinator/plan_digest.h"

#include <array>
#include <string_view>
#include <utility>

#include <fmt/format.h>

#include "base/assert.h"
#include "base/bytes.h"
#include "base/hash.h"
#include "base/text.h"

namespace korvel::coordinator {
namespace {

using base::debug_number;
using schema::TypedValue;

enum class Tag : char {
  Term = 1,
  Selection,
  Query,
  ScoreMode,
  K,
  FilterField,
  FilterValue,
  Range,
  Pff,
  DocCount,
  StatsTerm,
  DocFrequency,
};

// A frame is a tag, the length of its payload in eight bytes, and the payload.
class Frames {
 public:
  void put(Tag tag, std::string_view payload) {
    bytes_ += std::to_underlying(tag);
    base::put_le64(bytes_, payload.size());
    bytes_ += payload;
  }
  void put(Tag tag, uint64_t number) {
    std::string payload;
    base::put_le64(payload, number);
    put(tag, payload);
  }
  base::ContentDigest digest() const { return base::blake3(bytes_); }

 private:
  std::string bytes_;
};

// By FieldKind.
constexpr std::array<std::string_view, 5> KIND_NAMES = {"Text", "Integer", "Float", "Bool",
                                                        "Timestamp"};

struct PayloadText {
  std::string operator()(const TypedValue::Str& v) const { return base::quoted(v.text); }
  std::string operator()(const TypedValue::Int& v) const { return fmt::to_string(v.value); }
  std::string operator()(const TypedValue::Double& v) const { return debug_number(v.value); }
  std::string operator()(const TypedValue::Bool& v) const { return fmt::to_string(v.value); }
  std::string operator()(const TypedValue::Timestamp& v) const {
    return fmt::to_string(v.nanoseconds);
  }
  std::string operator()(const TypedValue::Unparsable&) const { return {}; }  // no bound is
};

std::string bound_text(const schema::TypedBound& bound, std::string_view kind) {
  using Type = schema::TypedBound::Type;
  if (bound.type == Type::Unbounded) return "Unbounded";
  return fmt::format("{}({}({}))", bound.type == Type::Inclusive ? "Inclusive" : "Exclusive", kind,
                     std::visit(PayloadText(), bound.value.value));
}

}  // namespace

std::string debug_text(const Selection& selection) {
  if (selection.kind == SelectionKind::Any) return "Any";
  const std::string terms = base::quoted_list(selection.terms);
  if (selection.kind == SelectionKind::Phrase) return fmt::format("Phrase({})", terms);
  return fmt::format("{} {{ terms: {}, range: {} }}",
                     selection.kind == SelectionKind::SameSection ? "SameSection" : "SameSentence",
                     terms, selection.range);
}

std::string debug_text(ScoreMode mode) { return mode == ScoreMode::Bm25 ? "Bm25" : "Bm25Pff"; }

std::string debug_text(const index::PffParams& params) {
  return fmt::format(
      "PffParams {{ bm25: Bm25Params {{ k1: {}, b: {} }}, ffbase: {}, immediate: {}, close: {}, "
      "near: {}, w_immediate: {}, w_close: {}, w_near: {}, w_sentence: {}, w_title: {}, "
      "maxdf: {} }}",
      debug_number(params.bm25.k1), debug_number(params.bm25.b), debug_number(params.ffbase),
      params.immediate, params.close, params.near, debug_number(params.w_immediate),
      debug_number(params.w_close), debug_number(params.w_near), debug_number(params.w_sentence),
      debug_number(params.w_title), debug_number(params.maxdf));
}

std::string debug_text(const schema::TypedRange& range) {
  const std::string_view kind = KIND_NAMES[std::to_underlying(range.kind)];
  return fmt::format("RangeSpec {{ field: {}, kind: {}, repeated: {}, lower: {}, upper: {} }}",
                     base::quoted(range.field), kind, range.repeated, bound_text(range.lower, kind),
                     bound_text(range.upper, kind));
}

base::ContentDigest plan_digest(const UnitQuery& plan, const index::PinnedStats& stats) {
  Frames frames;
  for (const std::string& term : plan.terms) frames.put(Tag::Term, term);
  if (plan.selection) frames.put(Tag::Selection, debug_text(*plan.selection));
  if (plan.query) {
    const auto tree = plan.query->digest();
    KORVEL_ASSERT(tree.has_value(), "a plan's query has a canonical form");
    frames.put(Tag::Query, tree->view());
  }
  frames.put(Tag::ScoreMode, debug_text(plan.score_mode));
  frames.put(Tag::K, plan.k);
  for (const FieldFilter& filter : plan.filters) {
    frames.put(Tag::FilterField, filter.field);
    frames.put(Tag::FilterValue, filter.value);
  }
  for (const schema::TypedRange& range : plan.ranges) frames.put(Tag::Range, debug_text(range));
  frames.put(Tag::Pff, debug_text(plan.pff));
  frames.put(Tag::DocCount, stats.doc_count);
  for (const auto& [term, frequency] : stats.dfs) {
    frames.put(Tag::StatsTerm, term);
    frames.put(Tag::DocFrequency, frequency);
  }
  return frames.digest();
}

}  // namespace korvel::coordinator
