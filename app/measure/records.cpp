#include "app/measure/records.h"

#include <algorithm>
#include <cmath>

#include "app/base/record_text.h"
#include "app/measure/geometry.h"
#include "platform/math.h"

namespace measure {
namespace {

constexpr int kFaceUnits = 32;

double near(int v) {
  return std::clamp(v, -kFarthest, kFarthest);
}

}  // namespace

Qt::PenStyle to_qt(LineStyle style) {
  static constexpr Qt::PenStyle kStyles[] = {Qt::SolidLine, Qt::DashLine, Qt::DotLine, Qt::DashDotLine,
                                             Qt::DashDotDotLine};
  return kStyles[std::clamp(static_cast<int>(style), 0, kLastLineStyle)];
}

QFont to_qfont(const LogFont& f) {
  QFont font(f.face);
  font.setPixelSize(std::clamp(round_int(std::abs(f.height) * 96 / 72), 1, 20000));
  font.setWeight(static_cast<QFont::Weight>(std::clamp(f.weight, 100, 900)));
  font.setItalic(f.italic != 0);
  font.setUnderline(f.underline != 0);
  font.setStrikeOut(f.strikeOut != 0);
  return font;
}

LogFont from_qfont(const QFont& font) {
  LogFont f;
  f.height = -std::clamp(round_int(font.pixelSize() > 0 ? font.pixelSize() * 72 / 96.0 : font.pointSizeF()), 1, 1000);
  f.weight = font.weight();
  f.italic = font.italic();
  f.underline = font.underline();
  f.strikeOut = font.strikeOut();
  f.face = font.family().left(kFaceUnits - 1);
  return f;
}

PointD read_point(platform::ByteReader& in) {
  const int x = in.i32(), y = in.i32();
  return {near(x), near(y)};
}

void write_point(platform::ByteWriter& out, PointD p) {
  out.i32(rounded(p).x);
  out.i32(rounded(p).y);
}

LogPen read_pen(platform::ByteReader& in) {
  const uint32_t style = in.u32();
  const int width = in.i32();
  in.skip(4);  // skips 4 bytes that the program doesn't use
  return {style <= kLastLineStyle ? static_cast<LineStyle>(style) : LineStyle::Solid,
          std::clamp<double>(width, 0, kLargest), in.u32()};
}

void write_pen(platform::ByteWriter& out, const LogPen& pen) {
  out.i32(static_cast<int>(pen.style));
  out.i32(round_int(pen.width));
  out.i32(0);
  out.u32(pen.color);
}

LogFont read_font(platform::ByteReader& in, bool wide) {
  LogFont f;
  f.height = std::clamp(in.i32(), -1000, 1000);
  f.width = in.i32();
  f.escapement = in.i32();
  f.orientation = in.i32();
  f.weight = in.i32();
  for (uint8_t* byte : {&f.italic, &f.underline, &f.strikeOut, &f.charSet, &f.outPrecision, &f.clipPrecision,
                        &f.quality, &f.pitchAndFamily}) {
    *byte = in.u8();
  }
  f.face = wide ? read_text(in, kFaceUnits) : from_code_page(in.bytes(kFaceUnits)).left(kFaceUnits - 1);
  return f;
}

void write_font(platform::ByteWriter& out, const LogFont& f) {
  // The height is rounded down, so that the text still fits into its box.
  const auto height = static_cast<int>(std::min(std::abs(f.height) + 0.01, 1000.0));
  for (const int number : {f.height < 0 ? -height : height, f.width, f.escapement, f.orientation, f.weight})
    out.i32(number);
  for (const uint8_t byte :
       {f.italic, f.underline, f.strikeOut, f.charSet, f.outPrecision, f.clipPrecision, f.quality, f.pitchAndFamily}) {
    out.u8(byte);
  }
  write_text(out, f.face, kFaceUnits);
}

}  // namespace measure
