// The form of texts.en and of language files, one text a line:
//
//   # comment
//   ids_memory = There is not enough memory.
//   IDD_GAMMA = Gamma Adjustment          caption of a dialog
//   IDD_GAMMA.gamma = Gamma               text, or label, of its control "gamma"
//
// Escapes: \n new line, \t tab, \\ backslash, "\ " a blank at either end, \% a percent sign of a text that is never
// formatted. Places for values: %s %d %u %x %f, with width, zeros and decimals as in %04u and %.2f; %% is a percent
// sign. The library and the build's own tool (main.cpp) both read these files with this code. It doesn't use Qt, since
// the tool is built without Qt.
#pragma once
#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace lintavo {

struct Text {
  int line = 0;
  std::string key, text;
  // The kinds of the text's placeholders for values, in order, such as "sd"; '?' stands for a placeholder that no value
  // can fill.
  std::string places;
};

// Calls each(text) for the texts of a file, in order. Leaves out lines with errors, and returns a message for each of
// them, such as "line 3: no '='".
std::vector<std::string> parse_texts(std::string_view file, const std::function<void(Text)>& each);

// A place for a value in a text, such as %d or %.2f, or a doubled percent sign.
struct Place {
  size_t first = 0, last = 0;  // the place is the characters first to last - 1 of the text
  // One of s, d, u, x, X and f, or % for a doubled percent sign, ? for an invalid place, 0 if there are no more places.
  char kind = 0;
  bool zeros = false;
  int width = 0, decimals = -1;
};
Place next_place(std::string_view text, size_t from);
std::string place_kinds(std::string_view text);

}  // namespace lintavo
