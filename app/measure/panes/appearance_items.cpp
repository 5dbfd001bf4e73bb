#include "app/measure/panes/appearance_items.h"

#include <algorithm>

#include "app/measure/shape.h"
#include "lintavo/lintavo.h"

namespace measure {
namespace {

struct ItemRow {
  const char* caption;
  GridItem::Kind kind;
};
// The rows are in the order of PropertyItem.
constexpr ItemRow kItems[] = {
    {"ids_layer_size", GridItem::Number},       {"ids_layer_linewidth", GridItem::Number},
    {"ids_layer_linecolor", GridItem::Colour},  {"ids_layer_linestyle", GridItem::PenStyle},
    {"ids_layer_fill", GridItem::Flag},         {"ids_layer_fillcolor", GridItem::Colour},
    {"ids_layer_arrow", GridItem::ArrowHead},   {"ids_layer_arrow", GridItem::ArrowHead},
    {"ids_layer_font", GridItem::Font},         {"ids_layer_textcolor", GridItem::Colour},
    {"ids_layer_textalign", GridItem::List},    {"ids_layer_frame", GridItem::Flag},
    {"ids_layer_mline", GridItem::Flag},        {"ids_layer_mlinewidth", GridItem::Number},
    {"ids_layer_mlinecolor", GridItem::Colour}, {"ids_layer_mlinestyle", GridItem::PenStyle},
    {"ids_layer_edittext", GridItem::Button},   {"ids_layer_labeltype", GridItem::List},
    {"ids_layer_fontsize", GridItem::Number},   {"ids_layer_sheet5", GridItem::Button},
    {"ids_layer_bkclr", GridItem::Colour},      {"ids_layer_trans", GridItem::Flag},
    {"ids_fontweight", GridItem::List},         {"ids_name", GridItem::Button},
    {"ids_layer_arrow", GridItem::ArrowHead},   {"ids_layer_arrow", GridItem::ArrowHead},
};

QStringList options_of(const AppearanceRow& row) {
  QStringList options;
  const auto add = [&](std::initializer_list<const char*> keys) {
    for (const char* key : keys) options << lintavo_string(key);
  };
  if (row.id == kItemTextAlign) add({"ids_layer_textleft", "ids_toolbar_center", "ids_layer_textright"});
  if (row.id == kItemFontWeight) add({"ids_fontweight_normal", "ids_fontweight_bold", "ids_fontweight_heavy"});
  if (row.id == kItemLabelKind) {
    for (const LabelKind kind : allowed_label_kinds(row.shapeKind)) options << label_kind_text(kind);
    options << label_kind_text(kLabelNone);
  }
  return options;
}

// Returns the index of the row's label kind in the list of choices: first come the kinds that the shape allows, then
// "none".
int place_of_label(const AppearanceRow& row) {
  const auto allowed = allowed_label_kinds(row.shapeKind);
  if (row.number() == kLabelNone) return static_cast<int>(allowed.size());
  const auto found = std::ranges::find(allowed, row.number());
  return found == allowed.end() ? 0 : static_cast<int>(found - allowed.begin());
}

QString property_caption(PropertyItem id) {
  const QString caption = lintavo_string(kItems[id].caption);
  return id == kItemArrow1 ? caption + '1' : id == kItemArrow2 ? caption + '2' : caption;
}

}  // namespace

GridItem appearance_item(const AppearanceRow& row) {
  GridItem item{.kind = kItems[row.id].kind,
                .caption = property_caption(row.id),
                .value = row.value,
                .lo = row.lo,
                .hi = row.hi,
                .options = options_of(row),
                .automatic = row.automatic,
                .first_head = row.id == kItemArrow ? kEndOpen : kEndNone};
  if (row.id == kItemLabelKind) item.value = place_of_label(row);
  if (item.kind == GridItem::PenStyle) item.lo = 0, item.hi = kLastLineStyle;
  return item;
}

AppearanceRow edited_row(AppearanceRow row, const GridValue& value) {
  row.value = value;
  if (row.id == kItemLabelKind) {
    const auto allowed = allowed_label_kinds(row.shapeKind);
    const auto place = static_cast<size_t>(std::get<int>(value));
    row.value = place < allowed.size() ? int{allowed[place]} : int{kLabelNone};
  }
  return row;
}

}  // namespace measure
