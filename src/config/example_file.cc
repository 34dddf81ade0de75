/*
 * Builds an example settings file as text, straight from the catalog. It first gathers the section
 * names in order of appearance, then writes the wrapped introduction, and then goes over the
 * catalog once more for each section to write the entries that belong to it. An entry becomes a
 * blank line, its help, its allowed values and a commented-out line with key and value.
 */
#include "config/example_file.h"

#include <algorithm>
#include <vector>

#include <fmt/format.h>

#include "base/text.h"
#include "config/catalog.h"
#include "config/text_layout.h"

namespace korvel::config {
namespace {

constexpr size_t LINE_WIDTH = 98;  // behind "# "

constexpr std::string_view INTRODUCTION =
    "Settings of a Korvel node. Every setting is listed with its default; remove the # in front of "
    "those that you want to change, and start the node with: korva serve --config FILE\n"
    "\n"
    "The environment wins over this file: KORVEL_WRITE__SEAL_WORKERS=4 sets write.seal_workers. "
    "What a node would use, and where each value comes from, is shown by: korva config show "
    "--config "
    "FILE\n"
    "\n"
    "Keys can also be nested, a section \"write:\" with \"seal_workers: 4\" below it.";

// A key without a dot is a section of its own: find gives npos, and substr then takes the whole
// key. The result points into the key and copies nothing.
std::string_view section(std::string_view key) { return key.substr(0, key.find('.')); }

// Defaults that are worked out on the machine show a number that is typical instead.
std::string example_value(const CatalogEntry& entry) {
  if (entry.key == "merge.max_segments") return "16";
  if (entry.key == "write.seal_concurrency") return "2";
  // Quotes keep a text such as true or 5 a text once the line is in use. An enum word is another
  // alternative and goes out bare through display.
  if (const auto* text = std::get_if<std::string>(&entry.default_value)) return base::quoted(*text);
  return display(entry.default_value);
}

std::string allowed_values(const Constraint& constraint) {
  if (const auto* range = std::get_if<U64Range>(&constraint))
    return fmt::format("From {} to {}.", range->min, range->max);
  if (const auto* choices = std::get_if<EnumWords>(&constraint))
    return fmt::format("One of {}.", join_words(choices->words, ", "));
  return "";
}

void append_comment(std::string& out, std::string_view text) {
  for (const std::string_view line : wrap_text(text, LINE_WIDTH))
    out += line.empty() ? "#\n" : fmt::format("# {}\n", line);
}

}  // namespace

std::string example_file() {
  std::vector<std::string_view> sections;  // in the order in which the catalog first names them
  for (const CatalogEntry& entry : catalog())
    if (std::ranges::find(sections, section(entry.key)) == sections.end())
      sections.push_back(section(entry.key));

  std::string out;
  append_comment(out, INTRODUCTION);
  for (const std::string_view wanted : sections) {
    for (const CatalogEntry& entry : catalog()) {
      if (section(entry.key) != wanted) continue;
      out += '\n';
      append_comment(out, entry.help);
      append_comment(out, allowed_values(entry.constraint));
      // No space follows the # here, unlike in the help lines, so that removing this one character
      // leaves the key in the first column.
      out += fmt::format("#{}: {}\n", entry.key, example_value(entry));
    }
  }
  return out;
}

}  // namespace korvel::config
