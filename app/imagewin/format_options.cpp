#include "app/imagewin/format_options.h"

#include <QFileDialog>
#include <QFormLayout>
#include <QShowEvent>

#include "lintavo/lintavo.h"

FormatOptions::FormatOptions(const QList<FormatId>& types, const SaveOptions& options, QWidget* parent)
    : Named(parent), types_(types), given_(options) {
  auto* const rows = new QFormLayout(this);
  rows->setContentsMargins(0, 0, 0, 0);
  if (types.contains(kFormatContainer)) {
    container_ = add_list("container", {"ids_zqf_bitmap", "ids_zqf_compressed", "ids_zqf_jpeg"}, options.container);
    rows->addRow(label(container_), container_);
    connect(container_, &QComboBox::currentIndexChanged, this, [this] { show_type(type_); });
  }
  if (types.contains(kFormatJpeg)) {
    quality_ = add_number("quality", options.quality, 1, 100);
    rows->addRow(label(quality_), quality_);
  }
  if (types.contains(kFormatFits)) {
    compression_ = add_list("compression", QStringList{lintavo_string("ids_none"), "RICE", "HCOMPRESS", "GZIP"},
                            options.fits_compression);
    rows->addRow(label(compression_), compression_);
    rows->addRow(stretch_ = add_check("stretch", options.fits_stretch));
  }
  localise("IDD_FORMATOPTIONS");
}

void FormatOptions::show_type(int index) {
  type_ = index;
  auto* const rows = static_cast<QFormLayout*>(layout());
  const FormatId type = types_.value(index);
  const auto show = [&](QWidget* control, bool seen) {
    if (control) rows->setRowVisible(control, index < 0 || seen);
  };
  show(container_, type == kFormatContainer);
  show(quality_, type == kFormatJpeg || (type == kFormatContainer && options().container == ContainerVariant::Jpeg));
  show(compression_, type == kFormatFits);
  // This option is for raw frames. If FITS is the only type to choose from, a raw frame is being saved.
  show(stretch_, type == kFormatFits && types_.size() == 1);
}

SaveOptions FormatOptions::options() const {
  SaveOptions chosen = given_;
  if (container_) chosen.container = ContainerVariant{container_->currentIndex()};
  if (quality_) chosen.quality = quality_->value();
  if (compression_) chosen.fits_compression = FitsCompression{compression_->currentIndex()};
  if (stretch_) chosen.fits_stretch = stretch_->isChecked();
  return chosen;
}

void FormatOptions::showEvent(QShowEvent* event) {
  QWidget::showEvent(event);
  auto* const dialog = qobject_cast<QFileDialog*>(window());
  if (dialog && dialog != dialog_) {
    dialog_ = dialog;
    connect(dialog, &QFileDialog::filterSelected, this, [this, dialog](const QString& filter) {
      show_type(static_cast<int>(dialog->nameFilters().indexOf(filter)));
    });
  }
}
