// Dialogs that ask for the name of a layer or shape, and dialogs that let the user choose, remove, show and hide
// layers.
#pragma once
#include "app/measure/layers.h"
#include "ui/form.h"
#include "ui/row_list.h"

class QComboBox;
class QLineEdit;

namespace measure {

class CNameDlg : public ui::Dialog {
 public:
  enum What { Layer, Object };
  CNameDlg(QWidget* parent, What what, const QString& name);
  QString name() const;  // returns 62 characters at most

 private:
  QLineEdit* const name_;
};

void new_layer_dialog(CLayerSet&, QWidget* parent);
// Returns false if there is no such layer or the user has cancelled.
bool RenameLayer(CLayerSet&, int index, QWidget* parent);

// Asks the user to choose one layer of a list.
class LayerChoiceDlg : public ui::Dialog {
 public:
  LayerChoiceDlg(QWidget* parent, const char* key, const QStringList& names, int chosen);
  int chosen() const;

 private:
  QComboBox* const layer_;
};
void choose_current_layer(CLayerSet&, QWidget* parent);
void choose_layer_to_remove(CLayerSet&, QWidget* parent);

// Shows and hides several layers at once; the current one can't be hidden.
class CLayerManageDlg : public ui::Dialog {
 public:
  CLayerManageDlg(QWidget* parent, const CLayerSet&);
  std::vector<bool> visible() const;  // returns for each layer whether it is to be shown

 private:
  ui::RowList* const layers_;
};
void manage_layers(CLayerSet&, QWidget* parent);

}  // namespace measure
