// The form of texts.en and of language files, one text a line:
//
//   # comment
//   ids_memory = There is not enough memory.
//   IDD_GAMMA = Gamma Adjustment          caption of a dialog
//   IDD_GAMMA.gamma = Gamma               text, or label, of its control "gamma"
//
// Escapes: \n new line, \t tab, \\ backslash, "\ " a blank at either end, \% a percent sign of a text that is never
// formatted. Places for values: %s %d %u %x %f, with width, zeros and decimals as in %04u and %.2f; %% is a percent
// sign. The build's own tool (main.cpp) and the library read it with the same code; no Qt here.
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
  std::string places;  // kinds of its places in order: "sd"; '?' for one that nobody can fill
};

// Calls each(text) in the order of the file; returns what is wrong with it, "line 3: no '='", and goes on behind it.
std::vector<std::string> parse_texts(std::string_view file, const std::function<void(Text)>& each);

// A place for a value, or a doubled percent sign.
struct Place {
  size_t first = 0, last = 0;  // its characters in the text: first to last - 1
  char kind = 0;               // s d u x X f, % for a doubled one, ? for a wrong one, 0: none left
  bool zeros = false;
  int width = 0, decimals = -1;
};
Place next_place(std::string_view text, size_t from);
std::string place_kinds(std::string_view text);

}  // namespace lintavo
