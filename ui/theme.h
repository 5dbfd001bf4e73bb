// Colours of the desktop's theme, and conversions between QColor and ColorRef.
#pragma once
#include <QColor>
#include <QGuiApplication>
#include <QPalette>

#include "platform/types.h"

namespace ui {

inline QColor theme_text_color() {
  return QGuiApplication::palette().color(QPalette::WindowText);
}
inline QColor theme_back_color() {
  return QGuiApplication::palette().color(QPalette::Window);
}

inline QColor to_qcolor(ColorRef color) {
  return {red_of(color), green_of(color), blue_of(color)};
}
inline ColorRef to_color_ref(const QColor& color) {
  return make_color(static_cast<unsigned>(color.red()), static_cast<unsigned>(color.green()),
                    static_cast<unsigned>(color.blue()));
}

}  // namespace ui
