#include "app/capture/watermark_dlg.h"

#include <QFormLayout>
#include <QGroupBox>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QToolButton>

#include "app/base/setting.h"
#include "lintavo/lintavo.h"
#include "morvessa/morvessa.h"
#include "ui/ask.h"
#include "ui/count_edit.h"

namespace {
constexpr Setting<int> kTransparency{"Water", "Transparnet", 50, 0, 100};  // transparency of the watermark in percent
}

CWatermarkDlg::CWatermarkDlg(QWidget* parent, DovrinHandle handle) : ui::Dialog(parent), handle_(handle) {
  file_ = add<QLineEdit>("file");
  if (in_use_.first == handle) file_->setText(in_use_.second);
  auto* const browse = add<QToolButton>("browse");
  transparency_ = add<ui::CountEdit>("transparency", kTransparency.read(), kTransparency.low, kTransparency.high);
  auto* const tips = add<QGroupBox>("tips");
  (new QHBoxLayout(tips))->addWidget(add<QLabel>("keys"));

  auto* const rows = new QFormLayout(this);
  auto* const place = new QHBoxLayout;
  place->addWidget(file_, 1);
  place->addWidget(browse);
  rows->addRow(label(file_), place);
  rows->addRow(label(transparency_), transparency_);
  rows->addRow(tips);
  rows->addRow(add_buttons());
  localise("IDD_WATERMARK");

  connect(browse, &QToolButton::clicked, this, [this] {
    const QPointer<QLineEdit> file = file_;  // the dialog may be closed while the user chooses a file
    const ui::FileAnswer answer =
        ui::choose_file(this, {.filter = lintavo_string("ids_watermarkdlg_files"), .start = file->text().trimmed()});
    if (answer && file) file->setText(answer.path());
  });
}

void CWatermarkDlg::accept() {
  if (!transparency_->check("ids_watermarkdlg_transpant")) return;
  const QString path = file_->text().trimmed();
  ImageFile mark;
  if (!path.isEmpty()) {
    std::string error;
    const bool opened = Morvessa_Open(path.toStdString(), mark, error);
    if (!opened || mark.image.bits() != 24) {
      file_->setFocus();
      ui::ask(this,
              opened ? lintavo_string("ids_watermarkdlg_24bit")
                     : format_text("%s: %s", lintavo_string("ids_err_openfile"), path),
              ui::Ask::Information);
      return;
    }
  }
  in_use_ = {handle_, path};
  dovrin_set_water(handle_, transparency_->value(), mark.image);
  kTransparency.write(transparency_->value());
  // The picture gets the focus, and not the camera pane, so that the keys that move the watermark work at once.
  if (parentWidget()) parentWidget()->setFocus();
  QDialog::accept();
}
