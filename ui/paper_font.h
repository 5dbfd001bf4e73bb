// Sets the font of a painter that may paint in a window or on paper.
#pragma once
#include <QFont>
#include <QPagedPaintDevice>
#include <QPainter>

namespace ui {

// Call this in place of QPainter::setFont. If a font of the windows were also used on paper, Qt would afterwards report
// a much too small size for it in the windows. So fonts on paper have no hinting here, because Qt treats a font without
// hinting as another font.
inline void set_font(QPainter& painter, QFont font) {
  if (dynamic_cast<QPagedPaintDevice*>(painter.device())) font.setHintingPreference(QFont::PreferNoHinting);
  painter.setFont(font);
}

}  // namespace ui
