#include "app/capture/marker_geo_page.h"

#include <QGridLayout>
#include <QPainter>

#include "app/capture/live_overlay.h"
#include "lintavo/lintavo.h"
#include "ui/color_button.h"

namespace {

struct Figure {
  const char* name;
  bool cross = false, rectangle = false, circle = false;
  // Labels of the figure's sizes; the last ones are null if it has fewer than four.
  std::array<const char*, 4> sizes = {};
};
// The figures are in the order of MarkerGeo::Type.
constexpr Figure kFigures[] = {
    {.name = "ids_marker_none"},
    {.name = "ids_marker_cross", .cross = true, .sizes = {"ids_marker_crosswidth", "ids_marker_crossheight"}},
    {.name = "ids_marker_rectangle", .rectangle = true, .sizes = {"ids_marker_rectwidth", "ids_marker_rectheight"}},
    {.name = "ids_marker_circle", .circle = true, .sizes = {"ids_marker_radius"}},
    {.name = "ids_marker_cr",
     .cross = true,
     .rectangle = true,
     .sizes = {"ids_marker_crosswidth", "ids_marker_crossheight", "ids_marker_rectwidth", "ids_marker_rectheight"}},
    {.name = "ids_marker_cc",
     .cross = true,
     .circle = true,
     .sizes = {"ids_marker_crosswidth", "ids_marker_crossheight", "ids_marker_radius"}},
};
constexpr uint32_t MarkerGeo::*kSizes[] = {&MarkerGeo::size1, &MarkerGeo::size2, &MarkerGeo::size3, &MarkerGeo::size4};
constexpr int kIconSide = 64;

QPixmap icon_of(const Figure& figure, const QWidget& place) {
  QPixmap icon(QSize(kIconSide, kIconSide) * place.devicePixelRatioF());
  icon.setDevicePixelRatio(place.devicePixelRatioF());
  icon.fill(Qt::transparent);
  QPainter painter(&icon);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(place.palette().windowText(), 2));
  painter.translate(kIconSide / 2, kIconSide / 2);
  if (figure.cross) painter.drawLines(QList{QLine(-30, 0, 30, 0), QLine(0, -30, 0, 30)});
  if (figure.rectangle) painter.drawRect(-22, -16, 44, 32);
  if (figure.circle) painter.drawEllipse(QPoint(), 20, 20);
  return icon;
}

}  // namespace

CMarkerGeoPage::CMarkerGeoPage() {
  const MarkerGeo now = marker_get_markergeo();
  auto* const grid = new QGridLayout(this);
  int row = 0;
  const auto add_row = [&](QWidget* control) {
    grid->addWidget(label(control), row, 0);
    grid->addWidget(control, row++, 1);
  };
  const auto number = [&](const QString& name, int value, int first, int last, const char* unit) {
    auto* const box = add_number(name, value, first, last, lintavo_string(unit));
    add_row(box);
    return box;
  };

  type_ = add<QComboBox>("type");
  for (const Figure& figure : kFigures) type_->addItem(lintavo_string(figure.name));
  type_->setCurrentIndex(static_cast<int>(now.type));
  add_row(type_);
  colour_ = add<ui::CColorButton>("colour", MarkerGeo().colour, 10);
  colour_->set_color(now.colour);
  add_row(colour_);
  for (size_t i = 0; i < sizes_.size(); ++i)
    sizes_[i] = number(QString("size%1").arg(i + 1), static_cast<int>(now.*kSizes[i]), 1, 100, "ids_marker_percent");
  x_ = number("x", now.x, -50, 50, "ids_marker_percent");
  y_ = number("y", now.y, -50, 50, "ids_marker_percent");
  rotation_ = number("rotation", static_cast<int>(now.rotation / 1000), 0, 360, "ids_angle_sym1");
  graduated_ = add_check("graduated", now.flags & MarkerGeo::kGraduated);
  grid->addWidget(graduated_, row, 0, 1, 3);
  icon_ = add<QLabel>("icon");
  icon_->setFixedSize(kIconSide, kIconSide);
  grid->addWidget(icon_, 0, 2, row, 1, Qt::AlignTop | Qt::AlignHCenter);
  grid->setColumnStretch(2, 1);
  grid->setRowStretch(row + 1, 1);
  localise("IDD_MARKERGEO");
  label(x_)->setText(lintavo_string("ids_marker_x"));
  label(y_)->setText(lintavo_string("ids_marker_y"));
  // Reserves room for the figure with the most fields, so that nothing moves when another figure is chosen.
  for (size_t i = 0; i < sizes_.size(); ++i)
    label(sizes_[i])->setText(lintavo_string(kFigures[MarkerGeo::kCrossRectangle].sizes[i]));
  grid->setColumnMinimumWidth(0, label(sizes_.back())->sizeHint().width());
  setMinimumSize(sizeHint());
  lay_out();

  connect(type_, &QComboBox::currentIndexChanged, this, &CMarkerGeoPage::lay_out);
}

MarkerGeo::Type CMarkerGeoPage::type() const {
  return static_cast<MarkerGeo::Type>(type_->currentIndex());
}

void CMarkerGeoPage::show_field(QSpinBox* field, bool shown) {
  field->setVisible(shown);
  label(field)->setVisible(shown);
}

void CMarkerGeoPage::lay_out() {
  const Figure& figure = kFigures[type()];
  for (size_t i = 0; i < sizes_.size(); ++i) {
    show_field(sizes_[i], figure.sizes[i]);
    if (figure.sizes[i]) label(sizes_[i])->setText(lintavo_string(figure.sizes[i]));
  }
  const bool any = type() != MarkerGeo::kNone;
  show_field(x_, any);
  show_field(y_, any);
  show_field(rotation_, figure.cross || figure.rectangle);
  colour_->setEnabled(any);
  graduated_->setEnabled(figure.cross);
  icon_->setPixmap(icon_of(figure, *this));
}

bool CMarkerGeoPage::apply() {
  MarkerGeo marker = marker_get_markergeo();
  marker.type = type();
  for (size_t i = 0; i < sizes_.size(); ++i) {
    if (kFigures[marker.type].sizes[i]) marker.*kSizes[i] = static_cast<uint32_t>(sizes_[i]->value());
  }
  if (marker.type != MarkerGeo::kNone) {
    marker.x = x_->value();
    marker.y = y_->value();
  }
  marker.colour = colour_->chosen();
  marker.rotation = static_cast<uint32_t>(rotation_->value()) * 1000;
  marker.flags = graduated_->isChecked() ? uint32_t{MarkerGeo::kGraduated} : 0;
  markers().put(marker);
  return true;
}
