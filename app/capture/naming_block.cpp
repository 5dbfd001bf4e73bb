#include "app/capture/naming_block.h"

#include <QComboBox>
#include <QDir>
#include <QFileInfo>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QToolButton>

#include "app/base/capture_names.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

namespace {
constexpr int kFolder = 1039, kSubdir = 1501, kNameFormat = 1143, kPrefix = 1012, kType = 1015, kSample = 1068;
}

NamingBlock::NamingBlock(const NamingChoices& now, const QStringList& types, QWidget* parent) : ui::Form(parent) {
  auto* const folder = add<QLineEdit>(kFolder, now.folder);
  auto* const browse = new QToolButton(this);
  browse->setText("...");
  browse->setToolTip(lintavo_string("ids_browse_folder"));
  auto* const subdir = add<QComboBox>(kSubdir);
  subdir->addItems(subfolder_scheme_texts());
  subdir->setCurrentIndex(now.subdir);
  auto* const format = add<QComboBox>(kNameFormat);
  format->addItems(name_format_texts());
  format->setCurrentIndex(now.name_format);
  auto* const prefix = add<QLineEdit>(kPrefix, now.prefix);
  auto* const type = add<QComboBox>(kType);
  type->addItems(types);
  for (int i = 0; i < types.size(); ++i) {
    if (types[i].startsWith(now.extension)) type->setCurrentIndex(i);
  }
  auto* const sample = add<QLineEdit>(kSample);
  sample->setReadOnly(true);

  auto* const rows = new QFormLayout(this);
  rows->setContentsMargins(0, 0, 0, 0);
  auto* const place = new QHBoxLayout;
  place->addWidget(folder, 1);
  place->addWidget(browse);
  rows->addRow(label(kFolder), place);
  for (const int id : {kSubdir, kNameFormat, kPrefix, kType, kSample}) rows->addRow(label(id), at(id));
  localise("IDD_NAMING");
  show_sample();

  for (QComboBox* box : {subdir, format, type})
    connect(box, &QComboBox::currentIndexChanged, this, &NamingBlock::changed);
  for (QLineEdit* edit : {folder, prefix}) connect(edit, &QLineEdit::textChanged, this, &NamingBlock::changed);
  connect(this, &NamingBlock::changed, this, &NamingBlock::show_sample);
  connect(browse, &QToolButton::clicked, this, [this, folder] {
    const ui::FileAnswer answer =
        ui::choose_file(this, {.kind = ui::FileQuestion::Folder, .start = folder->text().trimmed()});
    if (answer) folder->setText(answer.path());
  });
}

NamingChoices NamingBlock::choices() const {
  return {.folder = QDir::cleanPath(at<QLineEdit>(kFolder)->text().trimmed()),
          .subdir = at<QComboBox>(kSubdir)->currentIndex(),
          .name_format = at<QComboBox>(kNameFormat)->currentIndex(),
          .prefix = at<QLineEdit>(kPrefix)->text().trimmed(),
          .extension = cut_at_first_blank(at<QComboBox>(kType)->currentText())};
}

void NamingBlock::show_sample() {
  const NamingChoices now = choices();
  at<QLineEdit>(kSample)->setText(
      sample_capture_path(now.folder, now.subdir, now.name_format, now.prefix, now.extension));
}

bool NamingBlock::check() {
  auto* const edit = at<QLineEdit>(kFolder);
  const QString folder = edit->text().trimmed();
  const QFileInfo place(folder);
  const char* const wrong = folder.isEmpty()                                           ? "ids_emptydir"
                            : place.isRelative() || (place.exists() && !place.isDir()) ? "ids_invaliddir"
                                                                                       : nullptr;
  if (!wrong) return true;
  edit->setFocus();
  ui::ask(this, lintavo_string(wrong), ui::Ask::Information);
  return false;
}

void NamingBlock::set_shared_naming() const {
  const NamingChoices now = choices();
  set_capture_naming(image_format_from_ext(now.extension), now.name_format, now.extension, now.prefix);
}
