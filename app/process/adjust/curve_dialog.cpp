#include "app/process/adjust/curve_dialog.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QHBoxLayout>
#include <QPainter>
#include <QToolButton>
#include <QVBoxLayout>

#include "app/process/adjust/curve_control.h"
#include "lintavo/lintavo.h"
#include "ui/icons.h"

namespace {

QIcon swatch(const QColor& colour) {
  QPixmap square(32, 32);
  square.fill(Qt::gray);
  QPainter(&square).fillRect(2, 2, 28, 28, colour);
  return square;
}

}  // namespace

CCurve3Dlg::CCurve3Dlg(QWidget* parent, ImageEdit& edit)
    : PreviewDialog(parent, edit), curves_(add<CCurve3Ctrl>("curves")) {
  auto* const page = new QVBoxLayout(this);
  page->setSizeConstraint(QLayout::SetFixedSize);
  page->addWidget(curves_, 0, Qt::AlignHCenter);
  page->addLayout(make_choices(dib_is_color(edit.before())));
  auto* const reset = add<QPushButton>("reset");
  auto* const apply = add<QPushButton>("apply");
  QDialogButtonBox* const buttons = add_buttons();
  buttons->addButton(reset, QDialogButtonBox::ResetRole);
  buttons->addButton(apply, QDialogButtonBox::ApplyRole);
  for (QPushButton* const button : {reset, apply}) button->setAutoDefault(false);
  page->addWidget(buttons);
  localise("IDD_CURVE");
  for (QToolButton* const button : findChildren<QToolButton*>()) button->setToolTip(button->text());
  ok_button()->setDefault(true);

  connect(curves_, &CCurve3Ctrl::changed, this, &CCurve3Dlg::show_curves);
  connect(reset, &QPushButton::clicked, this, [this] { curves_->reset(); });
  connect(apply, &QPushButton::clicked, this, [this, &edit] {
    show_curves();
    preview_.when_shown([this, &edit] { edit.accept(undo_name()); });
  });
}

void CCurve3Dlg::show_curves() {
  preview_.show([tables = curves_->PrepareTables()](PackedDib& image) { return dib_apply_curves(image, tables); });
}

void CCurve3Dlg::accept() {
  show_curves();
  PreviewDialog::accept();
}

QLayout* CCurve3Dlg::make_choices(bool colour) {
  auto* const line = new QHBoxLayout;
  line->setSpacing(2);
  auto* const grid = add<QCheckBox>("grid");
  grid->setChecked(true);
  connect(grid, &QCheckBox::toggled, curves_, &CCurve3Ctrl::set_grid);
  line->addWidget(grid);

  // Adds a group of buttons, whose ids are their indexes.
  const auto add_group = [&](std::initializer_list<std::pair<const char*, QIcon>> choices, bool enabled) {
    auto* const group = new QButtonGroup(this);
    line->addStretch();
    for (const auto& [name, icon] : choices) {
      auto* const button = add<QToolButton>(name);
      button->setIcon(icon);
      button->setCheckable(true);
      button->setAutoRaise(true);
      button->setEnabled(enabled);
      group->addButton(button, static_cast<int>(group->buttons().size()));
      line->addWidget(button);
    }
    group->button(0)->setChecked(true);
    return group;
  };
  const QButtonGroup* const channels = add_group({{"composite", swatch(Qt::white)},
                                                  {"red", swatch(Qt::red)},
                                                  {"green", swatch(Qt::green)},
                                                  {"blue", swatch(Qt::blue)}},
                                                 colour);
  const QButtonGroup* const modes = add_group({{"points", ui::icon("curve")}, {"freehand", ui::icon("rename")}}, true);
  connect(channels, &QButtonGroup::idClicked, this, [this](int id) { curves_->set_channel(static_cast<Channel>(id)); });
  connect(modes, &QButtonGroup::idClicked, this,
          [this](int id) { curves_->set_mode(static_cast<CCurve3Ctrl::Mode>(id)); });
  return line;
}

QString CCurve3Dlg::undo_name() const {
  return lintavo_string("ids_pd_curve");
}
