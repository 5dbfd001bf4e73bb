#include "app/imagewin/format_options.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileDialog>
#include <QFormLayout>
#include <QShowEvent>
#include <QSpinBox>

#include "lintavo/lintavo.h"

FormatOptions::FormatOptions(const QList<FormatId>& types, const SaveOptions& options, QWidget* parent)
    : Named(parent), types_(types), given_(options) {
  auto* const rows = new QFormLayout(this);
  rows->setContentsMargins(0, 0, 0, 0);
  const auto list = [&](const char* name, const char* title, const QStringList& texts, auto value) {
    auto* const box = add<QComboBox>(name);
    box->addItems(texts);
    box->setCurrentIndex(static_cast<int>(value));
    rows->addRow(lintavo_string(title), box);
    return box;
  };
  if (types.contains(kFormatContainer)) {
    container_ =
        list("container", "ids_zqf_variant",
             {lintavo_string("ids_zqf_bitmap"), lintavo_string("ids_zqf_compressed"), lintavo_string("ids_zqf_jpeg")},
             options.container);
    connect(container_, &QComboBox::currentIndexChanged, this, [this] { show_type(type_); });
  }
  if (types.contains(kFormatJpeg)) {
    quality_ = add<QSpinBox>("quality");
    quality_->setRange(1, 100);
    quality_->setValue(options.quality);
    rows->addRow(lintavo_string("ids_jpeg_quality"), quality_);
  }
  if (types.contains(kFormatFits)) {
    compression_ = list("compression", "ids_fits_compression",
                        {lintavo_string("ids_none"), "RICE", "HCOMPRESS", "GZIP"}, options.fits_compression);
    stretch_ = add<QCheckBox>("stretch", lintavo_string("ids_fits_stretch"));
    stretch_->setChecked(options.fits_stretch);
    rows->addRow(stretch_);
  }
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
  show(stretch_, type == kFormatFits);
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
