#include "app/capture/naming_block.h"

#include <QDir>
#include <QFileInfo>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QToolButton>

#include "app/base/app_state.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

QString capture_folder() {
  return get_capture_folder(g_astro_mode ? kAstroFolder : kAutoFolder);
}

NamingBlock::NamingBlock(const NamingChoices& now, const QStringList& types, QWidget* parent) : ui::Form(parent) {
  folder_ = add<QLineEdit>("folder", now.folder);
  folder_->setMinimumWidth(320);
  auto* const browse = add<QToolButton>("browse");
  browse->setToolTip(lintavo_string("ids_browse_folder"));
  subdir_ = add<QComboBox>("subdir");
  for (const SubFolder scheme : subfolder_schemes()) {
    subdir_->addItem(subfolder_scheme_text(scheme));
    if (scheme == now.subdir) subdir_->setCurrentIndex(subdir_->count() - 1);
  }
  name_format_ = add_list("name_format", name_format_texts(), now.name_format);
  prefix_ = add<QLineEdit>("prefix", now.prefix);
  type_ = add_list("type", types);
  for (int i = 0; i < types.size(); ++i) {
    if (types[i].startsWith(now.extension)) type_->setCurrentIndex(i);
  }
  sample_ = add<QLineEdit>("sample");
  sample_->setReadOnly(true);

  auto* const rows = new QFormLayout(this);
  rows->setContentsMargins(0, 0, 0, 0);
  auto* const place = new QHBoxLayout;
  place->addWidget(folder_, 1);
  place->addWidget(browse);
  rows->addRow(label(folder_), place);
  for (QWidget* control : std::initializer_list<QWidget*>{subdir_, name_format_, prefix_, type_, sample_})
    rows->addRow(label(control), control);
  localise("IDD_NAMING");
  show_sample();

  for (QComboBox* box : {subdir_, name_format_, type_})
    connect(box, &QComboBox::currentIndexChanged, this, &NamingBlock::show_sample);
  for (QLineEdit* edit : {folder_, prefix_}) connect(edit, &QLineEdit::textChanged, this, &NamingBlock::show_sample);
  connect(browse, &QToolButton::clicked, this, [this] {
    // Becomes null if this block is destroyed while the user chooses a folder.
    const QPointer<QLineEdit> folder = folder_;
    const ui::FileAnswer answer =
        ui::choose_file(this, {.kind = ui::FileQuestion::Folder, .start = folder->text().trimmed()});
    if (answer && folder) folder->setText(answer.path());
  });
}

NamingBlock* NamingBlock::of_captures(bool raw, QWidget* parent) {
  auto* const block =
      new NamingBlock(image_naming(capture_folder()), raw ? list_raw_formats() : list_writable_formats(), parent);
  block->raw_ = raw;
  return block;
}

NamingChoices NamingBlock::choices() const {
  return {.folder = QDir::cleanPath(folder_->text().trimmed()),
          .subdir = subfolder_schemes()[static_cast<size_t>(subdir_->currentIndex())],
          .name_format = NameFormat{name_format_->currentIndex()},
          .prefix = prefix_->text().trimmed(),
          .extension = cut_at_first_blank(type_->currentText()).toLower()};
}

void NamingBlock::show_sample() {
  sample_->setText(sample_path(choices()));
}

bool NamingBlock::check() {
  const QString folder = folder_->text().trimmed();
  const QFileInfo place(folder);
  const char* const wrong = folder.isEmpty()                                           ? "ids_emptydir"
                            : place.isRelative() || (place.exists() && !place.isDir()) ? "ids_invaliddir"
                                                                                       : nullptr;
  if (!wrong) return true;
  folder_->setFocus();
  ui::ask(this, lintavo_string(wrong), ui::Ask::Information);
  return false;
}

void NamingBlock::set_shared_naming() const {
  const NamingChoices now = choices();
  kNameFormat.write(now.name_format);
  kPrefix.write(now.prefix);
  // The stored type may be one that only the other mode (microscope or astronomy) can write. It is kept until the user
  // chooses another one.
  if (!raw_ && now.extension != capture_extension()) kExtension.write(now.extension);
}

void NamingBlock::set_capture_folder() const {
  const NamingChoices now = choices();
  (g_astro_mode ? kAstroFolder : kAutoFolder).write(now.folder);
  (g_astro_mode ? kAstroSubdir : kAutoSubdir).write(now.subdir);
  set_shared_naming();
}
