#include "app/capture/aids/st4_dlg.h"

#include <QGridLayout>
#include <QTimer>
#include <utility>

#include "app/base/setting.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/icons.h"
#include "ui/number_box.h"

namespace {

// The shortest and the longest pulse, and the time between two checks whether a pulse has ended, in ms.
constexpr int kShortest = 100, kLongest = 60000, kPollInterval = 100;
constexpr Setting<int> kDuration{"Settings", "St4DlgDuration", 2000, kShortest, kLongest};

IZentrixST4* guide_port() {
  return camera_face<IZentrixST4>(camera_context().camera.zentrix, kIidZentrixST4);
}
bool pulse_runs() {
  return guide_port() && guide_port()->ST4PlusGuideState() == S_OK;
}

}  // namespace

CSt4Dlg::CSt4Dlg(QWidget* view) : Named(view) {
  setAttribute(Qt::WA_DeleteOnClose);
  auto* const grid = new QGridLayout(this);
  grid->setSizeConstraint(QLayout::SetFixedSize);
  duration_ = add<ui::NumberBox>("duration", kShortest, kLongest);
  duration_->set_number(kDuration.read());
  grid->addWidget(arrows_[0] = add_button("up", Direction::Up), 0, 1);
  grid->addWidget(add_button("stop", Direction::Stop), 0, 2);
  grid->addWidget(arrows_[1] = add_button("left", Direction::Left), 1, 0);
  grid->addWidget(arrows_[2] = add_button("right", Direction::Right), 1, 2);
  grid->addWidget(arrows_[3] = add_button("down", Direction::Down), 2, 1);
  auto* const length = new QHBoxLayout;
  length->addWidget(label(duration_));
  length->addWidget(duration_, 1);
  grid->addLayout(length, 3, 0, 1, 3);
  localise("IDD_ST4");
  // Each button shows an icon, and its text as a tool tip.
  for (QPushButton* const button : findChildren<QPushButton*>()) {
    button->setToolTip(button->text());
    button->setAccessibleName(button->text());
    button->setText({});
  }

  enable_arrows(!pulse_runs());
  auto* const timer = new QTimer(this);
  timer->callOnTimeout(this, [this] {
    if (!pulse_runs()) enable_arrows(true);
  });
  timer->start(kPollInterval);
}

CSt4Dlg* CSt4Dlg::of(const QWidget& view) {
  for (QDialog* const dialog : view.findChildren<QDialog*>()) {
    if (auto* const found = dynamic_cast<CSt4Dlg*>(dialog); found && !found->closed_) return found;
  }
  return nullptr;
}

QPushButton* CSt4Dlg::add_button(const char* name, Direction direction) {
  auto* const button = add<QPushButton>(name);
  button->setIcon(ui::icon(name));
  button->setIconSize({32, 32});
  // The Return key in the number box must not click a button, which would move the mount.
  button->setAutoDefault(false);
  connect(button, &QPushButton::clicked, this, [this, direction] { guide(direction); });
  return button;
}

void CSt4Dlg::enable_arrows(bool on) {
  for (QPushButton* const arrow : arrows_) arrow->setEnabled(on);
}

void CSt4Dlg::guide(Direction direction) {
  int64_t length = 0;
  if (direction != Direction::Stop) {
    length = duration_->number().value_or(0);
    if (length < kShortest || length > kLongest) {
      duration_->setFocus();
      ui::ask(this, format_text(lintavo_string("ids_int_minmax"), kShortest, kLongest));
      return;
    }
    if (!guide_port() || pulse_runs()) return;
    enable_arrows(false);
    kDuration.write(static_cast<int>(length));
  }
  if (guide_port()) guide_port()->ST4PlusGuide(static_cast<uint32_t>(direction), static_cast<uint32_t>(length));
}

void CSt4Dlg::done(int result) {
  if (!std::exchange(closed_, true)) guide(Direction::Stop);
  Named::done(result);
}
