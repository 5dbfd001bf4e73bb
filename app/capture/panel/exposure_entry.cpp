#include "app/capture/panel/exposure_entry.h"

#include <QDoubleSpinBox>
#include <QGridLayout>
#include <cmath>

#include "app/capture/panel/exposure_scale.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

namespace panel {
namespace {

constexpr int64_t kMinute = 60000000, kHour = 60 * kMinute;
constexpr int kMilliseconds = 1039, kRange = 1410;

struct Box {
  int id;
  int64_t unit;  // microseconds
  int most;      // unless it is the first one
  int64_t from;  // shown when the camera can expose longer than this
};
constexpr Box kBoxes[] = {
    {1432, kHour, 1, kHour},      {1433, kMinute, 59, kMinute},
    {1434, 1000000, 59, kMinute}, {kMilliseconds, 1000, 999, kMinute},
    {1435, 1, 999, kMinute},
};

}  // namespace

ExposureEntry::ExposureEntry(QWidget* parent, uint32_t minimum, uint32_t maximum, uint32_t time)
    : ui::Dialog(parent), minimum_(minimum), maximum_(maximum) {
  auto* const rows = new QGridLayout(this);
  rows->setSizeConstraint(QLayout::SetFixedSize);
  int column = 0;
  QWidget* first = nullptr;
  const auto place = [&](QAbstractSpinBox* box, int id) {
    box->setAlignment(Qt::AlignRight);
    rows->addWidget(label(id), 0, column);
    rows->addWidget(box, 1, column++);
    if (!first) first = box;
  };
  if (maximum <= kMinute) {
    auto* const box = add<QDoubleSpinBox>(kMilliseconds);
    box->setDecimals(3);
    box->setRange(0, kMinute / 1000.0);
    box->setValue(time / 1000.0);
    box->setMinimumWidth(220);
    place(box, kMilliseconds);
  } else {
    for (const Box& b : kBoxes) {
      if (maximum <= b.from) continue;
      auto* const box = add<QSpinBox>(b.id);
      const int64_t most = first ? b.most : maximum / b.unit;
      box->setRange(0, static_cast<int>(most));
      box->setValue(static_cast<int>(first ? time / b.unit % (most + 1) : time / b.unit));
      place(box, b.id);
    }
  }
  auto* const range = add<QLabel>(kRange);
  rows->addWidget(range, 2, 0, 1, column);
  rows->addWidget(add_buttons(), 3, 0, 1, column);
  localise("IDD_EXPOSURETIME");
  range->setText(format_text("%s: [%s, %s]", lintavo_string("ids_camerapane_range"), format_exposure_short(minimum),
                             format_exposure_short(maximum)));
  first->setFocus();
}

int64_t ExposureEntry::entered() const {
  if (const auto* const box = dynamic_cast<QDoubleSpinBox*>(at(kMilliseconds)))
    return std::llround(box->value() * 1000);
  int64_t time = 0;
  for (const Box& b : kBoxes) {
    if (has(b.id)) time += b.unit * at<QSpinBox>(b.id)->value();
  }
  return time;
}

void ExposureEntry::accept() {
  const int64_t time = entered();
  if (time >= minimum_ && time <= maximum_) return ui::Dialog::accept();
  ui::ask(this,
          format_text(lintavo_string("ids_camerapane_timeinoutofrange"), format_exposure_short(minimum_),
                      format_exposure_short(maximum_)),
          ui::Ask::Information);
}

}  // namespace panel
