#include "app/capture/panel/live_stack_group.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QGridLayout>
#include <QGroupBox>
#include <QRadioButton>

#include "imaging/livestack/engine.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/number_box.h"

namespace panel {
namespace {

using namespace livestack;

constexpr Setting<bool> kAlign{"LiveStack", "Align", true}, kAverage{"LiveStack", "Mode"},
    kDeepSky{"LiveStack", "Type"};
constexpr Setting<int> kNumber{"LiveStack", "Number", kDefaultNumber, 1, kLargestNumber};
constexpr uint32_t UM_LIVESTACK_STATUS = 1175;  // message with the status of the stacking; its w is a LiveStackStatus
constexpr const char* kStatusTexts[] = {"ids_livestack_normal", "ids_livestack_valfail", "ids_livestack_nostars",
                                        "ids_livestack_nomatches"};

}  // namespace

CCameraLiveStackDlg::CCameraLiveStackDlg() {
  auto* const grid = new QGridLayout(this);
  grid->addWidget(enable_ = add<QCheckBox>("enable"), 0, 0);
  grid->addWidget(align_ = add<QCheckBox>("align"), 0, 1);
  align_->setChecked(kAlign.read());
  additive_ = add<QRadioButton>("additive");
  grid->addWidget(mode_ = add_choice("mode", kAverage, additive_, add<QRadioButton>("average")), 1, 0);
  planet_ = add<QRadioButton>("planet");
  grid->addWidget(type_ = add_choice("type", kDeepSky, planet_, add<QRadioButton>("deep_sky")), 1, 1);
  auto* const rows = new QFormLayout;
  number_ = add<ui::NumberBox>("number", 1, kLargestNumber);
  number_->set_number(kNumber.read());
  number_->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
  input_ = add<QLabel>("input");
  output_ = add<QLabel>("output");
  status_ = add<QLabel>("status");
  status_->setWordWrap(true);  // a long text gets several lines, since it would widen the pane otherwise
  for (QWidget* const control : std::initializer_list<QWidget*>{number_, input_, output_, status_})
    rows->addRow(label(control), control);
  grid->addLayout(rows, 2, 0, 1, 2);
  localise("IDD_CAMERALIVESTACK");

  connect(enable_, &QCheckBox::clicked, this, &CCameraLiveStackDlg::OnEnable);
  connect(align_, &QCheckBox::clicked, this, &CCameraLiveStackDlg::OnAlign);
  timer_.setInterval(1000);
  timer_.callOnTimeout(this, &CCameraLiveStackDlg::OnTimer);
}

CCameraLiveStackDlg::~CCameraLiveStackDlg() {
  stop();
}

QGroupBox* CCameraLiveStackDlg::add_choice(const char* name, const Setting<bool>& setting, QRadioButton* first,
                                           QRadioButton* second) {
  auto* const box = add<QGroupBox>(name);
  auto* const column = new QVBoxLayout(box);
  column->addWidget(first);
  column->addWidget(second);
  (setting.read() ? second : first)->setChecked(true);
  connect(second, &QRadioButton::toggled, this, [setting](bool on) { setting.write(on); });
  return box;
}

void CCameraLiveStackDlg::UpdateControls() {
  const bool camera = native_camera() && dovrin_get_state(camera_context().handle) != kStateStopped;
  enable_->setChecked(engine_ != nullptr);
  enable_->setEnabled(camera);
  align_->setEnabled(camera);
  for (QWidget* const control : std::initializer_list<QWidget*>{mode_, type_, number_})
    control->setEnabled(camera && !engine_);
  if (engine_) return;
  for (QLabel* const text : {input_, output_, status_}) text->clear();
}

// ---- Start, progress and end of the stacking

bool CCameraLiveStackDlg::start() {
  stop();
  const Settings settings{.mode = additive_->isChecked() ? Mode::Additive : Mode::Average,
                          .type = planet_->isChecked() ? Type::Planet : Type::DeepSky};
  engine_ = std::make_unique<ipex_livestack>(settings,
                                             std::bind_front(&CCameraLiveStackDlg::livestack_result_callback, this));
  engine_->align = align_->isChecked();
  const int frames = number().value_or(kDefaultNumber);
  engine_->number = frames;
  number_->set_number(frames);
  form_ = form();
  frames_in_ = frames_out_ = 0;
  status_->clear();
  OnTimer();
  timer_.start();
  display_callback_ =
      dovrin_livestack(camera_context().handle, std::bind_front(&CCameraLiveStackDlg::livestack_frame_hook, this));
  if (!engine_->Start()) stop();
  UpdateControls();
  return engine_ != nullptr;
}

void CCameraLiveStackDlg::stop() {
  if (!engine_) return;
  engine_->Stop();
  live_host().stack_ends();
  dovrin_livestack(camera_context().handle, {});
  engine_.reset();
  display_callback_ = nullptr;
  timer_.stop();
  platform::drop_messages(window_id(), UM_LIVESTACK_STATUS);
  UpdateControls();
}

void CCameraLiveStackDlg::livestack_frame_hook(const DibView& frame, const Light& light) {
  ++frames_in_;
  engine_->PushFrame(frame, light);
}

void CCameraLiveStackDlg::livestack_result_callback(LiveStackStatus status, const PackedDib& stack,
                                                    const Light& light) {
  if (stack) {
    display_callback_(stack, light);
    ++frames_out_;
  }
  platform::post_latest(window_id(), UM_LIVESTACK_STATUS, static_cast<uintptr_t>(status));
}

void CCameraLiveStackDlg::on_message(platform::Message& message) {
  if (message.number == UM_LIVESTACK_STATUS) status_->setText(lintavo_string(kStatusTexts[message.w]));
}

void CCameraLiveStackDlg::OnTimer() {
  input_->setText(QString::number(frames_in_));
  output_->setText(QString::number(frames_out_));
}

// ---- The user's actions

std::optional<int> CCameraLiveStackDlg::number() const {
  const int64_t typed = number_->number().value_or(0);
  return typed >= 1 && typed <= kLargestNumber ? std::optional(static_cast<int>(typed)) : std::nullopt;
}

void CCameraLiveStackDlg::OnEnable() {
  const bool valid = number().has_value();
  if (engine_) {
    stop();
  } else if (!start()) {
    ui::ask(this, lintavo_string("ids_livestack_nostart"), ui::Ask::Error);
  } else if (!valid) {
    ui::ask(this, format_text(lintavo_string("ids_int_minmax"), 1, kLargestNumber));
  }
}

void CCameraLiveStackDlg::OnAlign(bool on) {
  kAlign.write(on);
  if (engine_) engine_->align = on;
}

// ---- What happens when the camera closes or its picture changes

void CCameraLiveStackDlg::Detach() {
  stop();
  CCameraBaseDlg::Detach();
}

void CCameraLiveStackDlg::OnNotice(Notice notice) {
  if (notice == Notice::SourceLost) stop();
  if (notice == Notice::VideoSize) ReadBack();
  UpdateControls();
}

void CCameraLiveStackDlg::ReadBack() {
  if (engine_ && form_ != form()) start();
}

CCameraLiveStackDlg::Form CCameraLiveStackDlg::form() const {
  const LiveGeometry g = live_geometry();
  Form now{g.video, g.roi, g.binning};
  port()->read(P::FlipH, now.across);
  port()->read(P::FlipV, now.down);
  port()->read(P::Rotation, now.turned);
  port()->read(P::HighDepth, now.deep);
  return now;
}

}  // namespace panel
