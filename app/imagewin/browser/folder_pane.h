// Dock 22: the tree of folders, for the thumbnail browser.
#pragma once
#include <QSet>
#include <QTreeView>

class QFileSystemModel;

class FolderPane : public QTreeView {
  Q_OBJECT
 public:
  explicit FolderPane(QWidget* parent = nullptr);
  // Marks the folder. Only for one that is known to answer: the tree looks at it from the main thread.
  void show_folder(const QString& path);

 signals:
  void chosen(const QString& path);  // clicked, or Enter

 protected:
  void showEvent(QShowEvent*) override;

 private:
  void scroll_to_folder(ScrollHint = EnsureVisible);
  QFileSystemModel* folders_ = nullptr;  // made when the pane is first seen
  QString wanted_;
  QSet<QString> read_;  // folders above
};
