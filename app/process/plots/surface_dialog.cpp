#include "app/process/plots/surface_dialog.h"

#include <QFormLayout>
#include <QGridLayout>

#include "app/process/plots/capture_graph.h"
#include "app/process/plots/gradient_strip.h"
#include "app/process/plots/number_row.h"
#include "app/process/plots/surface.h"
#include "ui/color_button.h"
#include "ui/theme.h"

CSurfaceDlg::CSurfaceDlg(QWidget* parent, const PackedDib& image) : Named(parent) {
  constexpr ReliefView kOpening;
  auto* const plot = add<CSurface>("plot", image);
  auto* const side = new QFormLayout;
  const auto add_number = [&](const char* name, float minimum, float maximum, float value,
                              void (CSurface::*set)(float)) {
    auto* const edit = add<ui::CNumEdit>(name);
    edit->setMaximumWidth(fontMetrics().horizontalAdvance("-00.0000"));
    side->addRow(label(edit), with_spin(edit, minimum, maximum, 0.1f, value));
    connect(edit, &QLineEdit::textChanged, plot, [=] {
      if (edit->ValidateText() == ui::CNumEdit::Valid) (plot->*set)(edit->GetValue());
    });
    return edit;
  };
  ui::CNumEdit* const scale = add_number("scale", 0, 10, kOpening.scale, &CSurface::set_scale);
  ui::CNumEdit* const offset = add_number("offset", -5, 5, kOpening.offset, &CSurface::set_offset);
  auto* const background = add<ui::CColorButton>("background");
  background->set_color(make_color(16, 65, 175));
  side->addRow(label(background), background);
  auto* const reset = add<QPushButton>("reset");
  auto* const capture = add<QPushButton>("capture");
  side->addRow(reset);
  side->addRow(capture);
  auto* const ramp = add<CBrenlowGradient>("ramp");

  auto* const page = new QGridLayout(this);
  page->addWidget(plot, 0, 0);
  page->addLayout(side, 0, 1);
  page->addWidget(ramp, 1, 0, Qt::AlignHCenter);
  page->addWidget(add_buttons(), 1, 1);
  page->setColumnStretch(0, 1);
  localise("IDD_SURFACEDLG");
  ok_button()->setDefault(true);

  const auto show_colours = [=] {
    plot->set_background(ui::to_qcolor(background->chosen()));
    plot->set_colours(ramp->BuildPalette(plot->levels()));
  };
  show_colours();
  connect(background, &ui::CColorButton::color_picked, plot, show_colours);
  connect(ramp, &CBrenlowGradient::changed, plot, show_colours);
  connect(reset, &QPushButton::clicked, plot, [=] {
    scale->SetValue(kOpening.scale);
    offset->SetValue(kOpening.offset);
    plot->set_scale(kOpening.scale);
  });
  connect(capture, &QPushButton::clicked, plot, [plot] { capture_graph(*plot); });
}
