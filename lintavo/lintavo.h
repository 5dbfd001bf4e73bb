// Texts that users see, by key. The English ones stand in each folder's texts.en (form: lintavo/text_file.h); the build
// joins them and refuses a key that the code names but no folder gives. A user's language file may replace any of them.
// Usable from every thread.
#pragma once
#include <QByteArray>
#include <QString>
#include <QStringView>
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>

// The text of a key such as "ids_memory". Never empty: an unknown key gives the key itself.
QString lintavo_string(std::string_view key);
QString lintavo_string(const QString& key);
inline QString lintavo_string(const char* key) {
  return lintavo_string(std::string_view(key));
}

// Caption (at "") and texts by control name of a dialog such as "IDD_GAMMA". ui::Form::localise applies them.
std::map<QString, QString> lintavo_dialog(std::string_view key);

// Replaces texts by those of a language file of the same form, in UTF-8. A text whose places (%s, %d ...) differ from
// the English ones is left out. Returns what was wrong, one line each; empty: nothing. A missing file is an error too.
QString lintavo_load(const QString& path);

namespace lintavo {

// One value for format_text: a text, a whole number or a floating-point number.
class Value {
 public:
  Value(const QString& text) : value_(text) {}
  Value(QStringView text) : value_(text.toString()) {}
  Value(const char* text) : value_(QString::fromUtf8(text)) {}
  Value(const std::string& text) : value_(QString::fromStdString(text)) {}
  Value(std::string_view text) : value_(QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()))) {}
  template <std::integral I>
  Value(I number) {
    if constexpr (std::is_signed_v<I>) {
      value_ = static_cast<int64_t>(number);
    } else {
      value_ = static_cast<uint64_t>(number);
    }
  }
  template <std::floating_point F>
  Value(F number) : value_(static_cast<double>(number)) {}

 private:
  friend QString fill(const QString& format, std::initializer_list<Value> values);
  std::variant<QString, int64_t, uint64_t, double> value_;
};
QString fill(const QString& format, std::initializer_list<Value> values);

}  // namespace lintavo

// Fills %s %d %u %x %f (also %04u, %8d, %.2f) and %% itself, with a decimal point: no text ever reaches printf.
// A value that doesn't suit its place is shown in its own plain form; a place without a value stays as it stands. Both,
// and values left over, are written to the log.
template <class... Values>
QString format_text(const QString& format, const Values&... values) {
  return lintavo::fill(format, {lintavo::Value(values)...});
}
