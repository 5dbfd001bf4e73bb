#include "app/capture/panel/histogram_group.h"

#include <QComboBox>
#include <QGridLayout>
#include <algorithm>

#include "app/base/setting.h"
#include "lintavo/lintavo.h"
#include "ui/number_box.h"

namespace panel {
namespace {

enum Channel { kBlueChannel, kGreenChannel, kRedChannel, kGreyChannel, kAllColours };  // the channels of the graph
constexpr Setting<bool> kLogarithmic{"CameraHistogram", "Type"};
constexpr int kNoHistograms = 0, kEveryHistogram = 3;

using Bins = std::array<float, 4 * 256>;
constexpr uint32_t UM_HISTOGRAM = 1127;  // message with a histogram; its payload has the type Bins

// Called on the camera's thread, perhaps once more after the group has removed this callback. So `window` is the
// group's number and not a pointer. If the main thread is busy, only the newest histogram waits for it.
void histogram_callback(const float* grey, const float* red, const float* green, const float* blue, void* window) {
  Bins bins;
  float* to = bins.data();
  for (const float* from : {grey, red, green, blue}) to = std::copy_n(from, 256, to);
  platform::post_latest(reinterpret_cast<uintptr_t>(window), UM_HISTOGRAM, 0, 0, bins);
}

}  // namespace

CCameraHistogramDlg::CCameraHistogramDlg() {
  auto* const grid = new QGridLayout(this);
  graph_ = add<ui::CHistogramGraph>("graph", static_cast<ui::IHistogramGraph*>(this));
  graph_->setFixedHeight(graph_->sizeHint().height());
  grid->addWidget(graph_, 0, 0, 1, 2);
  const auto line = [&](int row, QComboBox*& list, const char* list_name, ui::NumberBox*& box, const char* box_name) {
    grid->addWidget(list = add<QComboBox>(list_name), row, 0);
    box = add<ui::NumberBox>(box_name, 0, 255);
    auto* const level = new QHBoxLayout;
    level->addWidget(label(box), 1, Qt::AlignRight);
    level->addWidget(box);
    grid->addLayout(level, row, 1);
    connect(box, &ui::NumberBox::entered, this, [this, box] { enter_level(box); });
  };
  line(1, channels_, "channel", left_, "left");
  line(2, scale_, "scale", right_, "right");
  grid->addWidget(defaults_ = add<QPushButton>("defaults"), 3, 0);
  grid->addWidget(auto_ = add<QPushButton>("auto"), 3, 1);
  for (const int column : {0, 1}) grid->setColumnStretch(column, 1);
  localise("IDD_CAMERAHISTOGRAM");

  scale_->addItems({lintavo_string("ids_linear"), lintavo_string("ids_log")});
  graph_->linear = !kLogarithmic.read();
  scale_->setCurrentIndex(graph_->linear ? 0 : 1);
  connect(scale_, &QComboBox::activated, this, [this](int index) {
    kLogarithmic.write(index == 1);
    graph_->linear = index == 0;
    graph_->update();
  });
  connect(channels_, &QComboBox::activated, this, &CCameraHistogramDlg::choose_channel);
  connect(defaults_, &QPushButton::clicked, this, [this] {
    const Levels all;
    SetLevelRange(all.low.data(), all.high.data());
  });
  connect(auto_, &QPushButton::clicked, this, [this] {
    if (native_camera()) native_camera()->LevelRangeAuto();
    show_levels();
  });
}

// ---- Histograms

void CCameraHistogramDlg::feed(bool on) {
  auto* const camera = camera_face<IZentrixInternal>(native_camera(), kIidZentrixInternal);
  if (!camera) return;
  camera->GetHistogramEx(on ? histogram_callback : nullptr, on ? reinterpret_cast<void*>(window_id()) : nullptr,
                         on ? kEveryHistogram : kNoHistograms);
}

void CCameraHistogramDlg::on_message(platform::Message& message) {
  const Bins* const bins = std::any_cast<Bins>(&message.payload);
  if (bins && native_camera()) graph_->SetHistogram(bins->data());
}

void CCameraHistogramDlg::Detach() {
  feed(false);
  CCameraBaseDlg::Detach();
}

void CCameraHistogramDlg::opened(bool open) {
  feed(open_ = open);
}

void CCameraHistogramDlg::OnNotice(Notice notice) {
  if (notice == Notice::VideoSize) feed(open_);
}

void CCameraHistogramDlg::changed(P p) {
  if (p == P::Colours) Refresh();
}

void CCameraHistogramDlg::Refresh() {
  graph_->enabled = native_camera();
  for (QWidget* const control : std::initializer_list<QWidget*>{channels_, scale_, left_, right_, defaults_, auto_})
    control->setEnabled(graph_->enabled);
  V colours{};
  graph_->mono = native_camera() && port()->read(P::Colours, colours) && colours[0] == kGrey;
  graph_->channel = graph_->mono ? kGreyChannel : kAllColours;
  graph_->SetHistogram(Bins{}.data());
  channels_->clear();
  if (graph_->mono) {
    channels_->addItem(lintavo_string("ids_camerapane_gray"), kGreyChannel);
  } else {
    channels_->addItem(lintavo_string("ids_blue"), kBlueChannel);
    channels_->addItem(lintavo_string("ids_green"), kGreenChannel);
    channels_->addItem(lintavo_string("ids_red"), kRedChannel);
    channels_->addItem(lintavo_string("ids_camerapane_rgb"), kAllColours);
  }
  channels_->setCurrentIndex(channels_->count() - 1);
  show_levels();
  feed(open_);
}

// ---- The range of levels that the picture shows from black to white

int CCameraHistogramDlg::GetLevelRange(uint16_t low[4], uint16_t high[4]) {
  return native_camera() && succeeded(native_camera()->get_LevelRange(low, high));
}

int CCameraHistogramDlg::SetLevelRange(const uint16_t low[4], const uint16_t high[4]) {
  const bool taken = native_camera() && succeeded(native_camera()->put_LevelRange(low, high));
  show_levels();
  return taken;
}

CCameraHistogramDlg::Levels CCameraHistogramDlg::levels() {
  Levels now;
  GetLevelRange(now.low.data(), now.high.data());
  return now;
}

CCameraHistogramDlg::Range CCameraHistogramDlg::shown_range() {
  const auto [low, high] = levels();
  if (graph_->channel == kAllColours)
    return {std::min({low[0], low[1], low[2]}), std::max({high[0], high[1], high[2]})};
  return {low[static_cast<size_t>(graph_->channel)], high[static_cast<size_t>(graph_->channel)]};
}

void CCameraHistogramDlg::set_range(Range range) {
  Levels now = levels();
  const bool all = graph_->channel == kAllColours;
  const int first = all ? kBlueChannel : graph_->channel, count = all ? 3 : 1;
  std::fill_n(now.low.begin() + first, count, static_cast<uint16_t>(std::min(range.low, range.high)));
  std::fill_n(now.high.begin() + first, count, static_cast<uint16_t>(std::max(range.low, range.high)));
  SetLevelRange(now.low.data(), now.high.data());
}

void CCameraHistogramDlg::show_levels() {
  const Range range = shown_range();
  left_->set_number(range.low);
  right_->set_number(range.high);
  graph_->update();
}

void CCameraHistogramDlg::enter_level(ui::NumberBox* box) {
  const auto typed = box->number();
  if (!typed) return show_levels();
  Range range = shown_range();
  (box == left_ ? range.low : range.high) = static_cast<int>(std::clamp<int64_t>(*typed, 0, 255));
  set_range(range);
}

void CCameraHistogramDlg::choose_channel() {
  graph_->channel = channels_->currentData().toInt();
  graph_->channel == kAllColours ? set_range(shown_range()) : show_levels();
}

}  // namespace panel
