#include "lintavo/lintavo.h"

#include <cerrno>
#include <charconv>

#include "lintavo/english.h"
#include "lintavo/text_file.h"
#include "platform/file.h"
#include "platform/log.h"
#include "platform/mutex.h"

namespace {

struct Table {
  platform::Mutex mutex;
  std::map<std::string, QString, std::less<>> texts GUARDED_BY(mutex);
  // For each key, the places for values in its English text: "sd" stands for a %s and then a %d.
  std::map<std::string, std::string> places GUARDED_BY(mutex);
  Table() {
    for (const lintavo::EnglishText& row : lintavo::english_texts()) {
      texts.emplace(row.key, QString::fromUtf8(row.text));
      places.emplace(row.key, row.places);
    }
  }
};

Table& table() {
  static Table* const t = new Table;  // never deleted: threads may still need texts while the process ends
  return *t;
}

// Returns the text for an errno that users may get with files, or an empty text for any other errno.
std::string errno_text(int code) {
  constexpr std::pair<int, const char*> kKeys[] = {
      {ENOSPC, "ids_errno_nospace"},  {EDQUOT, "ids_errno_quota"},     {EACCES, "ids_errno_access"},
      {EPERM, "ids_errno_permitted"}, {EROFS, "ids_errno_readonly"},   {ENOENT, "ids_errno_missing"},
      {EISDIR, "ids_errno_folder"},   {ENOTDIR, "ids_errno_nofolder"}, {EINVAL, "ids_errno_invalid"},
      {EFBIG, "ids_errno_large"},     {EIO, "ids_errno_io"},           {ENAMETOOLONG, "ids_errno_longname"}};
  for (const auto& [known, key] : kKeys) {
    if (known == code) return lintavo_string(key).toStdString();
  }
  return {};
}

}  // namespace

QString lintavo_string(std::string_view key) {
  Table& t = table();
  {
    const platform::Lock lock(t.mutex);
    const auto it = t.texts.find(key);
    if (it != t.texts.end()) return it->second;
  }
  return key.empty() ? QStringLiteral("?") : QString::fromUtf8(key.data(), static_cast<qsizetype>(key.size()));
}

QString lintavo_string(const QString& key) {
  return lintavo_string(std::string_view(key.toStdString()));
}

std::map<QString, QString> lintavo_dialog(std::string_view key) {
  Table& t = table();
  std::map<QString, QString> found;
  const platform::Lock lock(t.mutex);
  if (const auto caption = t.texts.find(key); caption != t.texts.end()) found.emplace(QString(), caption->second);
  const std::string start = std::string(key) + '.';
  for (auto it = t.texts.lower_bound(start); it != t.texts.end() && it->first.starts_with(start); ++it) {
    found.emplace(QString::fromStdString(it->first.substr(start.size())), it->second);
  }
  return found;
}

QString lintavo_load(const QString& path) {
  std::string error;
  const auto bytes = platform::read_file(path.toStdString(), 16 << 20, &error);
  if (!bytes) return QString::fromStdString(error);
  platform::set_error_texts(errno_text);
  Table& t = table();
  const platform::Lock lock(t.mutex);
  std::vector<std::string> refused;
  auto wrong = lintavo::parse_texts(
      {reinterpret_cast<const char*>(bytes->data()), bytes->size()}, [&](lintavo::Text text) REQUIRES(t.mutex) {
        const auto refuse = [&](const char* why) {
          refused.push_back("line " + std::to_string(text.line) + ": " + text.key + ' ' + why);
        };
        const QString shown = QString::fromStdString(text.text);
        if (shown.toStdString() != text.text) return refuse("is not written in UTF-8");
        const auto english = t.places.find(text.key);
        if (english == t.places.end()) {
          refuse("is the key of no text");
        } else if (english->second != text.places) {
          // The caller fills in the values for the places of the English text. Any other place would stay empty or get
          // a wrong value.
          return refuse("has other places for values than the English text");
        }
        t.texts.insert_or_assign(text.key, shown);
      });
  wrong.insert(wrong.end(), refused.begin(), refused.end());
  QString lines;
  for (const std::string& line : wrong) lines += (lines.isEmpty() ? "" : "\n") + QString::fromStdString(line);
  return lines;
}

namespace lintavo {

void add_key(const std::string& key) {
  const platform::Lock lock(table().mutex);
  table().places.emplace(key, "");
}

QString fill(const QString& format, std::initializer_list<Value> values) {
  const std::string text = format.toStdString();
  QString out;
  bool good = true;
  size_t done = 0;
  auto value = values.begin();
  const auto copy = [&](size_t last) {
    out += QString::fromUtf8(text.data() + done, static_cast<qsizetype>(last - done));
    done = last;
  };
  for (Place place = next_place(text, 0); place.kind; place = next_place(text, place.last)) {
    copy(place.first);
    if (place.kind == '?') {
      good = false;
      continue;
    }
    if (place.kind == '%') {
      out += '%';
      done = place.last;
      continue;
    }
    if (value == values.end()) {
      good = false;
      continue;
    }
    const auto& v = (value++)->value_;
    const bool is_text = std::holds_alternative<QString>(v), is_real = std::holds_alternative<double>(v);
    QString shown;
    if (is_text) {
      shown = std::get<QString>(v);
      good = good && place.kind == 's';
    } else if (place.kind == 'f') {
      const double number = is_real                              ? std::get<double>(v)
                            : std::holds_alternative<int64_t>(v) ? static_cast<double>(std::get<int64_t>(v))
                                                                 : static_cast<double>(std::get<uint64_t>(v));
      // This has room for the longest double, which has 309 digits before the point. std::to_chars is used because it
      // rounds as printf does, unlike QString.
      char digits[400];
      const auto end = std::to_chars(digits, digits + sizeof digits, number, std::chars_format::fixed,
                                     place.decimals < 0 ? 6 : place.decimals);
      shown = QString::fromLatin1(digits, end.ptr - digits);
    } else if (is_real) {
      shown = QString::number(std::get<double>(v));
      good = false;
    } else {
      const int base = place.kind == 'x' || place.kind == 'X' ? 16 : 10;
      shown = std::holds_alternative<int64_t>(v) ? QString::number(std::get<int64_t>(v), base)
                                                 : QString::number(std::get<uint64_t>(v), base);
      if (place.kind == 'X') shown = shown.toUpper();
      good = good && place.kind != 's';
    }
    if (place.zeros && !is_text && shown.startsWith('-')) {
      shown = '-' + shown.mid(1).rightJustified(place.width - 1, '0');
    } else {
      shown = shown.rightJustified(place.width, place.zeros && !is_text ? '0' : ' ');
    }
    out += shown;
    done = place.last;
  }
  copy(text.size());
  if (!good || value != values.end()) platform::log_line(1, "lintavo: values don't suit the text \"" + text + '"');
  return out;
}

}  // namespace lintavo
