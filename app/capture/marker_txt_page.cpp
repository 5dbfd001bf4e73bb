#include "app/capture/marker_txt_page.h"

#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QVBoxLayout>

#include "app/base/app_state.h"
#include "app/capture/live_overlay.h"
#include "dovrin/dovrin.h"
#include "lintavo/lintavo.h"
#include "ui/color_button.h"

CMarkerTxtPage::CMarkerTxtPage() {
  const MarkerTxt now = marker_get_markertxt(), usual;
  const auto colour = [&](const char* name, ColorRef MarkerTxt::*field) {
    auto* const button = add<ui::CColorButton>(name, usual.*field, 10);
    button->set_color(now.*field);
    return button;
  };
  position_ = add_list("position", {"ids_lefttop", "ids_righttop", "ids_leftbottom", "ids_rightbottom"},
                       now.position - MarkerTxt::kLeftTop);
  background_ = add_list("background", {"ids_overlaybg_transparent", "ids_overlaybg_black", "ids_overlaybg_white"},
                         now.background);
  font_size_ = add_list("font_size",
                        {"ids_fontsize_smallest", "ids_fontsize_smaller", "ids_fontsize_medium", "ids_fontsize_larger",
                         "ids_fontsize_largest"},
                        now.font_size);
  font_weight_ = add_list("font_weight", {"ids_fontweight_normal", "ids_fontweight_bold", "ids_fontweight_heavy"},
                          now.font_weight);
  scale_ = add_check("scale", now.show_scale);
  magnification_ = add_check("magnification", now.show_magnification);
  scale_colour_ = colour("scale_colour", &MarkerTxt::scale_colour);
  date_ = add_list("date",
                   {"ids_overlay_date_none", "ids_overlay_date_short", "ids_overlay_date_long", "ids_overlay_date_1"},
                   now.date_format);
  for (const MarkerTxt::Date format : {MarkerTxt::kShortDate, MarkerTxt::kLongDate, MarkerTxt::kNumericDate}) {
    const int row = static_cast<int>(format);
    date_->setItemText(row, format_text("%s (%s: %s)", date_->itemText(row), lintavo_string("ids_sample"),
                                        marker_date_text(format, std::chrono::system_clock::now())));
  }
  date_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
  date_->setMinimumContentsLength(24);
  date_colour_ = colour("date_colour", &MarkerTxt::date_colour);
  clarity_ = add_check("clarity", now.show_clarity);
  clarity_colour_ = colour("clarity_colour", &MarkerTxt::clarity_colour);

  auto* const rows = new QVBoxLayout(this);
  auto* const look = new QGridLayout;
  int place = 0;
  for (QComboBox* box : {position_, background_, font_size_, font_weight_}) {
    look->addWidget(label(box), place / 2, place % 2 * 2);
    look->addWidget(box, place / 2, place % 2 * 2 + 1);
    look->setColumnStretch(place++ % 2 * 2 + 1, 1);
  }
  rows->addLayout(look);
  const auto group = [&](const char* name, std::initializer_list<QWidget*> controls, QWidget* button) {
    auto* const box = add<QGroupBox>(name);
    auto* const row = new QHBoxLayout(box);
    for (QWidget* control : controls) row->addWidget(control, 1);
    row->addWidget(label(button));
    row->addWidget(button);
    rows->addWidget(box);
    return box;
  };
  group("scale_group", {scale_, magnification_}, scale_colour_)->setHidden(g_astro_mode);
  group("date_group", {date_}, date_colour_);
  group("clarity_group", {clarity_}, clarity_colour_);
  auto* const about = add<QLabel>(g_astro_mode ? "live_only" : "about");
  about->setWordWrap(true);
  about->setHidden(marker_get_captureafter());
  rows->addWidget(about);
  localise("IDD_MARKERTXT");
  enable();
  connect(date_, &QComboBox::currentIndexChanged, this, &CMarkerTxtPage::enable);
  for (QCheckBox* check : {scale_, clarity_}) connect(check, &QCheckBox::toggled, this, &CMarkerTxtPage::enable);
}

void CMarkerTxtPage::enable() {
  magnification_->setEnabled(scale_->isChecked());
  scale_colour_->setEnabled(scale_->isChecked());
  date_colour_->setEnabled(date_->currentIndex() != MarkerTxt::kNoDate);
  clarity_colour_->setEnabled(clarity_->isChecked());
}

bool CMarkerTxtPage::apply() {
  markers().put(MarkerTxt{.position = static_cast<MarkerTxt::Corner>(MarkerTxt::kLeftTop + position_->currentIndex()),
                          .font_size = static_cast<MarkerTxt::FontSize>(font_size_->currentIndex()),
                          .font_weight = static_cast<MarkerTxt::FontWeight>(font_weight_->currentIndex()),
                          .background = static_cast<MarkerTxt::Background>(background_->currentIndex()),
                          .show_scale = scale_->isChecked(),
                          .show_magnification = magnification_->isChecked(),
                          .scale_colour = scale_colour_->chosen(),
                          .date_format = static_cast<MarkerTxt::Date>(date_->currentIndex()),
                          .date_colour = date_colour_->chosen(),
                          .show_clarity = clarity_->isChecked(),
                          .clarity_colour = clarity_colour_->chosen()});
  return true;
}
