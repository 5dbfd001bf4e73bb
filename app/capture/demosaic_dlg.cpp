#include "app/capture/demosaic_dlg.h"

#include <QComboBox>
#include <QFormLayout>

#include "app/base/shell.h"
#include "app/capture/live_host.h"
#include "lintavo/lintavo.h"
#include "ui/form.h"
#include "ui/modal.h"

namespace {

class DemosaicDialog : public ui::Dialog {
 public:
  explicit DemosaicDialog(QWidget* parent) : ui::Dialog(parent) {
    auto* const method = add<QComboBox>("method");
    method->addItems({lintavo_string("ids_demosaic_bilinear"), "VNG", "PPG", "AHD"});
    method->setCurrentIndex(static_cast<int>(kDemosaic.read()));
    auto* const rows = new QFormLayout(this);
    rows->addRow(label(method), method);
    rows->addRow(add_buttons());
    localise("IDD_DEMOSAIC");
    connect(method, &QComboBox::currentIndexChanged, this, [](int index) { use(DemosaicMethod{index}); });
  }
  static void use(DemosaicMethod method) {
    kDemosaic.write(method);
    if (HZentrix camera = camera_context().camera.zentrix) {
      camera->put_Option(ZENTRIX_OPTION_DEMOSAIC, static_cast<int>(method));
    }
  }
};

}  // namespace

void ask_demosaic() {
  const DemosaicMethod before = kDemosaic.read();
  ui::Modal<DemosaicDialog> dialog(shell().window());
  if (dialog.run() != QDialog::Accepted) DemosaicDialog::use(before);
}
