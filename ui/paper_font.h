// Fonts for what may be painted on paper.
#pragma once
#include <QFont>
#include <QPagedPaintDevice>
#include <QPainter>

namespace ui {

// In place of QPainter::setFont. Qt shares what it knows of a font among all devices, and after a printer has used the
// windows' font it reports that at a twelfth of its size. Without hinting it counts as another font.
inline void set_font(QPainter& painter, QFont font) {
  if (dynamic_cast<QPagedPaintDevice*>(painter.device())) font.setHintingPreference(QFont::PreferNoHinting);
  painter.setFont(font);
}

}  // namespace ui
