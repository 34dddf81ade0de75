/*
 * Works out which documents of a unit pass a plan's filters and ranges, with the cheap tests
 * first. admitted_of narrows a bitmap through the index for values compared byte for byte, then
 * reads the fields of what is left for typed values and ranges. doc_ids applies it to all docnos
 * of the unit and keeps the result, which later calls of admitted_of merely intersect.
 */
#include "server/query/unit_filter.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "schema/typed_value.h"

namespace korvel::server {
namespace {

using coordinator::FieldFilter;

// Text for what is compared byte for byte, undeclared fields too.
schema::FieldKind kind_of(const FieldFilter& filter, const schema::Schema* schema) {
  const schema::SchemaField* field = schema != nullptr ? schema->find(filter.field) : nullptr;
  return field != nullptr ? field->kind : schema::FieldKind::Text;
}

// The conditions that take a look at a document's fields.
struct FieldTests {
  std::vector<std::pair<const FieldFilter*, schema::FieldKind>> values;
  std::span<const schema::TypedRange> ranges;

  bool empty() const { return values.empty() && ranges.empty(); }

  bool operator()(const StoredFields& fields) const {
    for (const auto& [filter, kind] : values) {
      const auto stored = fields.find(filter->field);
      // A document without the field fails, whatever value is asked for. The ranges below follow
      // the same rule, so even one without bounds demands that the field is there.
      if (!stored || !schema::values_equal(kind, *stored, filter->value)) return false;
    }
    return std::ranges::all_of(ranges, [&](const schema::TypedRange& range) {
      const auto stored = fields.find(range.field);
      return stored && range.admits(*stored);
    });
  }
};

}  // namespace

uint64_t FilterSet::count_in(uint32_t first, uint32_t last) const {
  if (last < first) return 0;
  // The range excludes its end, hence the + 1. In 64 bits UINT32_MAX becomes 2^32 and does not
  // wrap to 0.
  return roaring_bitmap_range_cardinality(&docnos_.roaring, first, uint64_t{last} + 1);
}

std::optional<uint32_t> FilterSet::seek(uint32_t docno) const {
  roaring_uint32_iterator_t member;
  roaring_init_iterator(&docnos_.roaring, &member);
  if (!roaring_move_uint32_iterator_equalorlarger(&member, docno)) return std::nullopt;
  return member.current_value;
}

Result<const FilterSet*> UnitFilter::doc_ids() {
  if (!restricts()) return nullptr;
  if (!whole_) {
    KORVEL_TRY(docnos, admitted_of(unit_.all_docnos()));
    whole_.emplace(std::move(docnos));
  }
  return &*whole_;
}

Result<Roaring> UnitFilter::admitted_of(Roaring docnos) const {
  if (!restricts() || docnos.isEmpty()) return docnos;
  if (whole_) return docnos & whole_->docnos();

  FieldTests tests{.values = {}, .ranges = plan_.ranges};
  std::vector<FieldFilter> exact;
  for (const FieldFilter& filter : plan_.filters) {
    const schema::FieldKind kind = kind_of(filter, plan_.schema.get());
    if (kind == schema::FieldKind::Text) {
      exact.push_back(filter);
    } else {
      tests.values.emplace_back(&filter, kind);
    }
  }
  if (!exact.empty()) {
    // An empty optional is no error: the values then join the tests on stored fields, compared as
    // text.
    KORVEL_TRY(indexed, unit_.indexed_docnos_matching(exact));
    if (indexed) {
      docnos &= *indexed;
    } else {
      for (const FieldFilter& filter : exact) {
        tests.values.emplace_back(&filter, schema::FieldKind::Text);
      }
    }
  }
  if (tests.empty()) return docnos;
  return unit_.docnos_passing(docnos, tests);
}

}  // namespace korvel::server
