// Pens and fonts in the form that shapes, settings and stored layers use.
#pragma once
#include <QFont>
#include <QString>
#include <cstdint>

#include "platform/bytes.h"
#include "platform/types.h"

namespace measure {

enum class LineStyle { Solid, Dash, Dot, DashDot, DashDotDot };  // the values are stored, so they must not change
constexpr int kLastLineStyle = static_cast<int>(LineStyle::DashDotDot);
Qt::PenStyle to_qt(LineStyle);

struct LogPen {
  LineStyle style = LineStyle::Solid;
  // Width in image pixels, stored as a whole number. A line of width 0 is as thin as possible at every zoom.
  double width = 0;
  ColorRef color = 0;
  bool operator==(const LogPen&) const = default;
};

// With the address sanitizer, g++ 12 wrongly warns that members of LogFont are uninitialised, whenever a variant that
// can hold a LogFont is moved.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
// Stored as 92 bytes. Members that the program doesn't use keep the values that were read.
struct LogFont {
  double height = -16;  // in points, stored as a whole number; the sign doesn't matter
  int width = 0, escapement = 0, orientation = 0;
  int weight = 400;
  uint8_t italic = 0, underline = 0, strikeOut = 0, charSet = 1;
  uint8_t outPrecision = 0, clipPrecision = 0, quality = 0, pitchAndFamily = 0;
  QString face;  // 31 characters at most
  bool operator==(const LogFont&) const = default;
};
#pragma GCC diagnostic pop
QFont to_qfont(const LogFont&);
LogFont from_qfont(const QFont&);

// Coordinates far outside any image are brought nearer when they are read, so that sums of a few coordinates never
// overflow.
constexpr int kFarthest = 1 << 28;
constexpr int kLargest = 1000;  // larger line widths and letter sizes are reduced to this when they are read
PointD read_point(platform::ByteReader&);
void write_point(platform::ByteWriter&, PointD);  // writes the coordinates as whole pixels
LogPen read_pen(platform::ByteReader&);           // reads 16 bytes
void write_pen(platform::ByteWriter&, const LogPen&);
// With `wide` the font's name is in UTF-16. Otherwise the name is in the code page of the user's language, and the
// record has 60 bytes.
LogFont read_font(platform::ByteReader&, bool wide);
void write_font(platform::ByteWriter&, const LogFont&);

}  // namespace measure
