#include "app/base/record_text.h"

#include <iconv.h>

#include <QLocale>
#include <algorithm>

namespace {

const char* code_page() {
  const QLocale locale = QLocale::system();
  switch (locale.language()) {
    case QLocale::Japanese:
      return "CP932";
    case QLocale::Chinese:
      return locale.script() == QLocale::TraditionalChineseScript ? "CP950" : "CP936";
    case QLocale::Korean:
      return "CP949";
    case QLocale::Russian:
    case QLocale::Ukrainian:
    case QLocale::Bulgarian:
      return "CP1251";
    default:
      return "CP1252";
  }
}

}  // namespace

QString read_text(platform::ByteReader& in, size_t units) {
  const std::u16string field = in.text16(units);
  return QString::fromStdU16String(field.substr(0, std::min(field.find(u'\0'), units - 1)));
}

void write_text(platform::ByteWriter& out, const QString& text, size_t units) {
  out.text16(text.left(static_cast<qsizetype>(units) - 1).toStdU16String(), units);
}

QString from_code_page(std::span<const uint8_t> bytes) {
  bytes = bytes.first(static_cast<size_t>(std::find(bytes.begin(), bytes.end(), 0) - bytes.begin()));
  const QByteArray raw(reinterpret_cast<const char*>(bytes.data()), static_cast<qsizetype>(bytes.size()));
  const iconv_t converter = iconv_open("UTF-8", code_page());
  if (converter == reinterpret_cast<iconv_t>(-1)) return QString::fromLatin1(raw);
  QByteArray text(raw.size() * 4, 0);
  char *from = const_cast<char*>(raw.data()), *to = text.data();
  size_t left = static_cast<size_t>(raw.size()), room = static_cast<size_t>(text.size());
  const bool ok = iconv(converter, &from, &left, &to, &room) != static_cast<size_t>(-1);
  iconv_close(converter);
  return ok ? QString::fromUtf8(text.first(to - text.data())) : QString::fromLatin1(raw);
}
