#include "app/imagewin/browser/folder_pane.h"

#include <QAbstractFileIconProvider>
#include <QDir>
#include <QFileSystemModel>
#include <QHeaderView>

#include "ui/icons.h"
#include "ui/row_list.h"

namespace {

// Every folder has the program's own icon; nothing in a folder decides what is shown for it.
class FolderIcons : public QAbstractFileIconProvider {
 public:
  QIcon icon(IconType) const override { return icon_; }
  QIcon icon(const QFileInfo&) const override { return icon_; }

 private:
  const QIcon icon_ = ui::icon("folder");
};

class Folders : public QFileSystemModel {
 public:
  explicit Folders(QObject* parent) : QFileSystemModel(parent) {
    setFilter(QDir::AllDirs | QDir::NoDotAndDotDot);
    setIconProvider(&icons_);
    setReadOnly(true);
    setRootPath(QDir::rootPath());
  }

 private:
  FolderIcons icons_;
};

}  // namespace

FolderPane::FolderPane(QWidget* parent) : QTreeView(parent), wanted_(QDir::homePath()) {
  setHeaderHidden(true);
  setUniformRowHeights(true);
  setFrameShape(NoFrame);
  setEditTriggers(NoEditTriggers);
  setExpandsOnDoubleClick(false);
  ui::keep_keys(this);
  const auto choose = [this](const QModelIndex& index) {
    wanted_ = folders_->filePath(index);
    expand(index);
    emit chosen(wanted_);
  };
  connect(this, &QTreeView::clicked, this, choose);
  connect(this, &QTreeView::activated, this, choose);
}

void FolderPane::showEvent(QShowEvent* event) {
  if (!folders_) {
    folders_ = new Folders(this);
    setModel(folders_);
    for (int column = 1; column < folders_->columnCount(); ++column) hideColumn(column);
    // Rows above the folder join while the tree reads the folders around it for the first time. What changes there
    // later must not take the tree from where the user has scrolled it.
    connect(folders_, &QFileSystemModel::directoryLoaded, this, [this](const QString& path) {
      if (path == wanted_ || !wanted_.startsWith(path) || read_.contains(path)) return;
      read_.insert(path);
      scroll_to_folder(PositionAtCenter);  // the folders in it show too
    });
    scroll_to_folder();
  }
  QTreeView::showEvent(event);
}

void FolderPane::show_folder(const QString& path) {
  wanted_ = path;
  if (folders_) scroll_to_folder();
}

void FolderPane::scroll_to_folder(ScrollHint hint) {
  if (wanted_.isEmpty()) return;
  const QModelIndex index = folders_->index(wanted_);
  if (!index.isValid()) return;
  if (index != currentIndex()) setCurrentIndex(index);
  expand(index);
  scrollTo(index, hint);
}
