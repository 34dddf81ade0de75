// Runs the commands that README.md shows, from its own text, so that the page can't go stale.
#include <fstream>
#include <iomanip>
#include <span>
#include <sstream>

#include <gtest/gtest.h>

#include "node.h"

namespace korvel::tests {
namespace {

// One command of the page: the words after the prompt, and the lines below it up to the next
// prompt or the end of the block.
struct Step {
  std::vector<std::string> arguments;
  std::string output;
};

// Words apart by blanks, or within single quotes.
std::vector<std::string> words_of(const std::string& line) {
  std::vector<std::string> words;
  std::istringstream input(line);
  // With the single quote as delimiter, the line query 'a b' gives the two words query and a b.
  // Paths to the examples are made absolute, so they don't depend on the working directory.
  for (std::string word; input >> std::quoted(word, '\'');)
    words.push_back(word.starts_with("examples/") ? KORVEL_SOURCE_DIR "/" + word : word);
  return words;
}

std::vector<Step> steps_of_readme() {
  constexpr std::string_view PROMPT = "$ korva ";
  std::vector<Step> steps;
  std::ifstream readme(KORVEL_SOURCE_DIR "/README.md");
  bool in_console = false;
  for (std::string line; std::getline(readme, line);) {
    if (line.starts_with("```")) {
      // A closing fence differs from "```console" too, so this line both enters and leaves a
      // block, and skips blocks in other languages.
      in_console = line == "```console";
    } else if (in_console && line.starts_with(PROMPT)) {
      steps.push_back({words_of(line.substr(PROMPT.size())), ""});
    } else if (in_console) {
      // Output ahead of the first command makes the index wrap around, and at() throws.
      steps.at(steps.size() - 1).output += line + "\n";
    }
  }
  return steps;
}

// Replaces the first occurrence only, and throws if there is none.
std::string replaced(std::string text, const std::string& part, std::string_view by) {
  return text.replace(text.find(part), part.size(), by);
}

TEST(Readme, ShowsWhatTheCommandsPrint) {
  const std::vector<Step> steps = steps_of_readme();
  ASSERT_GT(steps.size(), 1u);
  ASSERT_EQ(steps[0].arguments, std::vector<std::string>{"serve"});
  const Node node;
  EXPECT_EQ(replaced(replaced(node.err(), node.address(), "127.0.0.1:50051"), node.data_dir(),
                     "./korvel-data"),
            steps[0].output);
  // The steps run in the order of the page against one node, so a later one can build on what an
  // earlier one stored.
  for (const Step& step : std::span(steps).subspan(1)) {
    const Outcome outcome = node.run(step.arguments);
    EXPECT_EQ(outcome.status, 0);
    EXPECT_EQ(outcome.out + outcome.err, step.output);
  }
}

}  // namespace
}  // namespace korvel::tests
