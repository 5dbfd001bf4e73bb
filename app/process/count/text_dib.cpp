#include "app/process/count/text_dib.h"

#include <QApplication>
#include <QFontMetrics>
#include <QImage>
#include <QPainter>
#include <cstdlib>

TextDib::TextDib(PackedDib& target) : target_(target.edit()), font_(QApplication::font("QMenu")) {
  font_.setStyleStrategy(QFont::NoAntialias);
  height_ = QFontMetrics(font_).height();
}

const TextDib::Glyph& TextDib::glyph(QChar character) {
  Glyph& made = glyphs_[character];
  if (made.advance > 0) return made;
  const QFontMetrics metrics(font_);
  made.advance = metrics.horizontalAdvance(character);
  QImage cell(made.advance + 1, height_, QImage::Format_RGB32);
  cell.fill(Qt::black);
  QPainter painter(&cell);
  painter.setFont(font_);
  painter.setPen(Qt::white);
  painter.drawText(0, metrics.ascent(), character);
  for (int y = 0; y < cell.height(); ++y) {
    for (int x = 0; x < cell.width(); ++x) {
      if (qGreen(cell.pixel(x, y)) >= 128) made.pixels.emplace_back(x, y);
    }
  }
  return made;
}

void TextDib::text_dib_draw(const QString& text, int x, int y, ColorRef colour, bool invert) {
  if (!target_.rows) return;
  int width = 0;
  for (const QChar character : text) width += glyph(character).advance;
  int64_t left = int64_t{x} - width / 2;
  const int64_t top = int64_t{y} + height_ / 2;
  std::vector<uint8_t*> pixels;
  for (const QChar character : text) {
    const Glyph& drawn = glyph(character);
    for (const QPoint p : drawn.pixels) {
      const int64_t column = left + p.x(), row = top - p.y();
      if (column < 0 || column >= target_.width || row < 0 || row >= target_.height) continue;
      pixels.push_back(target_.rows + static_cast<size_t>(row) * target_.stride + 3 * column);
    }
    left += drawn.advance;
  }
  if (invert) {
    // The inverse of a pixel is hardly visible if its brightness differs from the pixel's by less than this.
    constexpr int kSeen = 80;
    size_t hidden = 0;
    int64_t sum = 0;
    for (const uint8_t* const p : pixels) {
      const int grey = qGray(p[2], p[1], p[0]);
      hidden += std::abs(2 * grey - 255) < kSeen;
      sum += grey;
    }
    invert = hidden * 8 <= pixels.size();
    colour = sum * 2 > std::ssize(pixels) * 255 ? 0 : 0xFFFFFF;
  }
  const uint8_t bytes[] = {static_cast<uint8_t>(blue_of(colour)), static_cast<uint8_t>(green_of(colour)),
                           static_cast<uint8_t>(red_of(colour))};
  for (uint8_t* const pixel : pixels) {
    for (int i = 0; i < 3; ++i) pixel[i] = invert ? static_cast<uint8_t>(~pixel[i]) : bytes[i];
  }
}
