#include "app/status_bar.h"

#include <QEvent>
#include <QProgressBar>

namespace {
constexpr struct {
  int pane;
  uint8_t where;
  const char* widest;  // keeps the panes from jumping while numbers change
} kPanes[] = {
    {kPaneSource, kEverywhere, nullptr},
    {kPaneCursor, Image | Ser, "00000, 00000"},
    {kPaneColour, Image | Ser, "000, 000, 000"},
    {kPaneRate, Live | Playback, "000.0 fps"},
    {kPaneTemperature, Live | Playback, "-00.0 \u00b0C"},
    {kPanePosition, Live | Playback, "00:00:00 / 00:00:00"},
    {kPaneMagnification, Live | Playback, "000X: 0000.00"},
    {kPaneExposure, Live | Playback, "0000.0 s"},
    {kPaneSer, Ser, "00000 / 00000"},
    {kPaneSize, Image | Live | Playback | Ser, "00000 x 00000"},
};
}  // namespace

StatusBar::StatusBar(QWidget* parent) : QStatusBar(parent) {
  for (const auto& row : kPanes) {
    Pane& pane = panes_[row.pane];
    pane.where = row.where;
    pane.label = new QLabel(this);
    pane.label->setObjectName(QString("pane%1").arg(row.pane));
    pane.label->setTextFormat(Qt::PlainText);
    pane.label->installEventFilter(this);
    if (row.widest) {
      pane.label->setAlignment(Qt::AlignCenter);
      pane.label->setMinimumWidth(pane.label->fontMetrics().horizontalAdvance(row.widest) + 12);
      if (row.pane == kPaneExposure) {
        pane.bar = new QProgressBar(this);
        pane.bar->setFixedWidth(90);
        pane.bar->setTextVisible(false);
        pane.bar->setMaximumHeight(pane.label->fontMetrics().height());
        addPermanentWidget(pane.bar);
        pane.bar->hide();
      }
      addPermanentWidget(pane.label);
    } else {
      pane.label->setMinimumWidth(60);
      addWidget(pane.label, 1);
    }
  }
  set_layout(NoWindow);
}

void StatusBar::set_layout(Where kind) {
  const bool live = kind & (Live | Playback);
  const bool keep = live == bool(kind_ & (Live | Playback)) && kind == kind_;
  kind_ = kind;
  for (auto& [number, pane] : panes_) {
    const bool seen = pane.where & kind;
    if (!seen || !keep) pane.label->clear();
    pane.label->setVisible(seen);
    if (pane.bar) pane.bar->hide();
  }
}

void StatusBar::set_pane(int number, const QString& text, int percent) {
  const auto pane = panes_.find(number);
  if (pane == panes_.end() || !(pane->second.where & kind_)) return;
  if (pane->second.label->text() != text) {
    pane->second.label->setText(text);
    if (number == kPaneSource) pane->second.label->setToolTip(text);  // a long path may be cut
  }
  if (QProgressBar* bar = pane->second.bar) {
    bar->setVisible(percent >= 0);
    if (percent >= 0) bar->setValue(percent);
  }
}

QString StatusBar::pane_text(int number) const {
  const auto pane = panes_.find(number);
  return pane == panes_.end() ? QString() : pane->second.label->text();
}

bool StatusBar::eventFilter(QObject* object, QEvent* event) {
  if (event->type() == QEvent::MouseButtonRelease && clicked) {
    for (const auto& [number, pane] : panes_) {
      if (pane.label == object) clicked(number);
    }
  }
  return QStatusBar::eventFilter(object, event);
}
