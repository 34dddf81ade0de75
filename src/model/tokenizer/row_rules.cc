/*
 * Reads the truncation, padding and post-processor parts of a definition and works out how many
 * tokens of each text stay, how long a row becomes and which slots it has. The loaders read and
 * check; the arithmetic is in cut and length_for, which leave their rule unchanged. The
 * post-processors of a sequence act on the layout one after another, each on what the one before
 * it left.
 */
#include "model/tokenizer/row_rules.h"

#include <algorithm>

#include <fmt/core.h>

namespace korvel::model {
namespace {

// Far beyond any model's context; a larger one would only exhaust the memory.
constexpr size_t PADDED_LENGTH_MAX = 1 << 20;

Side read_side(const Definition& definition) {
  return definition.choice<Side>("direction", {"Left", "Right"}, Side::Right);
}

// The shorter text is cut only once the longer is down to its length.
Truncation::Lengths cut_longest_first(size_t first, size_t second, size_t max_length) {
  // Holds only when the texts together are longer than max_length. With a limit of 5, lengths 1
  // and 9 give 1 and 4; 6 and 6 give 2 and 3, as the odd token goes to the second text on a tie.
  const size_t shorter = std::min({first, second, max_length / 2});
  const size_t longer = max_length - shorter;
  return first > second ? Truncation::Lengths{longer, shorter}
                        : Truncation::Lengths{shorter, longer};
}

// An id picks a slot of the layout so far, so after an earlier swap A means the text that now
// stands first.
std::vector<RowLayout::Slot> apply_template(const Definition& definition, std::string_view key,
                                            const std::vector<RowLayout::Slot>& texts) {
  std::vector<RowLayout::Slot> slots;
  for (const Definition& item : definition.children(key)) {
    if (item.has("SpecialToken")) continue;
    const Definition sequence = item.child("Sequence");
    const auto text = sequence.choice<size_t>("id", {"A", "B"});
    const uint32_t type_id = sequence.count("type_id");
    if (text < texts.size()) {
      slots.push_back({texts[text].is_second_text, type_id});
    } else {
      sequence.refuse("there is no such text");
    }
  }
  return slots;
}

}  // namespace

Truncation Truncation::load(const Definition& definition) {
  // The stride only shapes what is cut off.
  definition.ignore({"stride"});
  return {.max_length = definition.count("max_length"),
          .strategy =
              definition.choice<Strategy>("strategy", {"LongestFirst", "OnlyFirst", "OnlySecond"}),
          .side = read_side(definition)};
}

Result<Truncation::Lengths> Truncation::cut(size_t first, std::optional<size_t> second) const {
  Lengths lengths{first, second.value_or(0)};
  const size_t total = lengths.first + lengths.second;
  if (total <= max_length) return lengths;
  // With no room at all both lengths become 0, whatever the strategy.
  if (strategy == Strategy::LongestFirst || max_length == 0)
    return cut_longest_first(lengths.first, lengths.second, max_length);
  size_t& target = strategy == Strategy::OnlyFirst ? lengths.first : lengths.second;
  // At least one token of the cut text has to stay, which also keeps the subtraction from
  // wrapping. Lengths 2 and 4 with a limit of 5 are one too many, so OnlyFirst leaves 1 and 4.
  if (target <= total - max_length) {
    return fail<ModelError::Tokenizer>(fmt::format(
        "the text that may be cut is too short to bring {} tokens down to {}", total, max_length));
  }
  target -= total - max_length;
  return lengths;
}

Padding Padding::load(const Definition& definition) {
  definition.ignore({"pad_token"});
  Padding padding{.fixed_length = std::nullopt,
                  .multiple = definition.count("pad_to_multiple_of", 0),
                  .side = read_side(definition),
                  .id = definition.count("pad_id"),
                  .type_id = definition.count("pad_type_id")};
  if (definition.has_text("strategy")) {
    definition.choice<size_t>("strategy", {"BatchLongest"});
  } else {
    padding.fixed_length = definition.child("strategy").count("Fixed");
  }
  // A row of one token brings out both the fixed length and the multiple, rounded up as in use.
  if (padding.length_for(1) > PADDED_LENGTH_MAX)
    definition.refuse(fmt::format("pads to more than {} tokens", PADDED_LENGTH_MAX));
  return padding;
}

size_t Padding::length_for(size_t longest_row) const {
  const size_t length = fixed_length.value_or(longest_row);
  // Rounds up to the multiple: a length of 5 with a multiple of 4 gives 8.
  return multiple == 0 ? length : (length + multiple - 1) / multiple * multiple;
}

void RowLayout::apply(const Definition& post_processor) {
  const std::string_view type = post_processor.text("type");
  if (type == "Sequence") {
    for (const Definition& step : post_processor.children("processors")) apply(step);
  } else if (type == "TemplateProcessing") {
    post_processor.ignore({"special_tokens"});
    single = apply_template(post_processor, "single", single);
    pair = apply_template(post_processor, "pair", pair);
  } else if (type == "RobertaProcessing") {
    post_processor.ignore({"sep", "cls", "trim_offsets", "add_prefix_space"});
    for (Slot& slot : pair) slot.type_id = 0;
  } else if (type == "BertProcessing") {
    post_processor.ignore({"sep", "cls"});
  } else if (type == "ByteLevel") {
    post_processor.ignore({"trim_offsets", "add_prefix_space", "use_regex"});
  } else {
    post_processor.refuse_type();
  }
}

}  // namespace korvel::model
