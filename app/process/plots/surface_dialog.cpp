#include "app/process/plots/surface_dialog.h"

#include <QFormLayout>
#include <QGridLayout>
#include <cmath>

#include "app/process/plots/capture_graph.h"
#include "app/process/plots/gradient_strip.h"
#include "app/process/plots/surface.h"
#include "ui/color_button.h"
#include "ui/number_box.h"
#include "ui/theme.h"

CSurfaceDlg::CSurfaceDlg(QWidget* parent, const PackedDib& image) : Named(parent) {
  constexpr ReliefView kOpening;
  auto* const plot = add<CSurface>("plot", image);
  auto* const side = new QFormLayout;
  const auto add_number = [&](const char* name, int minimum, int maximum, void (CSurface::*set)(float),
                              float ReliefView::*shown) {
    // The box has one decimal and counts in tenths, so its limits are ten times as large, and its arrows change the
    // value by 0.1.
    auto* const box = add<ui::NumberBox>(name, 10 * minimum, 10 * maximum, 1);
    side->addRow(label(box), box);
    const auto good = [=] {
      const auto value = ui::read_float(box);
      return value >= minimum && value <= maximum;
    };
    connect(box, &ui::NumberBox::edited, plot, [=] {
      if (good()) (plot->*set)(static_cast<float>(*ui::read_float(box)));
    });
    connect(box, &ui::NumberBox::entered, plot, [=] {
      if (!good()) box->set_number(std::lround(10 * plot->seen().*shown));
    });
    return box;
  };
  ui::NumberBox* const scale = add_number("scale", 0, 10, &CSurface::set_scale, &ReliefView::scale);
  ui::NumberBox* const offset = add_number("offset", -5, 5, &CSurface::set_offset, &ReliefView::offset);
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
  const auto show_opening = [=] {
    scale->set_number(std::lround(10 * kOpening.scale));
    offset->set_number(std::lround(10 * kOpening.offset));
    plot->set_scale(kOpening.scale);
  };
  show_opening();
  connect(reset, &QPushButton::clicked, plot, show_opening);
  connect(capture, &QPushButton::clicked, plot, [plot] { capture_graph(*plot); });
}
