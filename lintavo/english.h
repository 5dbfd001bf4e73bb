// The English texts of all folders, joined by the build (main.cpp, cmake/texts.cmake).
#pragma once
#include <span>

namespace lintavo {

struct EnglishText {
  const char *key, *text, *places;  // as in Text
};
std::span<const EnglishText> english_texts();

}  // namespace lintavo
