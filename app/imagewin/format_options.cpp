#include "app/imagewin/format_options.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileDialog>
#include <QFormLayout>
#include <QShowEvent>
#include <QSpinBox>

#include "lintavo/lintavo.h"

namespace {
constexpr int kContainer = 1, kQuality = 2, kCompression = 3, kStretch = 4;
}

FormatOptions::FormatOptions(const QStringList& extensions, const SaveOptions& options, QWidget* parent)
    : Named(parent), extensions_(extensions), given_(options) {
  auto* const rows = new QFormLayout(this);
  rows->setContentsMargins(0, 0, 0, 0);
  const auto list = [&](int id, const char* title, const QStringList& texts, int value) {
    auto* const box = add<QComboBox>(id);
    box->addItems(texts);
    box->setCurrentIndex(value);
    rows->addRow(lintavo_string(title), box);
    return box;
  };
  if (extensions.contains("zqf")) {
    auto* const variant =
        list(kContainer, "ids_zqf_variant",
             {lintavo_string("ids_zqf_bitmap"), lintavo_string("ids_zqf_compressed"), lintavo_string("ids_zqf_jpeg")},
             options.container);
    connect(variant, &QComboBox::currentIndexChanged, this, [this] { show_type(type_); });
  }
  if (extensions.contains("jpg")) {
    auto* const quality = add<QSpinBox>(kQuality);
    quality->setRange(1, 100);
    quality->setValue(options.quality);
    rows->addRow(lintavo_string("ids_jpeg_quality"), quality);
  }
  if (extensions.contains("fit")) {
    list(kCompression, "ids_fits_compression", {lintavo_string("ids_none"), "RICE", "HCOMPRESS", "GZIP"},
         options.fits_compression);
    auto* const stretch = add<QCheckBox>(kStretch, lintavo_string("ids_fits_stretch"));
    stretch->setChecked(options.fits_stretch);
    rows->addRow(stretch);
  }
}

void FormatOptions::show_type(int index) {
  type_ = index;
  auto* const rows = static_cast<QFormLayout*>(layout());
  const QString type = extensions_.value(index);
  const auto show = [&](int id, bool seen) {
    if (has(id)) rows->setRowVisible(at(id), index < 0 || seen);
  };
  show(kContainer, type == "zqf");
  // The container's third variant is a JPEG inside.
  show(kQuality, type == "jpg" || (type == "zqf" && has(kContainer) && at<QComboBox>(kContainer)->currentIndex() == 2));
  show(kCompression, type == "fit");
  show(kStretch, type == "fit");
}

SaveOptions FormatOptions::options() const {
  SaveOptions chosen = given_;
  if (has(kContainer)) chosen.container = at<QComboBox>(kContainer)->currentIndex();
  if (has(kQuality)) chosen.quality = at<QSpinBox>(kQuality)->value();
  if (has(kCompression)) chosen.fits_compression = at<QComboBox>(kCompression)->currentIndex();
  if (has(kStretch)) chosen.fits_stretch = at<QCheckBox>(kStretch)->isChecked();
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
