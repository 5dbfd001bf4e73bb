// Sets the font of a painter that may paint in a window or on paper.
#pragma once
#include <QFont>
#include <QPagedPaintDevice>
#include <QPainter>

namespace ui {

// Call this in place of QPainter::setFont. Qt keeps one size of a font for all devices: if a printer used the font of
// the windows, Qt would afterwards report only a twelfth of its size in the windows, too. So fonts on paper have no
// hinting here, because Qt treats a font without hinting as another font.
inline void set_font(QPainter& painter, QFont font) {
  if (dynamic_cast<QPagedPaintDevice*>(painter.device())) font.setHintingPreference(QFont::PreferNoHinting);
  painter.setFont(font);
}

}  // namespace ui
