// The defaults of new shapes, with one record for each group of shape kinds. A single table lists the values of each
// group, with their built-in defaults and their allowed ranges. The settings and the options page use this table.
#pragma once
#include <array>

#include "app/measure/kinds.h"
#include "app/measure/property_rows.h"
#include "app/measure/records.h"

namespace measure {

// The groups of shape kinds that share their defaults, in the order of the options page.
enum class Style {
  POINT,
  LINE,
  LINE3P,
  PARALLEL,
  PARALLEL4,
  VERTICAL,
  ANGLE,
  RECTANGLE,
  CIRCLE,
  ARC,
  ANNULUS,
  TWOCIRCLE,
  ELLIPSE,
  POLY,
  CURVE,
  SCALEBAR,
  TEXT,
  ARROW
};
constexpr int kStyles = 18;

struct StyleGroup {
  const char* prefix;   // the beginning of its settings' names, such as "POINT_"
  ShapeKind kind;       // the group allows the same labels as this kind of shape
  const char* caption;  // a key of texts.en
};
extern const std::array<StyleGroup, kStyles> g_style_groups;

enum class Field {
  logpen_style,
  logpen_width,
  logpen_color,
  blogpenx,  // whether the second pen draws extensions and centre lines
  logpenx_style,
  logpenx_width,
  logpenx_color,
  bBrush,
  logbrush_color,
  label,   // a LabelKind
  arrow1,  // the LineEnd at the first point
  arrow2,  // the LineEnd at the second point
  arrow,   // the LineEnd at both points; for Style::ARROW, 0 is an open head and 1 a solid one
  len,     // the length of the arms of the cross that marks a point
  bPen,    // whether a text has a frame
  font_height,
  font_weight,
  font_italic,
  font_face,  // the name of a text's font, which is in KindStyle::face
  color,      // the colour of a text or scale bar
  format,     // the TextAlign of a text
  fontsize,   // the font size of a scale bar; the following fields belong to scale bars, too
  bkcolor,
  bkmode,   // the background of a scale bar is transparent unless this is 0
  fnWeight  // a LabelWeight
};
constexpr int kFields = static_cast<int>(Field::fnWeight) + 1;
const char* field_name(Field);  // returns how the name of the field's setting ends, such as "logpen.lopnStyle"

struct KindStyle {
  std::array<int, kFields> values{};
  QString face;
  bool underline = false, strike_out = false;  // for texts; these values are not stored
  int operator[](Field f) const { return values[static_cast<size_t>(f)]; }
  int& operator[](Field f) { return values[static_cast<size_t>(f)]; }
  ColorRef colour(Field f) const { return static_cast<ColorRef>((*this)[f]); }
  LogPen logpen() const {
    return {LineStyle{(*this)[Field::logpen_style]}, 1.0 * (*this)[Field::logpen_width], colour(Field::logpen_color)};
  }
  LogPen logpenx() const {
    return {LineStyle{(*this)[Field::logpenx_style]}, 1.0 * (*this)[Field::logpenx_width],
            colour(Field::logpenx_color)};
  }
  LogFont logfont() const;
  bool operator==(const KindStyle&) const = default;
};
extern std::array<KindStyle, kStyles> g_kind_styles;
KindStyle& style_of(Style);

struct StyleField {
  Style style;
  Field field;
  int builtin, lo, hi;
  // What allowed_value does with a stored value outside lo..hi. Clamp takes the nearer bound; ClampUnsigned does, too,
  // but treats negative values as very large ones. UseDefault takes the built-in value. Keep leaves the value as it is.
  // FontHeight works like Clamp, but compares the value without its sign. FontWeight takes the built-in value for all
  // values except lo and hi. Label replaces a label that the kind doesn't allow by the first allowed one.
  enum Rule { Clamp, ClampUnsigned, UseDefault, Keep, Label, FontHeight, FontWeight } rule;
  PropertyItem item;  // the field's row on the options page
};
extern const std::array<StyleField, 109> g_style_fields;  // grouped by style, in the order of the options page

// Returns the stored value, or the value that the field's rule gives instead.
int allowed_value(const StyleField&, int stored);
std::array<KindStyle, kStyles> builtin_styles();

}  // namespace measure
