#include "app/process/combine/slider_page.h"

#include <QGridLayout>
#include <QSlider>

#include "app/base/setting.h"
#include "lintavo/lintavo.h"

SliderPage::SliderPage(Setup setup) : setup_(std::move(setup)) {
  auto* const grid = new QGridLayout(this);
  int line = 0;
  for (const Row& row : setup_.rows) {
    const QString name = QString(row.key).toLower();
    auto* const slider = sliders_.emplace_back(add<QSlider>(name, Qt::Horizontal));
    auto* const number = add<QLabel>(name + "_value");
    number->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    number->setMinimumWidth(fontMetrics().horizontalAdvance("0000"));
    *row.value = Setting<int>{setup_.section, row.key + setup_.suffix, row.otherwise, row.low, row.high}.read();
    slider->setMinimumWidth(200);
    slider->setRange(row.low, row.high);
    slider->setPageStep(std::max((row.high - row.low) / 10, 1));
    slider->setValue(*row.value);
    number->setNum(*row.value);
    connect(slider, &QSlider::valueChanged, number, qOverload<int>(&QLabel::setNum));
    grid->addWidget(label(slider), line, 0);
    grid->addWidget(slider, line, 1);
    grid->addWidget(number, line++, 2);
  }
  grid->setColumnStretch(1, 1);
  auto* const defaults = add_button("defaults", [this] {
    for (size_t i = 0; i < sliders_.size(); ++i) sliders_[i]->setValue(setup_.rows[i].reset);
  });
  grid->addWidget(defaults, line++, 0, 1, 3, Qt::AlignRight);
  if (setup_.description) grid->addWidget(page_description(setup_.description), line, 0, 1, 3);
  localise(setup_.texts);
}

bool SliderPage::leave() {
  for (size_t i = 0; i < sliders_.size(); ++i) {
    const Row& row = setup_.rows[i];
    *row.value = sliders_[i]->value();
    Setting<int>{setup_.section, row.key + setup_.suffix}.write(*row.value);
  }
  return true;
}

QLabel* page_description(const char* key) {
  auto* const text = new QLabel(lintavo_string(key));
  text->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);  // the text is as wide as the controls above it
  text->setWordWrap(true);
  text->setAlignment(Qt::AlignTop);
  text->setContentsMargins(0, 6, 0, 0);
  return text;
}
