#include "ui/qt_texts.h"

#include <QCoreApplication>
#include <QTranslator>
#include <map>
#include <string_view>

#include "lintavo/english.h"
#include "lintavo/lintavo.h"

namespace ui {
namespace {

class KeyTranslator : public QTranslator {
 public:
  explicit KeyTranslator(QObject* parent) : QTranslator(parent) {
    for (const lintavo::EnglishText& row : lintavo::english_texts()) {
      if (std::string_view(row.key).starts_with("ids_qt_")) keys_[row.text] = row.key;
    }
    keys_["OK"] = "ids_ok";
    keys_["Cancel"] = "ids_cancel";
    keys_["Close"] = "ids_close";
  }
  bool isEmpty() const override { return false; }
  QString translate(const char* context, const char* english, const char*, int) const override {
    const auto found = keys_.find(english);
    // The names of keys on the keyboard stay English, because Qt also uses them to read shortcuts.
    return found == keys_.end() || qstrcmp(context, "QShortcut") == 0 ? QString() : lintavo_string(found->second);
  }

 private:
  std::map<std::string_view, const char*> keys_;
};

}  // namespace

void translate_qt_texts() {
  QCoreApplication::installTranslator(new KeyTranslator(QCoreApplication::instance()));
}

}  // namespace ui
