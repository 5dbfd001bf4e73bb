// "Export to Image": the picture with all that is drawn over it, as a flat file.
#pragma once
#include <optional>

#include "app/imagewin/export_options.h"
#include "ui/form.h"

class CScopeView;
class QCheckBox;
class QComboBox;
namespace ui {
class CountEdit;
}

// The size and weight of labels in exports, and whether the scale goes along; asked before each export while the user
// wants that. Measurement and spreadsheet exports use it too.
class CExportOptionsDlg : public ui::Dialog {
 public:
  // calibrated: there is a scale that could go along. hide_calibration: the export has no place for it.
  CExportOptionsDlg(QWidget* parent, bool calibrated, bool hide_calibration = false);
  ExportOptions chosen() const;
  void accept() override;  // stores the choices when they shall be the default

  // Shows the dialog when the settings say so. Nothing: cancelled.
  static std::optional<ExportOptions> ask(QWidget* parent, bool calibrated, bool hide_calibration = false);

 private:
  bool calibrated_;
  ui::CountEdit* size_;
  QComboBox* weight_;
  QCheckBox *calibration_, *keep_;
};

void export_to_file(CScopeView&);
