// Unicode's normal forms and lower case, for whole texts from outside: the time is never quadratic,
// however many combining marks follow each other.
#pragma once

#include <string>

namespace korvel::model {

enum class Equivalence { Canonical, Compatibility };

// NFD or NFKD.
void decompose(std::string& text, Equivalence equivalence);
// NFC or NFKC.
void compose(std::string& text, Equivalence equivalence);
// Each character by itself, whatever stands around it.
void lower_each_character(std::string& text);

}  // namespace korvel::model
