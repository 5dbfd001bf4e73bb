// The save dialog for images: the types of the mode, and below the names the options that the chosen type has.
#pragma once
#include <QString>
#include <QStringList>

#include "morvessa/morvessa.h"

class QWidget;

class CSaveDlg {
 public:
  // proposed: a path or a bare name; its extension chooses the type. extensions: those offered, empty: all that can be
  // written in this mode.
  CSaveDlg(QWidget* parent, QString proposed, const SaveOptions&, QStringList extensions = {});

  bool exec();  // false: cancelled. Replacing a file has been confirmed
  const QString& path() const { return path_; }
  const SaveOptions& options() const { return options_; }

 private:
  QWidget* parent_;
  QString path_;
  SaveOptions options_;
  QStringList extensions_;
};

QStringList save_extensions();           // of the mode, in the dialog's order
bool can_write_as(const QString& path);  // is its extension one of them?
QString free_path(const QString& path);  // with "(2)", "(3)" ... when the file exists
