/*
 * Matches the words of a command line against a tree of CommandSpec and gives either the collected
 * values or a ParserExit with a status and a text. Parser reads the words once from left to right.
 * Plain words lead down through subcommands until a command has none; after that they are
 * positional values, while options are looked up in the command reached so far. Values from words
 * and from defaults both go through parse_value. Help and version requests leave by the same error
 * path as wrong usage, but with status 0.
 */
#include "cli/argument_parser.h"

#include <algorithm>
#include <limits>
#include <optional>

#include <fmt/format.h>

#include "base/assert.h"
#include "base/number_text.h"
#include "base/result.h"
#include "base/utf8.h"
#include "config/text_layout.h"

namespace korvel::cli {
namespace {

// The value that `text` stands for, or why it stands for none.
std::expected<ArgumentValue, std::string> parse_value(const ArgumentSpec& argument,
                                                      std::string_view text) {
  // A path may hold bytes that are not UTF-8, so it passes through unchanged.
  if (argument.type != ValueType::Path && !base::is_valid_utf8(text))
    return std::unexpected("not valid UTF-8");
  switch (argument.type) {
    case ValueType::Flag:
      return text == "true";
    case ValueType::Text:
    case ValueType::Path:
      return std::string(text);
    case ValueType::U64:
    case ValueType::U32: {
      // Both widths share the parser and differ only in the limit: 4294967296 is refused for U32
      // and accepted for U64.
      const uint64_t max = argument.type == ValueType::U32 ? std::numeric_limits<uint32_t>::max()
                                                           : std::numeric_limits<uint64_t>::max();
      const auto number = base::parse_u64(text);
      if (!number || *number > max)
        return std::unexpected(fmt::format("not a whole number from 0 to {}", max));
      return *number;
    }
    case ValueType::F32: {
      const auto number = base::parse_f32(text);
      if (!number) return std::unexpected("not a floating-point number");
      return *number;
    }
    case ValueType::Word:
      if (std::ranges::find(argument.words, text) == argument.words.end())
        return std::unexpected("possible values are " + config::join_words(argument.words, ", "));
      return std::string(text);
  }
  return std::unexpected("unknown type");
}

class Parser {
 public:
  // `words` begins behind the program's name, which only appears in messages. The specs and the
  // words are referred to, not copied, and must outlive the parser.
  Parser(const CommandSpec& root, std::string_view program, std::span<const std::string_view> words)
      : command_(&root), invocation_(program), words_(words) {}

  // Can run only once per parser: it uses up the words and moves the matches out.
  std::expected<ArgumentMatches, ParserExit> run() {
    bool only_positional = false;
    while (next_ < words_.size()) {
      const std::string_view word = words_[next_++];
      if (!only_positional && word == "--") {
        // From here on a leading dash means nothing, and a second "--" is itself a value.
        only_positional = true;
      } else if (!only_positional && word.starts_with('-')) {
        // Only the command reached so far is searched, so an option of a subcommand has to come
        // after that subcommand's name.
        KORVEL_TRY_VOID(read_option(word));
      } else if (command_->subcommands.empty()) {
        KORVEL_TRY_VOID(read_positional(word));
      } else if (only_positional) {
        // Behind "--" a word can only be a value, and a command with subcommands takes none here,
        // even if the word is the name of one.
        return fail_unrecognized(word);
      } else if (word == "help") {
        // Only commands with subcommands know this word; elsewhere "help" is an ordinary
        // positional value.
        return std::unexpected(requested_help());
      } else {
        KORVEL_TRY_VOID(enter(word));
      }
    }
    // The words ended before a command that can run was named: the help text appears, but with
    // status 2.
    if (!command_->subcommands.empty())
      return std::unexpected(ParserExit{2, help_text(*command_, invocation_)});
    // Has to come before the defaults are filled in, which would make absent arguments look given.
    KORVEL_TRY_VOID(check_required());
    fill_in_absent();
    return std::move(matches_);
  }

 private:
  using Result = std::expected<void, ParserExit>;

  std::unexpected<ParserExit> fail(std::string_view message) const {
    return std::unexpected(usage_error(*command_, invocation_, message));
  }

  std::unexpected<ParserExit> fail_unrecognized(std::string_view word) const {
    return fail(fmt::format("unrecognized subcommand '{}'", base::to_valid_utf8(word)));
  }

  // Goes down to the subcommand `name`.
  Result enter(std::string_view name) {
    const auto child = std::ranges::find(command_->subcommands, name, &CommandSpec::name);
    if (child == command_->subcommands.end()) return fail_unrecognized(name);
    command_ = &*child;
    invocation_ += fmt::format(" {}", name);
    matches_.commands.push_back(child->name);
    return {};
  }

  // `help config show`, with the word help read already.
  ParserExit requested_help() {
    // Each remaining word must name a subcommand of the one before, so a misspelled one gives an
    // error instead of help.
    while (next_ < words_.size()) {
      if (auto entered = enter(words_[next_++]); !entered) return std::move(entered).error();
    }
    return {0, help_text(*command_, invocation_)};
  }

  // Help is answered at once, before missing arguments are looked for. An error in an earlier word
  // still comes first.
  Result read_option(std::string_view word) {
    if (word == "-h" || word == "--help")
      return std::unexpected(ParserExit{0, help_text(*command_, invocation_)});
    if (!command_->version.empty() && (word == "-V" || word == "--version"))
      return std::unexpected(
          ParserExit{0, fmt::format("{} {}\n", command_->name, command_->version)});

    // Without an equals sign the position is npos, and substr then gives the whole word. Only the
    // first sign splits: `--name=a=b` has the value "a=b".
    const size_t equals = word.find('=');
    const std::string_view name = word.substr(0, equals);
    const auto argument = std::ranges::find_if(command_->arguments, [&](const ArgumentSpec& a) {
      return !a.positional && a.long_name() == name;
    });
    if (argument == command_->arguments.end()) return refuse_unknown(word);

    const bool attached = equals != std::string_view::npos;
    if (argument->type == ValueType::Flag) {
      if (attached) return fail(fmt::format("'{}' takes no value", name));
      return add(*argument, "true");
    }
    // An attached value may be empty or begin with a dash, since it cannot be mistaken for another
    // option.
    if (attached) return add(*argument, word.substr(equals + 1));
    if (next_ == words_.size())
      return fail(fmt::format("a value is required for '{}'", argument->usage()));
    const std::string_view value = words_[next_];
    // A dash here more likely means that the value was forgotten, so it is refused unless the spec
    // allows it. The message shows the attached form, which works in either case.
    if (value.starts_with('-') && !argument->hyphen_values)
      return fail(fmt::format("a value is required for '{}'; to give it '{}', write '{}={}'",
                              argument->usage(), base::to_valid_utf8(value), name,
                              base::to_valid_utf8(value)));
    ++next_;
    return add(*argument, value);
  }

  Result refuse_unknown(std::string_view word) const {
    const std::string shown = base::to_valid_utf8(word);
    const bool takes_positional =
        std::ranges::any_of(command_->arguments, &ArgumentSpec::positional);
    return fail(fmt::format(
        "unexpected argument '{}'{}", shown,
        takes_positional ? fmt::format("; to give it as a value, write '-- {}'", shown) : ""));
  }

  Result read_positional(std::string_view word) {
    // Positional arguments fill up in the order of the specs: with two declared, the first word
    // goes to the first, the second to the second, and a third is refused.
    for (const ArgumentSpec& argument : command_->arguments)
      if (argument.positional && !matches_.values.contains(argument.id)) return add(argument, word);
    return fail(fmt::format("unexpected argument '{}'", base::to_valid_utf8(word)));
  }

  Result add(const ArgumentSpec& argument, std::string_view text) {
    // Creates the entry if there is none. An entry in this map is what marks an argument as given
    // for read_positional and check_required.
    auto& values = matches_.values[argument.id];
    if (!argument.repeatable && !values.empty())
      return fail(fmt::format("'{}' can be given only once", argument.usage()));
    for (bool more = true; more;) {
      // Only repeatable arguments split at commas: "a,,b" gives "a", an empty part and "b", and
      // each part must be a valid value. For the others "a,b" stays one text.
      const size_t comma = argument.repeatable ? text.find(',') : std::string_view::npos;
      const std::string_view part = text.substr(0, comma);
      auto value = parse_value(argument, part);
      if (!value)
        return fail(fmt::format("invalid value '{}' for '{}': {}", base::to_valid_utf8(part),
                                argument.usage(), value.error()));
      values.push_back(*std::move(value));
      more = comma != std::string_view::npos;
      if (more) text.remove_prefix(comma + 1);
    }
    return {};
  }

  Result check_required() const {
    // Gathers all the missing arguments, so that one message names them together.
    std::string missing;
    for (const ArgumentSpec& argument : command_->arguments)
      if (argument.required && !matches_.values.contains(argument.id))
        missing += fmt::format("\n  {}", argument.usage());
    if (missing.empty()) return {};
    return fail("required arguments are missing:" + missing);
  }

  // An absent flag becomes false, so it can be read without asking whether it was given. Other
  // arguments without a default stay without an entry.
  void fill_in_absent() {
    for (const ArgumentSpec& argument : command_->arguments) {
      if (matches_.values.contains(argument.id)) continue;
      if (argument.type == ValueType::Flag) matches_.values[argument.id] = {false};
      for (const std::string_view text : argument.defaults) {
        auto value = parse_value(argument, text);
        // Defaults come from the spec, not from the user, so a bad one is a programming error and
        // not a usage error.
        KORVEL_ASSERT(value, "a default that its own type refuses");
        matches_.values[argument.id].push_back(*std::move(value));
      }
    }
  }

  const CommandSpec* command_;  // the deepest one named so far
  // The program and the subcommands entered so far, for help and error texts.
  std::string invocation_;
  std::span<const std::string_view> words_;
  size_t next_ = 0;
  ArgumentMatches matches_;
};

}  // namespace

// The id `dry_run` gives `--dry-run`. Options are matched against this form, so one typed with
// underscores is not found.
std::string ArgumentSpec::long_name() const {
  std::string name = fmt::format("--{}", id);
  std::ranges::replace(name, '_', '-');
  return name;
}

std::string ArgumentSpec::value_name() const {
  std::string name(id);
  // Changes ASCII letters only, whatever the locale, and keeps underscores: `max_rows` gives
  // `MAX_ROWS`.
  for (char& c : name)
    if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
  return name;
}

// Three forms: `<FILE>` for a positional argument, `--dry-run` for a flag, `--max-rows <MAX_ROWS>`
// for an option with a value.
std::string ArgumentSpec::usage() const {
  if (positional) return fmt::format("<{}>", value_name());
  if (type == ValueType::Flag) return long_name();
  return fmt::format("{} <{}>", long_name(), value_name());
}

std::expected<ArgumentMatches, ParserExit> parse_arguments(
    const CommandSpec& root, std::string_view program, std::span<const std::string_view> words) {
  return Parser(root, program, words).run();
}

}  // namespace korvel::cli
