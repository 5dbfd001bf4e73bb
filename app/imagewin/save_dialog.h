// The save dialog for images: the types of the mode, and below the names the options that the chosen type has.
#pragma once
#include <QList>
#include <QString>

#include "morvessa/morvessa.h"

class QWidget;

class CSaveDlg {
 public:
  // proposed: a path or a bare name; its extension chooses the type. types: those offered, empty: all of pictures.
  // title: empty for the usual one.
  CSaveDlg(QWidget* parent, QString proposed, const SaveOptions&, QList<FormatId> types = {}, QString title = {});

  bool exec();  // false: cancelled. Replacing a file has been confirmed
  const QString& path() const { return path_; }
  const SaveOptions& options() const { return options_; }

 private:
  QWidget* parent_;
  QString path_;
  SaveOptions options_;
  QList<FormatId> types_;
  QString title_;
};
