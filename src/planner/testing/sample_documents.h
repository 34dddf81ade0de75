// Documents in plain English for tests that search: some hundred sentences about a few subjects,
// put together differently in every document, so that words and phrases recur as they do in a
// library of real texts.
#pragma once

#include <cstdint>
#include <random>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "index/stored_document.h"

namespace korvel::planner {

// One subject's titles and sentences, as views of string literals, which last as long as the
// program. Neither list may be empty, because `pick` takes a remainder by its size.
struct Subject {
  std::vector<std::string_view> titles;
  // Some of these are hard to split into words and sentences on purpose of no single query: they
  // hold a full stop after "Dr", the decimal in "8.5 bar", quotation marks, a web address, a
  // hyphen and letters outside ASCII. Smoothing them out would take these cases from the tests.
  std::vector<std::string_view> sentences;
};

inline const std::vector<Subject>& sample_subjects() {
  // Built once, at the first call, and shared by every file that includes this header, so
  // references into it stay good while tests run. Documents are drawn by index: adding, removing
  // or moving an entry can change the documents of any seed. `sample_queries` looks for words and
  // phrases from these sentences, such as "steam engine" and "straße", so an edit here can also
  // leave a query there without matches.
  static const std::vector<Subject> subjects = {
      {{"The harbour at night", "Ships and tides", "Notes of a pilot"},
       {
           "The harbour freezes over in hard winters, and then the ferry stays at the quay.",
           "At low tide the old pier stands clear of the water.",
           "A pilot boards every ship that is longer than sixty metres.",
           "The fire boat carries two pumps, and each of them lifts nine tonnes of water a minute.",
           "Nobody remembers who painted the lighthouse red.",
           "When the fog comes in, the bell on the outer pier rings every twelve seconds.",
           "Fishermen mend their nets on the quay while the gulls wait for scraps.",
           "The captain's log says: \"Wind north-east, heavy sea, all hands tired.\"",
           "Ropes rot faster in fresh water than in salt water.",
           "The storm of 1907 tore the roof off the customs house.",
           "Two tugs pulled the steamer off the sandbank at high tide.",
           "The ship's engine had failed the night before.",
           "Dr. Lindqvist examined the crew and found them in good health.",
           "Pilots work in shifts; the night shift is the quiet one, until it isn't.",
           "Oil on the water spreads until it is thinner than a hair.",
       }},
      {{"Pumps and valves", "How a steam engine works", "The workshop"},
       {
           "A pump moves water by pushing it or by pulling it.",
           "The old pump was noisy, the new pump is quiet.",
           "Steam enters the cylinder, pushes the piston and leaves through the valve.",
           "The first steam engines pumped water out of mines.",
           "Check the valve before you start the pump.",
           "If the pump runs dry, its seals burn within a minute.",
           "A worn bearing can be heard long before it can be seen.",
           "The fire engine of the works stood ready day and night.",
           "Grease the bearings every 500 hours, the chain every 50 hours.",
           "An engine that starts badly in the cold often has a weak battery.",
           "The engineer turned the valve, listened, and turned it back again.",
           "Pressure above 8.5 bar opens the safety valve.",
           "Nuts, bolts and washers lie in the third drawer from the top.",
           "A steam engine needs water, fire and patience.",
           "The manual can be found at https://manuals.example.org/pumps/valve-guide and in the "
           "drawer.",
           "Engines don't like neglect.",
       }},
      {{"A garden in spring", "Soil, water and light", "The kitchen garden"},
       {
           "Beans like warm soil, so wait until the nights are mild.",
           "The gardener waters the beds early in the morning.",
           "Too much water rots the roots, too little water stops their growth.",
           "Slugs come at night and leave silver trails on the stones.",
           "An old apple tree bears fruit every second year.",
           "Compost turns kitchen scraps into black, crumbling earth.",
           "In the first week of May the garden is all white and green.",
           "Roses want sun, ferns want shade, and mint wants the whole garden.",
           "The pond froze in January and the frogs stayed at the bottom.",
           "She planted leeks between the carrots to keep the flies away.",
           "Rain fell for nine days, and the garden drank it all.",
           "A hedge keeps out the wind better than a wall does.",
           "Bees visit the thyme first, then the lavender.",
           "The soil was red and heavy, like the soil of her childhood.",
       }},
      {{"Bread and salt", "In the kitchen", "Soup for twelve"},
       {
           "Bread needs flour, water, salt and time.",
           "Salt the water before the potatoes go in, not after.",
           "The soup simmers for two hours over a low fire.",
           "A sharp knife is safer than a blunt knife.",
           "Knead the dough until it no longer sticks to the table.",
           "The baker starts work at three in the morning.",
           "Crème fraîche goes in last, off the heat.",
           "Let the bread cool on a rack; hot bread tears when it is cut.",
           "My grandmother's recipe says \"butter the size of an egg\".",
           "Fry the onions slowly, slowly, until they are golden.",
           "Twelve guests came, and the soup was enough for nine.",
           "The kitchen smelled of yeast and warm milk.",
           "Put out an oil fire with a lid, never with water.",
           "In the straße behind the bakery the queue began before dawn.",
       }},
      {{"The night train", "A branch line closes", "Signals"},
       {
           "The night train leaves at 22:40 and arrives with the morning papers.",
           "Snow on the line stopped every train north of the junction.",
           "The signal stood at red, and the train stood before the signal.",
           "A steam train whistled somewhere behind the hills.",
           "The stationmaster knew every engine by its sound.",
           "Passengers slept, read or looked out into the dark.",
           "The branch line closed in 1968 and is a cycle path now.",
           "Sparks from the engine set fire to the dry grass beside the line.",
           "The conductor punched the ticket and wished us a good night.",
           "From the bridge you can see the line run straight to the sea.",
           "Freight trains are long, slow and heavy.",
           "The driver braked at once, but a train needs a mile to stop.",
           "Water for the engines came from a tower beside the station.",
           "İzmir was the last stop of the longest journey she ever made.",
       }},
      {{"The reading room", "Old letters", "What the archive keeps"},
       {
           "The archive keeps letters, maps and the minutes of every meeting.",
           "Paper made before 1850 often outlives paper made after it.",
           "The librarian found the map inside a book about bees.",
           "Damp is worse for books than fire is.",
           "Every letter was read, copied and put back into its box.",
           "The reading room is quiet in the morning and full in the afternoon.",
           "Nobody had opened the box since the war.",
           "The ink had faded, but the words could still be read.",
           "A catalogue tells you where a book is, not whether it is good.",
           "The water damage of 1953 can still be smelled in the cellar.",
           "She wrote: \"The winter was long. The night was longer.\"",
           "Old maps show the harbour twice as large as it was.",
           "The index of the first volume fills the second volume.",
           "Letters from the engineer to his brother fill eleven boxes.",
       }},
  };
  return subjects;
}

// The same documents for the same numbers, on every machine.
inline std::vector<index::IndexDocument> sample_documents(size_t count, uint32_t seed = 1) {
  // The standard fixes the numbers that mt19937 yields for a seed. All draws come from this one
  // generator in turn, so one draw more or less anywhere below changes what follows it. The count
  // takes part in no draw: with the same seed, a smaller count gives the first documents of a
  // larger one.
  std::mt19937 random(seed);
  const auto pick = [&](const auto& choices) -> const auto& {
    // A remainder and not std::uniform_int_distribution, whose results the standard leaves to each
    // library. Of 14 choices, a draw of 30 takes the one at index 2. The result is a reference, so
    // the choices must outlive its use.
    return choices[random() % choices.size()];
  };
  // A count of 0 gives an empty list, which `random_queries` can't draw from.
  std::vector<index::IndexDocument> documents(count);
  for (size_t i = 0; i < count; ++i) {
    // Chosen once for each document, so that the words of one subject recur in it.
    const Subject& main = pick(sample_subjects());
    std::string& text = documents[i].text;
    // From 0 to 3, and the loop runs once more than that. With 0 the document is a single section
    // without a heading; with 2 it has three sections, headed "# ", "## " and "## ".
    const size_t sections = random() % 4;
    for (size_t section = 0; section <= sections; ++section) {
      if (sections > 0) {
        text += section == 0 ? "# " : "## ";
        // Drawn anew for each section, so a title can stand twice in one document.
        text += pick(main.titles);
        text += "\n\n";
      }
      // One or two paragraphs of one to four sentences, both counted down. With at most four
      // sections, a document has between 1 and 32 sentences.
      for (size_t paragraph = 1 + random() % 2; paragraph > 0; --paragraph) {
        for (size_t sentence = 1 + random() % 4; sentence > 0; --sentence) {
          // About one sentence in five is drawn from any subject. That draw can fall on the main
          // subject again, so about one in six is really foreign (1/5 of 5/6). This carries words
          // of one subject into documents about another.
          const bool aside = random() % 5 == 0;
          text += pick((aside ? pick(sample_subjects()) : main).sentences);
          // The countdown reaches 1 at the last sentence, which closes the paragraph with a blank
          // line. So a heading that comes next starts a line of its own.
          text += sentence > 1 ? " " : "\n\n";
        }
      }
    }
    // The region is 1, 2 or 3 at random. The index as log position makes each identity in the list
    // distinct, which `expect_searches_agree` relies on when it looks up texts by identity.
    documents[i].identity = {.region_id = 1 + random() % 3, .log_position = i};
    // The ids run from doc-0 and don't depend on the seed.
    documents[i].fields.set(index::DOC_ID_FIELD, "doc-" + std::to_string(i));
  }
  return documents;
}

}  // namespace korvel::planner
