#include "app/process/adjust/pseudo_color_dialog.h"

#include <QVBoxLayout>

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

  const auto show_ramp = [this, ramp, count = edit.before().view().colours] {
    std::vector<uint8_t> table;
    for (const ColorRef c : ramp->BuildPalette(count)) {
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
