// "Export to Image": the picture with all that is drawn over it, as a flat file.
#pragma once
#include <functional>

#include "ui/form.h"

class CScopeView;
class QCheckBox;
class QComboBox;
class QSpinBox;

enum class LabelWeight { Normal, Bold, Heavy };  // stored

// How exports look, as the user wants it by default.
struct ExportOptions {
  int fontsize = 20;  // of labels, in points; 8..72
  LabelWeight fontweight = LabelWeight::Bold;
  bool SaveCalibration = false;
  bool ShowDlg = true;  // ask before each export
};
ExportOptions export_options();
void save_export_options(const ExportOptions&);

// The size and weight of labels in exports, and whether the scale goes along; asked before each export while the user
// wants that. Measurement and spreadsheet exports use it too.
class CExportOptionsDlg : public ui::Dialog {
 public:
  // calibrated: there is a scale that could go along. hide_calibration: the export has no place for it.
  CExportOptionsDlg(QWidget* parent, bool calibrated, bool hide_calibration = false);
  bool with_calibration() const;
  void accept() override;  // stores the choices when they shall be the default

  // Shows the dialog when the settings say so; false: cancelled. with_calibration: the choice, or the stored one.
  static bool ask(QWidget* parent, bool calibrated, bool& with_calibration, bool hide_calibration = false);

 private:
  bool calibrated_;
  QSpinBox* size_;
  QComboBox* weight_;
  QCheckBox *calibration_, *keep_;
};

void export_to_file(CScopeView&);
