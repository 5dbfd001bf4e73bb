// The lines and texts of a shape at one zoom. They are painted, say which part of a view must be painted again, and are
// tested for clicks, so that what is seen is what can be clicked.
// Shapes speak in image pixels; everything that comes out is in view pixels from the image's top-left corner.
#pragma once
#include <QFont>
#include <QPainterPath>
#include <QPen>
#include <optional>
#include <span>
#include <vector>

#include "app/imagewin/view_map.h"
#include "app/measure/records.h"

class QPainter;

namespace measure {

// The sizes of lines and letters on the screen, in an exported image or on paper. On the first two a line has at least
// one pixel, and values have the size that was chosen for them. Paper looks like a screen that shows the whole picture,
// but no line is thinner than 0.1 mm and no letter smaller than 6 points.
struct Look {
  Zoom zoom{1, 1};   // from the image to the device
  double pixel = 1;  // the size of one of the screen's pixels there
  int least = 1;     // height of letters
  QRect sent;        // the part of the picture that has to hold the values; null: all of it
  QFont values;

  double pen(double width) const;  // of so many image pixels
  // In the image, as those of texts and scale bars are.
  int letters(double points) const { return letters(points, least); }
  int letters(double points, int least) const;
};
Look look_of(const ViewMap&);

constexpr double kHandleSize = 3;      // half of a handle's side, in view pixels
constexpr double kHitTolerance = 3.2;  // view pixels on each side of a line

enum LineEnd : int { kEndNone, kEndOpen, kEndSolid, kEndBar, kEndBarOpen, kEndBarSolid };  // stored

class Drawing {
 public:
  // The part of the shape that the lines belong to, for clicks: all of it, nothing, or from 0 one that can be dragged
  // alone.
  enum Part { kWhole = -1, kDecoration = -2 };

  explicit Drawing(const Look& look) : look_(look) {}

  void pen(const LogPen& pen);    // its width grows with the zoom
  void hairline(ColorRef color);  // as thin as can be
  void no_pen() { pen_ = Qt::NoPen; }
  void fill(bool on, ColorRef color = 0);
  void part(int part) { part_ = part; }

  void line(PointD a, PointD b);  // nothing for a = b
  void polygon(std::span<const PointD> points, bool closed);
  void box(PointD a, PointD b);
  void area(PointD a, PointD b);  // not drawn, but hit inside
  void ellipse(PointD centre, double rx, double ry);
  void ring(PointD centre, double r1, double r2);  // filled between the two circles
  // From `from`, in radians, clockwise on the screen.
  void arc(PointD centre, double radius, double from, double sweep);
  void crosses(std::span<const PointD> at);  // an X of one handle's size at each
  // The ends keep their size at every zoom.
  void line_with_ends(PointD a, PointD b, LineEnd end_a, LineEnd end_b);
  // In a box, cut to it; flags of Qt::AlignmentFlag.
  void text(const QString& text, const QFont& font, ColorRef color, QRectF view_box, int flags);

  const Look& look() const { return look_; }
  double scale() const { return look_.zoom.ratio(); }
  PointD to_view(PointD image) const;  // whole view pixels, so that straight lines stay sharp
  PointD to_image(QPointF view) const { return {view.x() / scale(), view.y() / scale()}; }

  void paint(QPainter& painter) const;  // its origin is the image's corner
  QRectF bounds() const;                // of all that is painted
  // The part that lies there: the topmost one, of those from `first` on.
  std::optional<int> hit(PointD view, int first = kWhole) const;

 private:
  struct Stroke {
    QPainterPath path;
    QPen pen;
    std::optional<QColor> fill;
    int part;
    bool inside;            // a click inside hits
    bool long_run = false;  // of many straight edges: painted in pieces
  };
  struct Text {
    QString text;
    QFont font;
    ColorRef color;
    QRectF box;
    int flags;
  };
  void add(QPainterPath path, bool closed);
  void set_pen(ColorRef, LineStyle, double width);

  Look look_;
  QPen pen_ = Qt::NoPen;
  std::optional<QColor> fill_;
  int part_ = kWhole;
  std::vector<Stroke> strokes_;
  std::vector<Text> texts_;
};

// The place of a text, seen from its anchor.
enum class TextPlace { BelowRight, BelowLeft, Below, AboveRight, AboveLeft, Above, Right, Left, Centred };
QRectF place_text(QPointF anchor, TextPlace, QSizeF size);
// The place for a text at a point of a line with this direction: the line doesn't run through it.
TextPlace place_beside(PointD direction);

}  // namespace measure
