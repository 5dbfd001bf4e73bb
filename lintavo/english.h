// The English texts of all folders, joined by the build (main.cpp, cmake/texts.cmake).
#pragma once
#include <span>
#include <string>

namespace lintavo {

struct EnglishText {
  const char *key, *text, *places;  // as in Text
};
std::span<const EnglishText> english_texts();
void add_key(const std::string& key);  // that no folder gives, for language files: a configured unit's name

}  // namespace lintavo
