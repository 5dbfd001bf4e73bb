// A bar of a fixed length, with a tick at each end and the length as a text above it. The shape's point is the bar's
// middle.
#include <QFontMetricsF>
#include <algorithm>

#include "app/base/units.h"
#include "app/measure/geometry.h"
#include "app/measure/layers.h"
#include "app/measure/scalebar_dlg.h"
#include "app/measure/settings.h"
#include "app/measure/shapes.h"
#include "lintavo/lintavo.h"
#include "ui/modal.h"

namespace measure {
namespace {

enum Flag { kTransparent = 1, kNormal = 2, kBold = 4, kHeavy = 8 };
constexpr ColorRef kAutomaticColour = 0x0000FF;  // colour of bar and text if the user chooses "Automatic"

int weight_flag(LabelWeight weight) {
  return weight == LabelWeight::Bold ? kBold : weight == LabelWeight::Heavy ? kHeavy : kNormal;
}

class Scalebar final : public Shape {
 public:
  explicit Scalebar(const Tool& tool)
      : Shape(tool),
        fontsize_(style()[Field::fontsize]),
        color_(style().colour(Field::color)),
        bkcolor_(style().colour(Field::bkcolor)),
        flags_((style()[Field::bkmode] ? kTransparent : 0) | weight_flag(LabelWeight{style()[Field::fnWeight]})) {
    points = {{}};
  }
  void set_length(double metres, int pixels) {
    lengthMetres_ = pixels > 0 ? 0 : metres;
    lengthPixels_ = pixels > 0 ? pixels : -1;
  }

  Measures GetMeasures() const override {
    Measures m;
    const double factor = units().current().factor;
    if (lengthPixels_ > 0) {
      if (!is_calibrated()) m.lengths[0] = lengthPixels_;
    } else if (units().slot() == 0) {
      m.lengths[0] = GetPixelLength();
    } else if (is_calibrated()) {
      m.lengths[0] = factor * lengthMetres_;
    }
    return m;
  }
  std::vector<PointD> GetHandles() const override { return {}; }
  bool IsInsideRect(QRectF image) const override {
    const double scale = on_screen.drawing.scale();
    const QRectF drawn = on_screen.drawing.bounds();
    return !drawn.isNull() && image.contains(QRectF(drawn.topLeft() / scale, drawn.size() / scale));
  }

  bool EditProperties(QWidget* parent) override {
    const uint64_t self = serial;
    double metres = lengthMetres_;
    int pixels = lengthPixels_;
    if (lengthPixels_ > 0) {
      ui::Modal<CScalebarpxdlg> dialog(parent, lengthPixels_);
      if (dialog.run() != QDialog::Accepted || find_shape(self) != this) return false;
      pixels = dialog->pixels();
    } else {
      ui::Modal<CScalebarlenDlg> dialog(parent, lengthMetres_);
      if (dialog.run() != QDialog::Accepted || find_shape(self) != this) return false;
      metres = dialog->length();
    }
    if (metres == lengthMetres_ && pixels == lengthPixels_) return false;
    set_length(metres, pixels);
    Changed(LN_SHAPE_APPEARANCE);
    return true;
  }

  void Grow(double by) override {
    Shape::Grow(by);
    fontsize_ *= by;
  }
  void GetPropertyRows(PropertyRows& rows) const override {
    rows.add_number(kItemLineWidth, round_int(logpen.width), 2, 16);
    rows.add_colour(kItemLineColour, logpen.color, kAutomaticColour);
    rows.add_number(kItemFontSize, round_int(fontsize_), 5, 72);
    rows.add_number(kItemFontWeight, static_cast<int>(weight()), 0, static_cast<int>(LabelWeight::Heavy));
    rows.add_colour(kItemTextColour, color_, kAutomaticColour);
    rows.add_number(kItemTransparent, flags_ & kTransparent, 0, 1);
    rows.add_colour(kItemBackground, bkcolor_, style().colour(Field::bkcolor));
    rows.add(kItemLength).value = GetText();
    rows.coordinates = {{.label = lintavo_string("ids_layer_sheet7"), .points = points}};
  }

 protected:
  void Draw(Drawing& d) const override {
    const int length = GetPixelLength();
    if (length <= 0) return;
    const PointD at = points[0];
    const double half = length / 2, w = std::max(1.0, logpen.width), left = at.x - half, right = left + length;
    // The ticks at the two ends of the bar lie wholly between `left` and `right`, so the drawing is exactly as long as
    // the text says.
    const PointD corner{left, at.y - w}, opposite{right, at.y + w};
    constexpr double kMargin = kHandleSize;

    QRectF words;  // the area of the text, in view pixels
    const QString text = GetText();
    QFont font = label_font(1, weight());
    if (!text.isEmpty() && fontsize_ > 0) {
      font.setPixelSize(d.sizes().letters(fontsize_));
      const QFontMetricsF metrics(font);
      const PointD top = d.to_view({at.x, corner.y});
      words = place_text({top.x, top.y}, TextPlace::Above,
                         {std::ceil(metrics.horizontalAdvance(text)) + 2, std::ceil(metrics.height())});
    }
    if (!(flags_ & kTransparent)) {
      PointD a = corner - PointD{kMargin, kMargin}, b = opposite + PointD{kMargin, kMargin};
      if (!words.isNull()) {
        const PointD c = d.to_image(words.topLeft()), e = d.to_image(words.bottomRight());
        a = {std::min(a.x, c.x - kMargin), std::min(a.y, c.y)};
        b.x = std::max(b.x, e.x + kMargin);
      }
      d.fill(true, bkcolor_);
      d.no_pen();
      d.box(a, b);
      d.fill(false);
    }
    d.area(corner, opposite);
    d.pen(logpen);
    d.line({left, at.y}, {right, at.y});
    for (const double x : {left + w / 2, right - w / 2}) d.line({x, at.y - w}, {x, at.y + w});
    if (words.isNull()) return;
    d.area(d.to_image(words.topLeft()), d.to_image(words.bottomRight()));
    d.text(text, font, color_, words, Qt::AlignHCenter | Qt::AlignBottom | Qt::TextSingleLine | Qt::TextDontClip);
  }

  bool Apply(const AppearanceRow& row) override {
    switch (row.id) {
      case kItemTextColour:
        color_ = row.colour();
        return true;
      case kItemFontSize:
        fontsize_ = row.number();
        return true;
      case kItemBackground:
        bkcolor_ = row.colour();
        return true;
      case kItemTransparent:
        flags_ = row.number() ? flags_ | kTransparent : flags_ & ~kTransparent;
        return true;
      case kItemFontWeight:
        flags_ = (flags_ & ~(kNormal | kBold | kHeavy)) | weight_flag(LabelWeight{row.number()});
        return true;
      default:
        return Shape::Apply(row);
    }
  }

  Corners RecordBounds() const override { return {points[0], points[0]}; }
  void WriteTail(platform::ByteWriter& out) const override {
    out.i32(round_int(fontsize_));
    out.u32(color_);
    out.u32(bkcolor_);
    out.f64(lengthMetres_);
    out.i32(lengthPixels_);
    out.i32(flags_);
  }
  bool ReadTail(platform::ByteReader& in, const Corners& bounds, int) override {
    points = {bounds[0]};
    fontsize_ = std::clamp(in.i32(), 0, kLargest);
    color_ = in.u32();
    bkcolor_ = in.u32();
    lengthMetres_ = in.f64();
    if (!(lengthMetres_ > 0 && lengthMetres_ < 1e9)) lengthMetres_ = 0;
    lengthPixels_ = std::clamp(in.i32(), -1, 1 << 24);
    flags_ = in.i32();
    return true;
  }

 private:
  int GetPixelLength() const {
    if (lengthPixels_ > 0) return lengthPixels_;
    const double calibration = layer ? layer->set.calibration() : 0;
    return std::clamp(round_int(lengthMetres_ * calibration), 0, 1 << 24);
  }
  QString GetText() const {
    if (const int pixels = GetPixelLength(); pixels > 0 && (lengthPixels_ > 0 || units().slot() == 0))
      return QString::number(pixels) + unit_symbol(units().table()[0]);
    QString text = is_calibrated() ? format_unit_length(lengthMetres_) : QString();
    if (!text.isEmpty()) append_unit_symbol(text, true);
    return text;
  }
  LabelWeight weight() const {
    return flags_ & kBold ? LabelWeight::Bold : flags_ & kHeavy ? LabelWeight::Heavy : LabelWeight::Normal;
  }

  double fontsize_;  // font size in points
  ColorRef color_, bkcolor_;
  int flags_;
  double lengthMetres_ = 0;  // the bar's length, if it was given in metres; otherwise 0
  int lengthPixels_ = -1;    // the bar's length, if it was given in pixels; otherwise -1
};

}  // namespace

std::unique_ptr<Shape> make_scalebar(const Tool& tool) {
  return std::make_unique<Scalebar>(tool);
}

std::unique_ptr<Shape> make_scalebar(PointD at, double metres, int pixels) {
  auto bar = std::make_unique<Scalebar>(*find_tool(kKindScalebar, 0));
  bar->points = {at};
  bar->set_length(metres, pixels);
  return bar;
}

}  // namespace measure
