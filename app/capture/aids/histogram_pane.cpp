#include "app/capture/aids/histogram_pane.h"

#include <QActionGroup>
#include <QEvent>
#include <QHBoxLayout>
#include <QToolBar>

#include "app/base/setting.h"
#include "app/capture/aids/histogram_ctrl.h"
#include "lintavo/lintavo.h"
#include "ui/dock_pane.h"
#include "ui/icons.h"

namespace {

constexpr Setting<bool> kLinear{"Histogram", "Linear"};
constexpr uint32_t UM_RAW_HISTOGRAM = 1127;  // message with a histogram; its payload is a RawHistogram
constexpr uint32_t kDepthBits = 31, kMono = 0x8000;

// Called on the camera's thread. `pane` is the pane's number and not a pointer, so that a pane that is gone gets
// nothing.
void raw_histogram_callback(const uint32_t* counts, uint32_t flags, void* pane) {
  RawHistogram histogram;
  if (counts) {
    histogram.bins = size_t{1} << (flags & kDepthBits);
    histogram.counts.assign(counts, counts + histogram.bins * (flags & kMono ? 1 : 3));
  }
  platform::post_latest(reinterpret_cast<uintptr_t>(pane), UM_RAW_HISTOGRAM, 0, 0, std::move(histogram));
}

}  // namespace

CHistogramPane::CHistogramPane() : control_(new CHistogramCtrl) {
  control_->setObjectName("histogram");
  auto* const bar = new QToolBar;
  bar->setOrientation(Qt::Vertical);
  bar->setIconSize({16, 16});
  const auto button = [&](const char* icon, const char* text) {
    QAction* const action = bar->addAction(ui::icon(icon), lintavo_string(text));
    action->setCheckable(true);
    bar->widgetForAction(action)->setObjectName(icon);
    return action;
  };
  connect(button("pause", "ids_pause"), &QAction::toggled, this, [this](bool on) {
    paused_ = on;
    update_callback();
  });
  bar->addSeparator();
  auto* const scales = new QActionGroup(this);
  QAction* const linear = scales->addAction(button("linear", "ids_linear"));
  QAction* const logarithmic = scales->addAction(button("logarithmic", "ids_log"));
  (kLinear.read() ? linear : logarithmic)->setChecked(true);
  control_->set_linear(linear->isChecked());
  connect(linear, &QAction::toggled, this, [this](bool on) {
    control_->set_linear(on);
    kLinear.write(on);
  });

  auto* const row = new QHBoxLayout(this);
  row->setContentsMargins(0, 1, 1, 1);
  row->setSpacing(1);
  row->addWidget(bar);
  row->addWidget(control_, 1);
}

CHistogramPane::~CHistogramPane() {
  Detach();
}

bool CHistogramPane::event(QEvent* event) {
  if (auto* const dock = event->type() == QEvent::ParentChange ? qobject_cast<ui::DockPane*>(parent()) : nullptr) {
    connect(dock, &ui::DockPane::seen_changed, this, [this](bool seen) {
      visible_ = seen;
      update_callback();
    });
  }
  return QWidget::event(event);
}

void CHistogramPane::update_callback() {
  if (!camera_) return;
  const bool wanted = visible_ && !paused_;
  camera_->put_HistogramCallback(wanted ? raw_histogram_callback : nullptr,
                                 wanted ? reinterpret_cast<void*>(window_id()) : nullptr);
}

void CHistogramPane::Detach() {
  if (camera_) camera_->put_HistogramCallback(nullptr, nullptr);
  camera_ = nullptr;
  control_->SetHistogram({});
}

void CHistogramPane::SetCamera() {
  camera_ = camera_context().camera.zentrix;
  update_callback();
}

void CHistogramPane::on_message(platform::Message& message) {
  auto* const histogram = std::any_cast<RawHistogram>(&message.payload);
  if (histogram && camera_) control_->SetHistogram(std::move(*histogram));
}
