#include "lintavo/text_file.h"

namespace lintavo {
namespace {

bool digit(char c) {
  return c >= '0' && c <= '9';
}
bool letter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
bool blank(char c) {
  return c == ' ' || c == '\t' || c == '\r';
}

bool good_key(std::string_view key) {
  if (key.empty()) return false;
  for (const char c : key)
    if (!letter(c) && !digit(c) && c != '_' && c != '.' && c != '-') return false;
  return true;
}

}  // namespace

Place next_place(std::string_view text, size_t from) {
  for (size_t i = from; i + 1 < text.size(); ++i) {
    if (text[i] != '%') continue;
    Place place;
    place.first = i++;
    if (text[i] == '%') {
      place.kind = '%';
      place.last = i + 1;
      return place;
    }
    const size_t start = i;
    if (text[i] == '0') place.zeros = true, ++i;
    for (; i < text.size() && digit(text[i]); ++i)
      if (place.width < 100) place.width = place.width * 10 + (text[i] - '0');
    if (i < text.size() && text[i] == '.') {
      place.decimals = 0;
      for (++i; i < text.size() && digit(text[i]); ++i)
        if (place.decimals < 100) place.decimals = place.decimals * 10 + (text[i] - '0');
    }
    if (i >= text.size() || !letter(text[i])) {
      const bool printf_only =
          i < text.size() && (text[i] == '*' || (text[i] == '-' && i + 1 < text.size() && digit(text[i + 1])));
      if (!printf_only) {  // a percent sign in plain text, such as "100 % of it" or "up to 50%."
        i = start - 1;
        continue;
      }
      place.kind = '?';
      place.last = i + 1;
      return place;
    }
    const bool known = std::string_view("sduxXf").find(text[i]) != std::string_view::npos;
    const bool fits = place.width < 64 && place.decimals < 20 && (place.decimals < 0 || text[i] == 'f');
    place.kind = known && fits ? text[i] : '?';
    place.last = i + 1;
    return place;
  }
  return {};
}

std::string place_kinds(std::string_view text) {
  std::string kinds;
  for (Place place = next_place(text, 0); place.kind; place = next_place(text, place.last))
    if (place.kind != '%') kinds += place.kind == 'X' ? 'x' : place.kind;
  return kinds;
}

std::vector<std::string> parse_texts(std::string_view file, const std::function<void(Text)>& each) {
  std::vector<std::string> wrong;
  int number = 0;
  if (file.starts_with("\xEF\xBB\xBF")) file.remove_prefix(3);
  while (!file.empty()) {
    const size_t end = file.find('\n');
    std::string_view line = file.substr(0, end);
    file.remove_prefix(end == std::string_view::npos ? file.size() : end + 1);
    ++number;
    const auto refuse = [&](std::string_view why) {
      wrong.push_back("line " + std::to_string(number) + ": " + std::string(why));
    };
    while (!line.empty() && blank(line.front())) line.remove_prefix(1);
    while (!line.empty() && blank(line.back()) && !(line.size() > 1 && line[line.size() - 2] == '\\'))
      line.remove_suffix(1);
    if (line.empty() || line.front() == '#') continue;
    const size_t equals = line.find('=');
    if (equals == std::string_view::npos) {
      refuse("no '='");
      continue;
    }
    std::string_view key = line.substr(0, equals), raw = line.substr(equals + 1);
    while (!key.empty() && blank(key.back())) key.remove_suffix(1);
    while (!raw.empty() && blank(raw.front())) raw.remove_prefix(1);
    if (!good_key(key)) {
      refuse("a key is made of letters, digits, '_', '.' and '-'");
      continue;
    }
    Text text{number, std::string(key), {}, {}};
    // The text in which place_kinds() looks for placeholders such as %d; an escaped percent sign begins none, so it is
    // a blank here.
    std::string to_fill;
    bool good = true;
    for (size_t i = 0; i < raw.size(); ++i) {
      char c = raw[i];
      if (c == '\\') {
        const char escape = ++i < raw.size() ? raw[i] : '\0';
        if (escape == '%') {
          text.text += '%';
          to_fill += ' ';
          continue;
        }
        c = escape == 'n' ? '\n' : escape == 't' ? '\t' : escape;
        if (std::string_view("nt\\ ").find(escape) == std::string_view::npos) good = false;
      }
      text.text += c;
      to_fill += c;
    }
    if (!good) {
      refuse("unknown escape");
    } else if (text.text.empty()) {
      refuse(text.key + " has no text");
    } else {
      text.places = place_kinds(to_fill);
      each(std::move(text));
    }
  }
  return wrong;
}

}  // namespace lintavo
