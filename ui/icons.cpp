#include "ui/icons.h"

#include <QGuiApplication>
#include <QIconEngine>
#include <QPainter>
#include <QPalette>
#include <QPixmap>
#include <QSvgRenderer>
#include <cstring>

namespace ui {
namespace {

// SVG shapes in a square of 24 x 24, with lines of width 1.6 in the colour of the text. Shapes of the class `fill` are
// filled with that colour.
struct Drawing {
  const char *name, *shapes;
};
constexpr Drawing kDrawings[] = {
    {"open", "<path d='M3 19V6h6l2 2.5h8V11'/><path d='M3 19l3-8h15.5l-3 8z'/>"},
    {"save", "<path d='M4 4h13l3 3v13H4z'/><path d='M8 4v5h7V4M7 20v-7h10v7'/>"},
    {"quick-save",
     "<path d='M4 4h13l3 3v5'/><path d='M4 4v16h7M8 4v5h7V4'/><path d='M17.5 12l-3.5 5h3l-1 5 4.500-6h-3z'/>"},
    {"save-all", "<path d='M7 3h11l3 3v11H7z'/><path d='M10 3v4h6V3M10 17v-5h8v5M4 7v13h13'/>"},
    {"undo", "<path d='M8 5L4 9l4 4'/><path d='M4 9h9.500a5.500 5.500 0 0 1 0 11H9'/>"},
    {"redo", "<path d='M16 5l4 4-4 4'/><path d='M20 9h-9.500a5.500 5.500 0 0 0 0 11H15'/>"},
    {"cut",
     "<circle cx='6.500' cy='18' r='2.500'/><circle cx='17.500' cy='18' r='2.500'/><path d='M8 16L16 4M16 16L8 4'/>"},
    {"copy", "<path d='M9 8h11v13H9z'/><path d='M15 8V3H4v13h5'/>"},
    {"paste", "<path d='M8 5H5v16h14V5h-3'/><path d='M8 3h8v4H8zM8 12h8M8 16h6'/>"},
    {"delete", "<path d='M5 7h14M10 7V4h4v3M7 7l1 13h8l1-13M10.500 11v5.500M13.500 11v5.500'/>"},
    {"print", "<path d='M7 9V3h10v6M7 18H4V9h16v9h-3'/><path d='M7 14h10v7H7z'/>"},
    {"zoom-in",
     "<circle cx='10.500' cy='10.500' r='6.500'/><path d='M15.500 15.500L21 21M7.500 10.500h6M10.500 7.500v6'/>"},
    {"zoom-out", "<circle cx='10.500' cy='10.500' r='6.500'/><path d='M15.500 15.500L21 21M7.500 10.500h6'/>"},
    {"fit", "<path d='M4 9V4h5M15 4h5v5M20 15v5h-5M9 20H4v-5'/><path d='M8.500 8.500h7v7h-7z'/>"},
    {"actual-size",
     "<path d='M3.500 5h17v14h-17z'/><path d='M7 9.500L8.500 8.500V15.500M15 9.500L16.500 8.500V15.500M12 10.500v.3M12 "
     "13.700v.3'/>"},
    {"hand",
     "<path d='M8 12V6a1.400 1.400 0 0 1 2.800 0v4.500V4.500a1.400 1.400 0 0 1 2.800 0v6V6a1.400 1.400 0 0 1 2.800 "
     "0v6V9a1.400 1.400 0 0 1 2.800 0v6.500c0 3.500-2.300 5.500-5.600 5.500-2.700 0-4.200-1-5.600-3.200L5 "
     "13.500c-.8-1.300 1-2.600 2-1.500z'/>"},
    {"select", "<path stroke-dasharray='3 2.400' d='M4 4h16v16H4z'/>"},
    {"full-screen", "<path d='M4 9V4h5M15 4h5v5M20 15v5h-5M9 20H4v-5'/>"},
    {"camera", "<path d='M3 7.500h4.500l1.500-2.500h6l1.500 2.500H21V19H3z'/><circle cx='12' cy='13' r='3.600'/>"},
    {"exposure",
     "<circle cx='12' cy='12' r='4.200'/><path d='M12 2.500v3M12 18.500v3M2.500 12h3M18.500 12h3M5.300 5.300l2.100 "
     "2.100M16.600 16.600l2.100 2.100M18.700 5.300l-2.100 2.100M7.400 16.600l-2.100 2.100'/>"},
    {"white-balance", "<circle cx='12' cy='12' r='8.500'/><path class='fill' d='M12 3.500a8.500 8.500 0 0 1 0 17z'/>"},
    {"sliders",
     "<path d='M3 7h9M17 7h4M3 17h3M11 17h10'/><circle cx='14.500' cy='7' r='2.500'/><circle cx='8.500' cy='17' "
     "r='2.500'/>"},
    {"bit-depth", "<path d='M3 20v-4h4.500v-4H12V8h4.500V4H21v16z'/>"},
    {"mains", "<circle cx='12' cy='12' r='8.500'/><path d='M6.500 12c1.500-5 4-5 5.500 0s4 5 5.500 0'/>"},
    {"speed", "<path d='M5.500 19a9 9 0 1 1 13 0zM12 14l4-5.500'/>"},
    {"colours", "<circle cx='12' cy='8.500' r='5'/><circle cx='8' cy='15' r='5'/><circle cx='16' cy='15' r='5'/>"},
    {"sampling", "<path class='fill' d='M5 5h4v4H5zM15 15h4v4h-4z'/><path d='M15 5h4v4h-4zM5 15h4v4H5z'/>"},
    {"dark-field", "<path d='M20 14.500A8.500 8.500 0 1 1 9.500 4a7 7 0 0 0 10.500 10.500z'/>"},
    {"black", "<path d='M4 4h16v16H4z'/><path class='fill' d='M4 20L20 4v16z'/>"},
    {"cooling",
     "<path d='M12 3v18M4.200 7.500l15.600 9M19.800 7.500l-15.600 9M9.500 4.500L12 7l2.500-2.500M9.500 19.500L12 "
     "17l2.500 2.500'/>"},
    {"gain", "<path d='M6 5v14l12-7zM2.500 12H6M18 12h3.500'/>"},
    {"binning", "<path d='M4 4h16v16H4zM12 4v16M4 12h16'/><path class='fill' d='M4 4h8v8H4z'/>"},
    {"time-lapse", "<circle cx='12' cy='12' r='8.500'/><path d='M12 7v5l3.500 2'/>"},
    {"record", "<circle cx='12' cy='12' r='8.500'/><circle class='fill' cx='12' cy='12' r='4'/>"},
    {"batch-record",
     "<path d='M4 4h13v13'/><circle cx='10.500' cy='14' r='6.500'/><circle class='fill' cx='10.500' cy='14' "
     "r='2.800'/>"},
    {"pause", "<path d='M5 5v14l8-7zM16 5.500v13M19.500 5.500v13'/>"},
    {"stop", "<path d='M6 6h12v12H6z'/>"},
    {"broadcast",
     "<circle class='fill' cx='12' cy='12' r='1.800'/><path d='M8 16a5.600 5.600 0 0 1 0-8M16 8a5.600 5.600 0 0 1 0 "
     "8M5 19a9.900 9.900 0 0 1 0-14M19 5a9.900 9.900 0 0 1 0 14'/>"},
    {"previous", "<path d='M6 5v14M19 5L9 12l10 7z'/>"},
    {"next", "<path d='M18 5v14M5 5l10 7-10 7z'/>"},
    {"crosshairs", "<path d='M12 3v18M3 12h18'/>"},
    {"mark-circle", "<circle cx='12' cy='12' r='6'/><path d='M12 3v18M3 12h18'/>"},
    {"mark-hole", "<circle cx='12' cy='12' r='6'/><path d='M12 2.500v5M12 16.500v5M2.500 12h5M16.500 12h5'/>"},
    {"mark-centre",
     "<path d='M12 3v5.500M12 15.500V21M3 12h5.500M15.500 12H21'/><circle class='fill' cx='12' cy='12' r='1.500'/>"},
    {"pointer", "<path d='M6 3.500l12 10.500-6 .6L9 20.500z'/>"},
    {"point", "<circle class='fill' cx='12' cy='12' r='2.200'/><path d='M12 4v4M12 16v4M4 12h4M16 12h4'/>"},
    {"angle", "<path d='M18.500 5L4 19h16'/><path d='M11 12.500a8.500 8.500 0 0 1 2.500 6.500'/>"},
    {"line",
     "<path d='M5.500 18.500l13-13'/><circle class='fill' cx='5' cy='19' r='1.700'/><circle class='fill' cx='19' "
     "cy='5' r='1.700'/>"},
    {"rectangle", "<path d='M4 6h16v12H4z'/>"},
    {"ellipse", "<ellipse cx='12' cy='12' rx='9' ry='6'/>"},
    {"polygon", "<path d='M7 4.500l11 2 2.500 8.500-8 5.500L3.500 14z'/>"},
    {"circle",
     "<circle cx='12' cy='12' r='8.500'/><path d='M12 12l6-6'/><circle class='fill' cx='12' cy='12' r='1.400'/>"},
    {"arc",
     "<path d='M4 17.500a9 9 0 0 1 16 0'/><circle class='fill' cx='4' cy='17.500' r='1.600'/><circle class='fill' "
     "cx='20' cy='17.500' r='1.600'/>"},
    {"arrow", "<path d='M4.500 19.500l14.500-15M12 5l7.500-1-1 7.500'/>"},
    {"text", "<path d='M5 8V5h14v3M12 5v14M9 19h6'/>"},
    {"scale-bar", "<path d='M4 12v6h16v-6'/><path d='M8 8l1.500-1V12M13 12h3V7h-3z'/>"},
    {"calibrate", "<path d='M3 9h18v7H3z'/><path d='M6.500 9v3M10 9v4.500M13.500 9v3M17 9v4.500'/>"},
    {"curve", "<path d='M4 17c3-12 6-12 8-5s5 6 8-5'/>"},
    {"wider", "<path d='M3 12h7M14 12h7M6.500 8.500L3 12l3.500 3.500M17.500 8.500L21 12l-3.500 3.500'/>"},
    {"narrower", "<path d='M2.500 12H10M14 12h7.500M6.500 8.500L10 12l-3.500 3.500M17.500 8.500L14 12l3.500 3.500'/>"},
    {"taller", "<path d='M12 3v7M12 14v7M8.500 6.500L12 3l3.500 3.500M8.500 17.500L12 21l3.500-3.500'/>"},
    {"flatter", "<path d='M12 2.500V10M12 14v7.500M8.500 6.500L12 10l3.500-3.500M8.500 17.500L12 14l3.500 3.500'/>"},
    {"paint", "<path d='M12 3.500c3.500 4.500 6 7.500 6 11a6 6 0 0 1-12 0c0-3.500 2.500-6.500 6-11z'/>"},
    {"folder", "<path d='M3 6h6.500l2 2.500H21V19H3z'/>"},
    {"gallery", "<path d='M4 4h7v7H4zM13 4h7v7h-7zM4 13h7v7H4zM13 13h7v7h-7z'/>"},
    {"image",
     "<path d='M3.500 5h17v14h-17z'/><path d='M4 16.500l5-5 4 4 2.500-2.500 5 4.500'/><circle cx='15.500' cy='9' "
     "r='1.500'/>"},
    {"layers",
     "<path d='M12 4l9 4.500-9 4.500-9-4.500zM3.500 12.500L12 17l8.500-4.500M3.500 16.500L12 21l8.500-4.500'/>"},
    {"linear", "<path d='M4 4v16h16M8 16L19 5'/>"},
    {"logarithmic", "<path d='M4 4v16h16M8 17c0-8 4-11 12-11'/>"},
    {"histogram", "<path d='M4 4v16h16'/><path d='M8 17v-4M11.500 17V8M15 17v-6M18.500 17v-2.500'/>"},
    {"list", "<path d='M8.500 6H20M8.500 12H20M8.500 18H20M4 6h1M4 12h1M4 18h1'/>"},
    {"settings",
     "<path d='M4 7h9M17 7h3M4 17h3M11 17h9'/><circle cx='15' cy='7' r='2'/><circle cx='9' cy='17' r='2'/>"},
    {"add", "<path d='M12 5v14M5 12h14'/>"},
    {"remove", "<path d='M5 12h14'/>"},
    {"left", "<path d='M19 12H5M11 6l-6 6 6 6'/>"},
    {"right", "<path d='M5 12h14M13 6l6 6-6 6'/>"},
    {"up", "<path d='M12 19V5M6 11l6-6 6 6'/>"},
    {"down", "<path d='M12 5v14M6 13l6 6 6-6'/>"},
    {"rotate", "<path d='M15 3l3 3-3 3'/><path d='M18 6h-6a7 7 0 1 0 7 7'/>"},
    {"flip-horizontal", "<path d='M12 3v18M9 7L3.500 17H9zM15 7l5.500 10H15z'/>"},
    {"flip-vertical", "<path d='M3 12h18M7 9L17 3.500V9zM7 15l10 5.500V15z'/>"},
    {"crop", "<path d='M7 2.500V17h14.500M2.500 7H17v14.500'/>"},
    {"excel", "<path d='M4 4h16v16H4zM4 9h16M4 14.500h16M9.500 4v16'/>"},
    {"eye",
     "<path d='M2.500 12C5 7.500 8.300 5.500 12 5.500s7 2 9.500 6.500c-2.500 4.500-5.800 6.500-9.500 6.500S5 16.500 "
     "2.500 12z'/><circle cx='12' cy='12' r='3'/>"},
    {"current", "<path d='M4.500 12.500l5 5L19.500 6.500'/>"},
    {"pin", "<path d='M8 4h8M9.500 4v6l-3 4h11l-3-4V4M12 14v6.500'/>"},
    {"rename", "<path d='M4 20l1-4.500L16.500 4l3.500 3.500L8.500 19zM14 6.500L17.500 10'/>"},
    {"highlight",
     "<path d='M4 6h16M4 18h16'/><path class='fill' d='M4 10h11v4H4z'/><path d='M19 9.500v5M16.500 12h5'/>"},
    {"report", "<path d='M5 3h9.500L19 7.500V21H5z'/><path d='M14 3v5h5M8 12h8M8 15h8M8 18h5'/>"},
};

QByteArray document(const char* shapes, const QColor& colour) {
  return QByteArray("<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 24 24'><g fill='none' stroke='") +
         colour.name().toLatin1() + "' stroke-width='1.600' stroke-linecap='round' stroke-linejoin='round'>" +
         QByteArray(shapes).replace("class='fill'", "fill='" + colour.name().toLatin1() + "'") + "</g></svg>";
}

class LineEngine : public QIconEngine {
 public:
  explicit LineEngine(const Drawing& drawing) : drawing_(drawing) {}
  void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override {
    const auto group = mode == QIcon::Disabled ? QPalette::Disabled : QPalette::Active;
    const QColor colour = QGuiApplication::palette().color(
        group, mode == QIcon::Selected ? QPalette::HighlightedText : QPalette::WindowText);
    QSvgRenderer renderer(document(drawing_.shapes, colour));
    renderer.render(painter, rect);
  }
  QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override {
    if (size.isEmpty()) return {};  // a list asks for the icon before its rows have a size
    QPixmap result(size);
    result.fill(Qt::transparent);
    QPainter painter(&result);
    paint(&painter, {{}, size}, mode, state);
    return result;
  }
  QIconEngine* clone() const override { return new LineEngine(drawing_); }

 private:
  const Drawing& drawing_;
};

}  // namespace

QIcon icon(const char* name) {
  for (const Drawing& drawing : kDrawings) {
    if (name && !strcmp(drawing.name, name)) return QIcon(new LineEngine(drawing));
  }
  return {};
}

}  // namespace ui
