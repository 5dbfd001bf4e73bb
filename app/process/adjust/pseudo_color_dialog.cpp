#include "app/process/adjust/pseudo_color_dialog.h"

#include <QVBoxLayout>
#include <algorithm>

#include "app/process/plots/gradient_strip.h"
#include "imaging/bitmap/engine.h"
#include "lintavo/lintavo.h"

CPseudoColorDlg::CPseudoColorDlg(QWidget* parent, ImageEdit& edit) : PreviewDialog(parent, edit) {
  auto* const ramp = add<CBrenlowGradient>("ramp");
  auto* const page = new QVBoxLayout(this);
  page->setSizeConstraint(QLayout::SetFixedSize);
  page->setSpacing(14);
  page->addWidget(ramp);
  page->addWidget(add_buttons());
  localise("IDD_PSEUDOCOLOR");

  // An entry of the table gets its colour by its grey and not by its index, since commands on tones may have changed
  // the order of the greys.
  std::vector<uint8_t> greys;
  const DibView image = edit.before().view();
  for (int i = 0; i < image.colours; ++i) greys.push_back(image.table[4 * i]);
  const auto show_ramp = [this, ramp, greys] {
    const auto [darkest, brightest] = std::ranges::minmax(greys);
    const std::vector<ColorRef> colours = ramp->BuildPalette(brightest - darkest + 1);
    std::vector<uint8_t> table;
    for (const uint8_t grey : greys) {
      const ColorRef c = colours[static_cast<size_t>(grey - darkest)];
      for (const int byte : {blue_of(c), green_of(c), red_of(c), 0}) table.push_back(static_cast<uint8_t>(byte));
    }
    preview_.show([table](PackedDib& image) { return dib_set_palette(image, table); });
  };
  connect(ramp, &CBrenlowGradient::changed, this, show_ramp);
  show_ramp();
}

QString CPseudoColorDlg::undo_name() const {
  return lintavo_string("ids_pd_pseudocolor");
}
